#pragma once

#include "Wendrix/DecompressorBase.h"

#include <COM/Ref.h>
#include <MediaFoundation/Samples.h>
#include <quoncore/threads.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

namespace Wendrix {

// H.264 and HEVC on the platform's hardware decoders. Samples go in on the calling thread; frames
// are filled one after the other on a thread of the host, and reported on another. Completion
// functions may use, end or drop the decoder; so may other threads.
class H26xMFDecompressor final : public DecompressorBase {
public:
    explicit H26xMFDecompressor(CodecType type);
    // Drops the frames that are still queued, and waits for none that is being reported: its
    // completion function may want a lock that the caller holds.
    ~H26xMFDecompressor() override;

    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;
    // One picture for each sample, of this width and height. LimitReached: the decoder refuses a
    // sample. Cancelled: a picture is missing, or another call has interrupted the run. After
    // either nobody writes into the run's frames.
    CodecErrorType DecompressPixelsMultipleSamplesAsync(const Completion& completion,
                                                        const CompressedSamples& samples, int width,
                                                        int height,
                                                        quonmediatypes::PixelFormat format,
                                                        const std::vector<KPixHand>& outputs,
                                                        PerFrameSettings settings) override;
    void EndDecompression() override;
    bool RequestCancel() override;
    CodecVendor GetCodecVendor() override { return CodecVendor::MediaFoundation; }

private:
    struct Session;
    struct Request;
    struct Population;

    // Of this decoder alone: the host's tasks may hold all threads of a shared executor, and wait
    // there for their frames.
    struct Queues {
        quoncore::threads::AsyncExecutorPtr copies; // each posts its report
        quoncore::threads::AsyncExecutorPtr reports;

        static Queues Create();
        void Flush() const;
    };

    void ReplaceSession(std::shared_ptr<Session> next);
    CodecErrorType DecodeSample(const std::shared_ptr<quoncore::allocator::RecycledMemory>& sample,
                                const Request& request);
    CodecErrorType DecodeFrame(const Request& request);
    static CodecErrorType PopulateKPix(Session& session, const Population& population);
    bool PostPopulation(const Request& request, COM::Ref<IMFSample> picture);

    const CodecType mCodecType;
    // Runs see here that they have been interrupted, before they ask for the lock again.
    std::atomic<uint32_t> mInterruptions{0};
    // Held for each sample's way through the transforms, and to take the session away; never while
    // frames are awaited, because their completion functions may want it.
    std::mutex mMutex;
    std::shared_ptr<Session> mSession;
    Queues mQueues;
};

} // namespace Wendrix
