#include "Framework/RawFrame.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>

namespace Wendrix {

using quoncore::allocator::RecycledMemory;
using quonmediatypes::PixelFormat;

CodecErrorType RawCompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    formats.push_back(mFormat);
    return CodecErrorType::None;
}

CodecErrorType RawCompressor::BeginCompression(int, int height, bool, int, PixelFormat,
                                               const CodecParameters&) {
    mHeight = height;
    return CodecErrorType::None;
}

CodecErrorType RawCompressor::CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                                             std::shared_ptr<RecycledMemory>& output,
                                             size_t& outputSize) {
    const size_t rowSize = size_t(std::abs(int64_t(rowBytes)));
    if (!pixels || mHeight <= 0 || rowSize == 0 || pixelBytes / rowSize < size_t(mHeight))
        return CodecErrorType::InvalidArgument;

    const size_t size = rowSize * size_t(mHeight);
    output = RecycledMemory::Create(size);
    if (!output || !output->Data())
        return CodecErrorType::Failed;

    // A negative step starts at the top row, the last one in memory.
    const auto* lowest = static_cast<const std::byte*>(pixels);
    if (rowBytes < 0)
        lowest -= rowSize * size_t(mHeight - 1);
    std::memcpy(output->Data(), lowest, size);
    outputSize = size;
    return CodecErrorType::None;
}

CodecErrorType RestoreRawFrame(const void* data, size_t size, KPixHand output) {
    char* const pixels = kpixGetPixels(output);
    if (!data || size == 0 || !pixels)
        return CodecErrorType::InvalidArgument;
    Rect bounds;
    kpixGetBounds(output, &bounds);
    if (size > size_t(kpixGetRowbytes(output)) * size_t(bounds.Height()))
        return CodecErrorType::InvalidArgument;
    std::memcpy(pixels, data, size);
    return CodecErrorType::None;
}

} // namespace Wendrix
