// From BeginDecompression to EndDecompression: the components, and the thread that tells the host
// of their pictures.
#pragma once

#include "AMDMediaFoundation/PendingFrames.h"
#include "AMDMediaFoundation/PictureConverter.h"
#include "Hardware/HWDecoderSlot.h"

#include <AMF/Thread.h>

#include <atomic>
#include <deque>
#include <mutex>
#include <span>
#include <string_view>

namespace Wendrix::AMDMediaFoundation {

struct SessionSettings {
    std::u16string_view component;
    SurfaceKind decoded;                      // what the decoder delivers at first
    SurfaceKind converted;                    // what the converter is ready for at first
    quonmediatypes::PixelFormat outputFormat; // of the host's frames
};

// The thread holds it, too: whoever else does may let go of it in a completion function.
class DecodingSession : public std::enable_shared_from_this<DecodingSession> {
public:
    DecodingSession(std::shared_ptr<AMFSharedContext> context, const SessionSettings& settings);
    ~DecodingSession();

    // After a failure nothing is left but the object. BackEndFailed, without a report: the card has
    // left, or has been away, and may be back for another context.
    CodecErrorType Begin(const CodecParameters& parameterSets);
    void Hold(Hardware::HWDecoderSlot slot) { mSlot = std::move(slot); } // until the end
    // Waits for pictures that are nearly there and for their completion functions, and drops the
    // other requests. Called in a completion function it doesn't wait.
    void End();
    // For everybody but the thread of the session: no completion function runs any more.
    void WaitUntilEnded();
    // For a completion function: it is the last one, and no frame is written any more.
    void DropRequests();
    bool IsPollThread() const { return mPollThreadID == std::this_thread::get_id(); }

    // Pictures of any size can be asked for. Those of this one and of the decoder's own come
    // without making the converter start anew. InvalidArgument when it doesn't have the size.
    CodecErrorType PrepareSize(amf::AMFSize size);

    // The picture of a request without pixels is dropped.
    CodecErrorType Submit(std::span<const std::byte> sample, const FrameRequest& request);
    void Drain();

private:
    class PollThread final : public amf::AMFThread {
    public:
        explicit PollThread(DecodingSession& owner) : mOwner(owner) {}
        void Run() override;

    private:
        DecodingSession& mOwner;
    };

    CodecErrorType CreateDecoder();
    bool HoldsSize() const;
    CodecErrorType SupplyParameterSets(const CodecParameters& parameterSets);
    CodecErrorType StartDecoder(const CodecParameters& parameterSets);

    amf::AMFResult SubmitOnce(amf::AMFBuffer& buffer);
    CodecErrorType SubmitUntilTaken(amf::AMFBuffer& buffer);
    bool FollowStreamSize();
    amf::AMFSize ReadStreamSize();
    bool DrainCompletely();

    struct Answer {
        FrameRequest request;
        CodecErrorType result;
    };

    void WaitForOutput();
    bool TakeOutput();
    amf::AMFResult QueryDecoder(amf::AMFRef<amf::AMFData>& data);
    void CountError(amf::AMFResult result);
    CodecErrorType DeliverPicture(const FrameRequest& request, amf::AMFRef<amf::AMFData> data,
                                  amf::AMFResult result);
    CodecErrorType CopyDecodedBuffer(const FrameRequest& request,
                                     amf::AMFRef<amf::AMFSurface> surface);
    std::optional<Answer> NextAnswer();
    void TellAnswers();

    const std::shared_ptr<AMFSharedContext> mContext;
    const SessionSettings mSettings;
    Hardware::HWDecoderSlot mSlot;
    amf::AMFCriticalSection mCriticalSection; // around the decoder's input and output
    amf::AMFRef<amf::AMFComponent> mDecoder;
    PictureConverter mConverter;
    PendingFrames mPendingFrames;
    std::atomic<bool> mIsDrained = false;
    std::atomic<bool> mIsLost = false; // the card; nothing comes any more

    // Whoever has it takes pictures, so that their answers stand in the decoder's order. No
    // function of the host runs under it.
    std::mutex mOutputMutex;
    std::deque<Answer> mAnswers; // wait for the session's thread
    int mErrorsInARow = 0;
    bool mHasEnded = false;

    std::atomic<std::thread::id> mPollThreadID;
    std::mutex mStopMutex; // one at a time waits for the thread
    PollThread mPollThread{*this};
};

} // namespace Wendrix::AMDMediaFoundation
