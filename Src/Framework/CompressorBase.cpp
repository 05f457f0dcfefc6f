#include "Wendrix/CompressorBase.h"

#include "Framework/Failure.h"

namespace Wendrix {

namespace {

// For operations that a codec doesn't have.
CodecErrorType Refuse(std::string_view operation) {
    return Framework::Fail("Wendrix", CodecErrorType::Failed, "this compressor has no ", operation);
}

} // namespace

CodecErrorType CompressorBase::GetSupportedPixelFormats(PixelFormats&) {
    return Refuse("GetSupportedPixelFormats");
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
    return Refuse("BeginCompression");
}

CodecErrorType CompressorBase::CompressPixels(const void*, size_t, int,
                                              std::shared_ptr<quoncore::allocator::RecycledMemory>&,
                                              size_t&) {
    return Refuse("CompressPixels");
}

void CompressorBase::EndCompression() {}

} // namespace Wendrix
