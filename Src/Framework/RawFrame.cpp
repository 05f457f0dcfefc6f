#include "Framework/RawFrame.h"

#include "Framework/Failure.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>

namespace Wendrix::Framework {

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
    outputSize = 0;
    const size_t rowSize = size_t(std::abs(int64_t(rowBytes)));
    if (!pixels || mHeight <= 0 || rowSize == 0 || pixelBytes / rowSize < size_t(mHeight))
        return Fail(mTraceCategory, CodecErrorType::InvalidArgument, pixels ? "" : "no pixels, ",
                    pixelBytes, " bytes for ", mHeight, " rows of ", rowBytes);

    const size_t size = rowSize * size_t(mHeight);
    output = RecycledMemory::Create(size);
    if (!output->Data())
        return Fail(mTraceCategory, CodecErrorType::Failed, "no memory for ", size, " bytes");

    // A negative step starts at the top row, the last one in memory.
    const auto* lowest = static_cast<const std::byte*>(pixels);
    if (rowBytes < 0)
        lowest -= rowSize * size_t(mHeight - 1);
    std::memcpy(output->Data(), lowest, size);
    outputSize = size;
    return CodecErrorType::None;
}

} // namespace Wendrix::Framework
