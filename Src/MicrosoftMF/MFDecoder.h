#pragma once

#include "Wendrix/DecompressorBase.h"

#include <memory>

namespace Wendrix {

// ProRes RAW on the system's transforms: developed pictures in 'BGrx' and 'BGxL', or the sensor's
// data in frames that the host develops on its GPU.
class MFDecompressor final : public DecompressorBase {
public:
    explicit MFDecompressor(CodecType type);
    ~MFDecompressor() override;

    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    // In a custom format, which needs GPU acceleration, `output` is null and becomes a new frame,
    // the caller's. The settings are 12 bytes: 1, the exposure in stops as a float, and the number
    // of a colour space.
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;
    void EndDecompression() override;

private:
    struct Session;
    struct Request;

    CodecErrorType DecompressDeveloped(const Request& request, KPixHand output);
    CodecErrorType DecompressSensorData(const Request& request, KPixHand& output);

    const CodecType mCodecType;
    std::unique_ptr<Session> mSession;
};

} // namespace Wendrix
