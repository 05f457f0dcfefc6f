#pragma once

#include "Framework/FixedFormatDecompressor.h"
#include "Kakadu/KakaduRegionDecompressor.h"

namespace Wendrix {

// Decodes JPEG 2000 codestreams. Errors of the SDK answer Exception, as for a damaged frame.
class KakaduDecompressor : public Framework::FixedFormatDecompressor {
public:
    KakaduDecompressor();

    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;
    void EndDecompression() override;

private:
    KakaduRegionDecompressor mDecoder;
};

} // namespace Wendrix
