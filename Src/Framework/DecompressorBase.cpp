#include "Wendrix/DecompressorBase.h"

namespace Wendrix {

using quoncore::classref::InterfaceRef;
using quonmediatypes::PixelFormat;

bool DecompressorBase::SupportsSharedContext() {
    return false;
}
bool DecompressorBase::Initialize() {
    return true;
}

CodecErrorType DecompressorBase::BeginDecompression(int, int, PixelFormat, const CodecParameters&,
                                                    const quoncore::proplist::PropList&) {
    return CodecErrorType::Failed;
}

CodecErrorType DecompressorBase::SetSharedContext(
    std::shared_ptr<quoncore::utility::detail::SharedAsVirtualBase> context) {
    context.reset(); // whoever doesn't use it must not keep it alive
    return CodecErrorType::Failed;
}

CodecErrorType DecompressorBase::GetSupportedOutputs(DecompressorOutputs&) {
    return CodecErrorType::Failed;
}

CodecErrorType DecompressorBase::GetSupportedPixelFormats(PixelFormats&) {
    return CodecErrorType::Failed;
}

InterfaceRef<Pelmora::IVideoFrame>
DecompressorBase::DecompressToVideoFrame(const KrSDKKPixCreatorSuite*, const void*, size_t,
                                         PerFrameSettings) {
    return {};
}

CodecErrorType DecompressorBase::DecompressPixels(const void*, size_t, int, int, PixelFormat,
                                                  KPixHand&, PerFrameSettings) {
    return CodecErrorType::Failed;
}

CodecErrorType DecompressorBase::DecompressPixelsWithSettings(const void* data, size_t size,
                                                              int width, int height,
                                                              PixelFormat format, KPixHand& output,
                                                              PerFrameSettings settings) {
    try {
        return DecompressPixels(data, size, width, height, format, output, settings);
    } catch (...) {
        return CodecErrorType::Exception;
    }
}

CodecErrorType DecompressorBase::DecompressPixelsAsync(const Completion& completion,
                                                       const void* data, size_t size, int width,
                                                       int height, PixelFormat format,
                                                       KPixHand& output,
                                                       PerFrameSettings settings) {
    if (!completion)
        return CodecErrorType::InvalidArgument;
    CodecErrorType result;
    try {
        result = DecompressPixels(data, size, width, height, format, output, settings);
    } catch (...) {
        result = CodecErrorType::Exception;
    }
    completion(result, output); // outside the try: a throwing completion must not be called twice
    return result;
}

CodecErrorType DecompressorBase::DecompressPixelsMultipleSamplesAsync(const Completion&,
                                                                      const CompressedSamples&, int,
                                                                      int, PixelFormat,
                                                                      const std::vector<KPixHand>&,
                                                                      PerFrameSettings) {
    return CodecErrorType::Failed;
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
