#pragma once

#include "AMDMediaFoundation/AMFSharedContext.h"
#include "Hardware/H264SampleFilter.h"
#include "Wendrix/DecompressorBase.h"

#include <memory>
#include <mutex>
#include <vector>

namespace Wendrix {

namespace AMDMediaFoundation {
class DecodingSession;
struct SessionSettings;
} // namespace AMDMediaFoundation

// H.264, HEVC and MPEG-4 on AMD's hardware. Pictures land in the frame that was given with their
// sample; completions come from a thread of the decoder, which may also be ended or released there.
class AMFDecoder final : public DecompressorBase {
public:
    explicit AMFDecoder(CodecType type) : mCodecType(type) {}
    ~AMFDecoder() override;

    bool Initialize() override;
    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;

    // What the decoder delivers and what the converter is ready for.
    CodecErrorType GetSupportedOutputs(DecompressorOutputs& outputs) override;
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;

    // Failed: the hardware's pictures come later.
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;
    // An empty sample makes the decoder deliver all that it holds.
    CodecErrorType DecompressPixelsAsync(const Completion& completion, const void* data,
                                         size_t size, int width, int height,
                                         quonmediatypes::PixelFormat format, KPixHand& output,
                                         PerFrameSettings settings) override;
    CodecErrorType DecompressPixelsMultipleSamplesAsync(const Completion& completion,
                                                        const CompressedSamples& samples, int width,
                                                        int height,
                                                        quonmediatypes::PixelFormat format,
                                                        const std::vector<KPixHand>& outputs,
                                                        PerFrameSettings settings) override;
    void EndDecompression() override;

    CodecVendor GetCodecVendor() override { return CodecVendor::AMD; }

private:
    using Session = AMDMediaFoundation::DecodingSession;

    bool SkipsSample(const quoncore::allocator::RecycledMemory* sample, KPixHand output);
    std::shared_ptr<AMDMediaFoundation::AMFSharedContext> AcquireContext();
    CodecErrorType StartSession(const AMDMediaFoundation::SessionSettings& settings,
                                const CodecParameters& parameters,
                                std::shared_ptr<Session>& session);
    std::shared_ptr<Session> CurrentSession();
    CodecErrorType PrepareSize(Session& session, int width, int height);

    const CodecType mCodecType;
    std::mutex mMutex; // guards what follows: a completion function may end the session
    std::shared_ptr<AMDMediaFoundation::AMFSharedContext> mContext;
    std::shared_ptr<Session> mSession;
    std::vector<std::weak_ptr<Session>> mEndedSessions; // their threads may still run
    Hardware::H264SampleFilter mFilter;                 // of the session's stream
    DecompressorOutput mDecoderOutput{};
    DecompressorOutput mConverterOutput{};
};

} // namespace Wendrix
