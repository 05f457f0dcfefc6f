/*
 * Turns one surface at a time into another size and format. Init takes the output settings from
 * the properties, SubmitInput puts a surface into the single slot mInput, and QueryOutput empties
 * the slot, converts on the calling thread and hands out a new surface with the same time stamp.
 * mInputFormat also tells whether the component is set up: it is AMF_SURFACE_UNKNOWN before Init
 * and after Terminate. An empty slot answers AMF_REPEAT, after a drain as well.
 */
#include "ConverterComponent.h"

#include "Surface.h"

#include <FFmpegBridge/Planes.h>
#include <FFmpegBridge/Scaler.h>

namespace AMFRuntime {
namespace {

using namespace FFmpegBridge;

constexpr SizeRange kSizes{{1, 1}, {16384, 16384}};

class ConverterComponent final : public ComponentBase {
public:
    explicit ConverterComponent(AMFRef<AMFContext> context)
        : ComponentBase("Converter", kSizes,
                        {{u"OutputFormat", int64_t(AMF_SURFACE_NV12), int64_t(AMF_SURFACE_NV12),
                          int64_t(AMF_SURFACE_P010)},
                         {u"MemoryType", int64_t(AMF_MEMORY_DX11), int64_t(AMF_MEMORY_HOST),
                          int64_t(AMF_MEMORY_DX11)},
                         {u"OutputSize", AMFSize{1, 1}, kSizes.least, kSizes.largest},
                         {u"ScaleType", int64_t(0), int64_t(0), int64_t(0)}}), // bilinear
          mContext(std::move(context)) {}

    AMFResult Init(AMFSurfaceFormat format, int32_t width, int32_t height) override;
    AMFResult ReInit(int32_t width, int32_t height) override;
    AMFResult Terminate() override;
    AMFResult Drain() override { return AMF_OK; } // nothing waits for later input
    AMFResult SubmitInput(AMFData* data) override;
    AMFResult QueryOutput(AMFData** data) override;

private:
    ~ConverterComponent() override = default;

    bool Convert(const PictureView& source, const PictureTarget& target);

    const AMFRef<AMFContext> mContext;
    std::mutex mMutex; // guards everything below
    AMFSurfaceFormat mInputFormat = AMF_SURFACE_UNKNOWN;
    AMFSize mInputSize;
    AMFSurfaceFormat mOutputFormat = AMF_SURFACE_UNKNOWN;
    AMFSize mOutputSize;
    AMFRef<Surface> mInput;
    Scaler mScaler;
};

AMFResult ConverterComponent::Init(AMFSurfaceFormat format, int32_t width, int32_t height) {
    if (const auto answer = Enter("Init"))
        return *answer;
    const auto outputFormat = AMFSurfaceFormat(mProperties.Read<int64_t>(u"OutputFormat"));
    // Tested before anything is stored, so an Init that fails here leaves the earlier setup and a
    // waiting surface as they were.
    if (LayoutOf(format) == PictureFormat() || LayoutOf(outputFormat) == PictureFormat() ||
        !mSizes.Holds(width, height))
        return AMF_NOT_SUPPORTED;
    const std::lock_guard lock(mMutex);
    mInputFormat = format;
    mInputSize = {width, height};
    mOutputFormat = outputFormat;
    // Output size and format are read once, here: a property set later has no effect before the
    // next Init, and ReInit keeps both.
    mOutputSize = mProperties.Read<AMFSize>(u"OutputSize");
    mInput = nullptr;
    return AMF_OK;
}

AMFResult ConverterComponent::ReInit(int32_t width, int32_t height) {
    if (const auto answer = Enter("ReInit"))
        return *answer;
    const std::lock_guard lock(mMutex);
    if (mInputFormat == AMF_SURFACE_UNKNOWN)
        return AMF_WRONG_STATE;
    if (!mSizes.Holds(width, height))
        return AMF_NOT_SUPPORTED;
    mInputSize = {width, height};
    // A waiting surface was checked against the old size, so it is dropped unconverted.
    mInput = nullptr;
    return AMF_OK;
}

AMFResult ConverterComponent::Terminate() {
    if (const auto answer = Enter("Terminate"))
        return *answer;
    const std::lock_guard lock(mMutex);
    mInputFormat = AMF_SURFACE_UNKNOWN;
    mInput = nullptr;
    return AMF_OK;
}

AMFResult ConverterComponent::SubmitInput(AMFData* data) {
    if (const auto answer = Enter("SubmitInput"))
        return *answer;
    // A Buffer or the decoder's EmptyData is no Surface and is turned down.
    AMFRef<Surface> surface = AMFRef<AMFData>(data).As<Surface>();
    if (!surface)
        return AMF_INVALID_ARGUMENT;
    const std::lock_guard lock(mMutex);
    if (mInputFormat == AMF_SURFACE_UNKNOWN)
        return AMF_WRONG_STATE;
    // Tested before the picture itself, so a surface of the wrong size gets AMF_INPUT_FULL while
    // the slot is taken and AMF_INVALID_ARGUMENT once it is free.
    if (mInput)
        return AMF_INPUT_FULL;
    const PictureView& picture = surface->Picture();
    if (surface->GetFormat() != mInputFormat ||
        AMFSize{picture.width, picture.height} != mInputSize)
        return AMF_INVALID_ARGUMENT;
    mInput = std::move(surface);
    return AMF_OK;
}

// Pictures that keep their size keep their samples, too.
bool ConverterComponent::Convert(const PictureView& source, const PictureTarget& target) {
    // Both sides must match: 1920 x 1080 into the same size is copied, into 1920 x 1088 it goes
    // through the scaler.
    if (source.width == target.width && source.height == target.height)
        return CopyPlanes(source, target);
    return mScaler.Scale(source, target);
}

AMFResult ConverterComponent::QueryOutput(AMFData** data) {
    *data = nullptr;
    if (const auto answer = Enter("QueryOutput"))
        return *answer;
    // Held through the conversion, which uses mScaler; a SubmitInput on another thread waits that
    // long.
    const std::lock_guard lock(mMutex);
    if (!mInput)
        return AMF_REPEAT;
    // The slot is emptied before the conversion, so a surface that fails is lost and the next one
    // can come in.
    const AMFRef<Surface> input = std::exchange(mInput, {});
    const SurfaceMemory output =
        AllocateSurface(mOutputFormat, mOutputSize.width, mOutputSize.height);
    if (!output.memory || !Convert(input->Picture(), output.picture))
        return AMF_FAILED;
    const auto surface = Make<Surface>(mOutputFormat, output.picture, output.memory);
    surface->SetPts(input->GetPts());
    return HandOut(surface, data);
}

} // namespace

AMFRef<AMFComponent> MakeConverterComponent(AMFRef<AMFContext> context) {
    return Make<ConverterComponent>(std::move(context));
}

} // namespace AMFRuntime
