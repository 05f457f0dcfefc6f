#include "Dravik/PictureLayout.h"

namespace Dravik {

using namespace quonmediatypes;

namespace {

constexpr uint64_t kLargestFrame = uint64_t(1) << 38;

constexpr uint64_t RoundUp(uint64_t value, uint64_t step) {
    return (value + step - 1) / step * step;
}

} // namespace

PictureLayout GetPictureLayout(const PixelFormat& format, int32_t width, int32_t height) {
    if (width < 1 || height < 1)
        return {};
    const bool isNV12 = GetSampleLayout(format) == SampleLayout::NV12;
    uint64_t rowBytes = 0;
    if (isNV12)
        rowBytes = RoundUp(uint64_t(width), 4);
    else if (format.IsCustom()) // the host gives no sizes for them
        rowBytes = uint64_t(width) * GetBytesPerPixel(format);
    else if (!format.IsPlanar())
        rowBytes = uint64_t(UncompressedPixelFormatRowBytes(format, width));

    const uint64_t lumaRows = isNV12 ? RoundUp(uint64_t(height), 2) : uint64_t(height);
    const uint64_t size = rowBytes * (isNV12 ? lumaRows + lumaRows / 2 : lumaRows);
    if (rowBytes == 0 || rowBytes > INT32_MAX || size > kLargestFrame)
        return {};
    return {int32_t(rowBytes), int32_t(lumaRows), size};
}

} // namespace Dravik
