#include "Dravik/Swizzle.h"

#include "Dravik/CommandQueue.h"
#include "Kernels.h"
#include "PixelVectors.h"
#include "Results.h"

#include <algorithm>
#include <cstring>

namespace Dravik {

namespace {

template<int Channels>
void Swizzle(const KernelArguments& arguments, const WorkItems& items) {
    const auto* const source = arguments.GetValue<const std::byte*>(0);
    const auto sourcePitch = arguments.GetValue<uint64_t>(1);
    auto* const target = arguments.GetValue<std::byte*>(2);
    const auto targetRowBytes = arguments.GetValue<int32_t>(3);
    const bool half = arguments.GetValue<int32_t>(4);
    const auto width = arguments.GetValue<int32_t>(5);
    const auto height = arguments.GetValue<int32_t>(6);
    const PixelMatrix matrix(arguments.GetValue<std::array<float, 9>>(7));
    const __m128 opaque = _mm_setr_ps(0, 0, 0, 1);

    for (uint32_t y = items.top; y < std::min(items.bottom, uint32_t(height)); ++y) {
        const std::byte* from = source + y * sourcePitch;
        std::byte* const to = target + ptrdiff_t(height - 1 - int32_t(y)) * targetRowBytes;
        for (uint32_t x = 0; x < std::min(items.right, uint32_t(width)); ++x) {
            float samples[Channels];
            std::memcpy(samples, from, sizeof(samples));
            from += sizeof(samples);
            const __m128 pixel =
                matrix.Apply(_mm_set1_ps(samples[0]), _mm_set1_ps(samples[Channels / 2]),
                             _mm_set1_ps(samples[Channels - 1]));
            StorePixel(to, x, _mm_add_ps(pixel, opaque), half);
        }
    }
}

struct Source {
    const void* pixels;
    size_t pitch;
    size_t pixelBytes;
    std::string_view kernel;
};

int32_t Launch(const std::shared_ptr<Device>& device, const Source& from, int32_t width,
               int32_t height, void* to, const quonmediatypes::PixelFormat& format,
               int32_t toRowBytes, const std::shared_ptr<ColorConvertParams>& params) {
    using quonmediatypes::SampleDepth;
    const bool isPixelOfFloats = format.IsBottomRowFirst() && format.IsFloat() && !format.IsYCbCr();
    const bool half = format.Depth() == SampleDepth::Bits16;
    if (!device || !from.pixels || !to || width < 1 || height < 1 || !isPixelOfFloats ||
        (!half && format.Depth() != SampleDepth::Bits32) || (params && params->sourceBits != 32) ||
        from.pitch < size_t(width) * from.pixelBytes ||
        toRowBytes < int64_t(width) * int64_t(GetPixelBytes(half)))
        return kResult_Failed;

    const auto kernel = LoadKernel(device, "Swizzle", from.kernel);
    CommandQueue& queue = device->GetCommandQueue();
    const auto arguments = queue.MakeArguments(kernel, std::size(kSwizzleArguments));
    const auto push = [&](const auto& value) {
        arguments->Push(&value, sizeof(value), alignof(decltype(value)));
    };
    arguments->PushBuffer(from.pixels);
    push(uint64_t(from.pitch));
    arguments->PushBuffer(to);
    push(toRowBytes);
    push(int32_t(half));
    push(width);
    push(height);
    push(params ? params->matrix : ColorConvertParams().matrix);
    return queue.Enqueue(kernel, arguments, MakeLaunchGrid(*device, width, height));
}

} // namespace

void SwizzleMonochrome(const KernelArguments& arguments, const WorkItems& items) {
    Swizzle<1>(arguments, items);
}

void SwizzleRGB(const KernelArguments& arguments, const WorkItems& items) {
    Swizzle<3>(arguments, items);
}

int32_t SwizzleMonochrome32ftoBGRA32f(const std::shared_ptr<Device>& device, const void* from,
                                      size_t fromPitch, int32_t width, int32_t height, void* to,
                                      const quonmediatypes::PixelFormat& format, int32_t toRowBytes,
                                      const std::shared_ptr<ColorConvertParams>& params,
                                      const quoncore::utility::Guid&) {
    return Launch(device, {from, fromPitch, sizeof(float), "Monochrome32f"}, width, height, to,
                  format, toRowBytes, params);
}

int32_t SwizzleRGB32ftoBGRA32f(const std::shared_ptr<Device>& device, const void* from,
                               size_t fromPitch, int32_t width, int32_t height, void* to,
                               const quonmediatypes::PixelFormat& format, int32_t toRowBytes,
                               const std::shared_ptr<ColorConvertParams>& params,
                               const quoncore::utility::Guid&) {
    return Launch(device, {from, fromPitch, 3 * sizeof(float), "RGB32f"}, width, height, to, format,
                  toRowBytes, params);
}

} // namespace Dravik
