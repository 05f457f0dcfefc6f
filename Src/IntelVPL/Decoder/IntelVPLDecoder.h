#pragma once

#include "Wendrix/DecompressorBase.h"

#include <memory>
#include <mutex>

class IntelD3D11Context;

namespace Wendrix {

namespace IntelVPL {
class DecodeSession;
}

// H.264 and HEVC on Intel's GPUs, in runs of samples. Pictures land in the frame that was given
// with their sample; completions come from threads of the host, which may also begin
// anew or release the decoder. The session lasts until then: EndDecompression does nothing.
class IntelVPLDecoder final : public DecompressorBase {
public:
    explicit IntelVPLDecoder(CodecType type);
    ~IntelVPLDecoder() override;

    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;

    CodecErrorType GetSupportedOutputs(DecompressorOutputs& outputs) override;
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;

    // Size, format and settings have no effect: the frames tell.
    CodecErrorType DecompressPixelsMultipleSamplesAsync(const Completion& completion,
                                                        const CompressedSamples& samples, int width,
                                                        int height,
                                                        quonmediatypes::PixelFormat format,
                                                        const std::vector<KPixHand>& outputs,
                                                        PerFrameSettings settings) override;

    CodecVendor GetCodecVendor() override { return CodecVendor::Intel; }

private:
    using Session = IntelVPL::DecodeSession;

    bool IsHEVC() const;
    bool IsSupported(const quonmediatypes::PixelFormat& format) const;
    std::shared_ptr<IntelD3D11Context> GetDevice();

    const CodecType mCodecType;
    std::mutex mMutex; // guards what follows: a completion function may begin anew
    int mWidth = 0;
    int mHeight = 0;
    std::shared_ptr<IntelD3D11Context> mDevice;
    std::shared_ptr<Session> mSession;
};

} // namespace Wendrix
