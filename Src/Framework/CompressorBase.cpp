#include "Wendrix/CompressorBase.h"

namespace Wendrix {

CodecErrorType CompressorBase::GetSupportedPixelFormats(PixelFormats&) {
    return CodecErrorType::Failed;
}

CodecErrorType CompressorBase::Reserved1() {
    return CodecErrorType::Failed;
}
CodecErrorType CompressorBase::Reserved2() {
    return CodecErrorType::Failed;
}
CodecErrorType CompressorBase::Reserved3() {
    return CodecErrorType::Failed;
}

CodecErrorType CompressorBase::BeginCompression(int, int, bool, int, quonmediatypes::PixelFormat,
                                                const CodecParameters&) {
    return CodecErrorType::Failed;
}

CodecErrorType CompressorBase::CompressPixels(const void*, size_t, int,
                                              std::shared_ptr<quoncore::allocator::RecycledMemory>&,
                                              size_t&) {
    return CodecErrorType::Failed;
}

void CompressorBase::EndCompression() {}

} // namespace Wendrix
