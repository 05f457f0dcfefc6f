/*
 * Makes buffers and surfaces and hands them out through out-pointers. The calls that make
 * something set the out-pointer to null first and then ask Enter, so a test's answer leaves null
 * behind. Bytes and pixels from the host are wrapped where they are, not copied; AllocBuffer makes
 * storage of its own. The device matters just to the two Init calls and HasDevice, through a
 * DeviceLink made with the context.
 */
#include "Context.h"

#include "Buffer.h"
#include "Device.h"
#include "Surface.h"

#include <new>

namespace AMFRuntime {
namespace {

using namespace FFmpegBridge;

// Turns an answer from Calls::Enter into an AMFResult; "InitDX11" is asked for as
// "Context.InitDX11". Without an answer the call goes on.
std::optional<AMFResult> Enter(std::string_view call, AMFResult failure = AMF_FAILED) {
    const auto answer = Calls::Enter("Context." + std::string(call), failure);
    return answer ? std::optional(AMFResult(*answer)) : std::nullopt;
}

// One software device stands behind every version of DirectX.
class Context final : public Object<AMFContext> {
public:
    AMFResult InitDX11(void*, int32_t) override {
        return Enter("InitDX11", AMF_NO_DEVICE).value_or(HasDevice() ? AMF_OK : AMF_NO_DEVICE);
    }
    AMFResult InitDX9(void*) override {
        return Enter("InitDX9", AMF_NO_DEVICE).value_or(HasDevice() ? AMF_OK : AMF_NO_DEVICE);
    }
    AMFResult Terminate() override { return Enter("Terminate").value_or(AMF_OK); }

    AMFResult AllocBuffer(AMFMemoryType, size_t size, AMFBuffer** buffer) override;
    AMFResult CreateBufferFromHostNative(void* bytes, size_t size, AMFBuffer** buffer) override;
    AMFResult CreateSurfaceFromHostNative(AMFSurfaceFormat format, int32_t width, int32_t height,
                                          int32_t horizontalPitch, int32_t verticalPitch,
                                          void* pixels, AMFSurface** surface) override;

    bool HasDevice() const { return !mDevice.IsGone(); }

private:
    ~Context() override = default;

    Calls::Alive mAlive{"AMF context"};
    const DeviceLink mDevice;
};

AMFResult Context::AllocBuffer(AMFMemoryType, size_t size, AMFBuffer** buffer) {
    *buffer = nullptr;
    if (const auto answer = Enter("AllocBuffer", AMF_OUT_OF_MEMORY))
        return *answer;
    try {
        return HandOut(Make<Buffer>(std::vector<uint8_t>(size)), buffer);
    } catch (const std::bad_alloc&) {
        return AMF_OUT_OF_MEMORY;
    }
}

AMFResult Context::CreateBufferFromHostNative(void* bytes, size_t size, AMFBuffer** buffer) {
    *buffer = nullptr;
    if (const auto answer = Enter("CreateBufferFromHostNative"))
        return *answer;
    if (!bytes || size == 0)
        return AMF_INVALID_ARGUMENT;
    return HandOut(Make<Buffer>(std::span(static_cast<uint8_t*>(bytes), size)), buffer);
}

AMFResult Context::CreateSurfaceFromHostNative(AMFSurfaceFormat format, int32_t width,
                                               int32_t height, int32_t horizontalPitch,
                                               int32_t verticalPitch, void* pixels,
                                               AMFSurface** surface) {
    *surface = nullptr;
    if (const auto answer = Enter("CreateSurfaceFromHostNative"))
        return *answer;
    const PictureFormat layout = LayoutOf(format);
    // A default PictureFormat stands for a format without a known layout. The pitch is tested for
    // a negative value before the cast to size_t, which would turn it into a huge number that
    // passes.
    if (!pixels || layout == PictureFormat() || width < 1 || height < 1 || verticalPitch < height ||
        horizontalPitch < 0 ||
        size_t(horizontalPitch) < SizeOfPlane(layout, width, height, 0).rowBytes)
        return AMF_INVALID_ARGUMENT;

    PictureView picture;
    picture.format = layout;
    picture.width = width;
    picture.height = height;
    // Planes follow each other without gaps, the later ones with half the rows, rounded up. With
    // pitches of 2048 and 1088, plane 1 starts at byte 2228224. If there are two planes, it keeps
    // the pitch of 2048; if there are three, planes 1 and 2 have 544 rows of 1024 bytes, so plane
    // 2 starts at byte 2785280.
    const auto* plane = static_cast<const uint8_t*>(pixels);
    const bool hasTwoPlanes = layout.order == SampleOrder::BiPlanar;
    for (size_t i = 0; i < (hasTwoPlanes ? 2u : 3u); ++i) {
        picture.planes[i] = plane;
        picture.rowSteps[i] = i == 0 || hasTwoPlanes ? horizontalPitch : horizontalPitch / 2;
        plane += picture.rowSteps[i] * (i == 0 ? verticalPitch : (verticalPitch + 1) / 2);
    }
    return HandOut(Make<Surface>(format, picture, nullptr), surface);
}

} // namespace

AMFRef<AMFContext> MakeContext() {
    return Make<Context>();
}

bool HasDevice(AMFContext& context) {
    return static_cast<Context&>(context).HasDevice();
}

} // namespace AMFRuntime
