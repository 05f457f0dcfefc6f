// Decodes Canon Cinema RAW Light.
#pragma once

#include "CanonRaw/CanonSDKRuntime.h"
#include "Wendrix/DecompressorBase.h"

namespace Wendrix {

// Any number of threads may decode with one.
class CanonRawDecompressor : public DecompressorBase {
public:
    // Keeps only a reference, so a runtime passed in must outlive the decompressor.
    explicit CanonRawDecompressor(CanonSDKRuntime& runtime = CanonSDKRuntime::Instance())
        : mRuntime(runtime) {}

    bool SupportsSharedContext() override { return true; }
    CodecErrorType BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                                      const CodecParameters& parameters,
                                      const quoncore::proplist::PropList& properties) override;
    // The bytes of a CanonRawClipMetadata.
    CodecErrorType SetSharedContext(
        std::shared_ptr<quoncore::utility::detail::SharedAsVirtualBase> context) override;
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    // Width and height also choose the scale: they must be those of the recorded image, or of a
    // half or quarter of it.
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;

private:
    using Memory = std::shared_ptr<quoncore::allocator::RecycledMemory>;

    // May be shared with other decompressors, as the default is one instance for all.
    CanonSDKRuntime& mRuntime;
    // Empty until SetSharedContext fills them. Decoding only reads them and takes no lock, so the
    // context must be set before threads begin to decode, and not while they do.
    Memory mClipMetadata1, mClipMetadata2;
};

} // namespace Wendrix
