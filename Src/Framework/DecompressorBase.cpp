#include "Wendrix/DecompressorBase.h"

#include "Framework/Completions.h"
#include "Framework/Failure.h"

namespace Wendrix {

using quoncore::classref::InterfaceRef;
using quonmediatypes::PixelFormat;

namespace {

// For operations that a codec doesn't have.
CodecErrorType Refuse(std::string_view operation) {
    return Framework::Fail("Wendrix", CodecErrorType::Failed, "this decompressor has no ",
                           operation);
}

CodecErrorType AnswerException() {
    try {
        throw;
    } catch (const std::exception& exception) {
        return Framework::Fail("Wendrix", CodecErrorType::Exception, exception.what());
    } catch (...) { // an SDK's own, whose reason the codec has traced
        return CodecErrorType::Exception;
    }
}

} // namespace

bool DecompressorBase::SupportsSharedContext() {
    return false;
}
bool DecompressorBase::Initialize() {
    return true;
}

CodecErrorType DecompressorBase::BeginDecompression(int, int, PixelFormat, const CodecParameters&,
                                                    const quoncore::proplist::PropList&) {
    return Refuse("BeginDecompression");
}

CodecErrorType DecompressorBase::SetSharedContext(
    std::shared_ptr<quoncore::utility::detail::SharedAsVirtualBase> context) {
    context.reset(); // whoever doesn't use it must not keep it alive
    return Refuse("SetSharedContext");
}

CodecErrorType DecompressorBase::GetSupportedOutputs(DecompressorOutputs&) {
    return Refuse("GetSupportedOutputs");
}

CodecErrorType DecompressorBase::GetSupportedPixelFormats(PixelFormats&) {
    return Refuse("GetSupportedPixelFormats");
}

InterfaceRef<Pelmora::IVideoFrame>
DecompressorBase::DecompressToVideoFrame(const KrSDKKPixCreatorSuite*, const void*, size_t,
                                         PerFrameSettings) {
    Refuse("DecompressToVideoFrame");
    return {};
}

CodecErrorType DecompressorBase::DecompressPixels(const void*, size_t, int, int, PixelFormat,
                                                  KPixHand&, PerFrameSettings) {
    return Refuse("DecompressPixels");
}

CodecErrorType DecompressorBase::DecompressPixelsWithSettings(const void* data, size_t size,
                                                              int width, int height,
                                                              PixelFormat format, KPixHand& output,
                                                              PerFrameSettings settings) {
    try {
        return DecompressPixels(data, size, width, height, format, output, settings);
    } catch (...) {
        return AnswerException();
    }
}

CodecErrorType DecompressorBase::DecompressPixelsAsync(const Completion& completion,
                                                       const void* data, size_t size, int width,
                                                       int height, PixelFormat format,
                                                       KPixHand& output,
                                                       PerFrameSettings settings) {
    if (!completion)
        return Framework::Fail("Wendrix", CodecErrorType::InvalidArgument,
                               "a frame without a completion");
    CodecErrorType result;
    try {
        result = DecompressPixels(data, size, width, height, format, output, settings);
    } catch (...) {
        result = AnswerException();
    }
    // Outside the try: a throwing completion must not be called twice.
    Framework::Complete(*this, completion, result, output);
    return result;
}

CodecErrorType DecompressorBase::DecompressPixelsMultipleSamplesAsync(const Completion&,
                                                                      const CompressedSamples&, int,
                                                                      int, PixelFormat,
                                                                      const std::vector<KPixHand>&,
                                                                      PerFrameSettings) {
    return Refuse("DecompressPixelsMultipleSamplesAsync");
}

void DecompressorBase::EndDecompression() {}
bool DecompressorBase::Reserved12() {
    return false;
}
bool DecompressorBase::Reserved13() {
    return false;
}
bool DecompressorBase::RequestCancel() {
    return false;
}
void DecompressorBase::SetTraceIdentifier(int64_t identifier) {
    mTraceIdentifier = identifier;
}
int DecompressorBase::Reserved16() {
    return 0;
}
CodecVendor DecompressorBase::GetCodecVendor() {
    return CodecVendor::Software;
}

} // namespace Wendrix
