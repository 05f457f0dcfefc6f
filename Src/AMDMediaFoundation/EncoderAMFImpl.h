#pragma once

#include "Framework/FailureReport.h"
#include "Wendrix/Encoder.h"
#include "Wendrix/EncodeSettings.h"

#include <AMF/Component.h>
#include <AMF/Context.h>
#include <AMF/Thread.h>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string_view>
#include <WinServices/OpenFile.h>

namespace Wendrix {

// What the AMF encoders answer beside 0.
enum AMFEncoderFailure : int32_t {
    kAMFNotAvailable = int32_t(0xa0440002), // no runtime, or no device
    kAMFRefused = int32_t(0xa0440003),      // the component doesn't take a setting or the size
    kAMFNotReady = int32_t(0xa0440004),     // no component, or no settings
    kAMFUnknownProfile = int32_t(0xa0440005),
    kAMFNoSurface = int32_t(0xa0440006), // the frame can't be one
    kAMFNotUploaded = int32_t(0xa0440007),
    kAMFNotCoded = int32_t(0xa0440008), // a frame wasn't taken, or nothing came of it
    kAMFOutputNotOpened = int32_t(0xa00f0005),
    kAMFOutputNotWritten = int32_t(0xa00f0002),
    kAMFWrongSettings = int32_t(0x80000000), // or a session runs already, or the driver is too old
    kAMFNoDriver = -1,
};

struct AMFEncoderKind {
    std::u16string_view component;
    std::string_view creationFailure;
    Framework::ReportChannel reports;
};

// What the encoders of both codecs share: context and component, frames in, the thread that writes
// the stream, and the end of a session. Each codec turns its settings into properties.
class EncoderAMF : public Encoder {
public:
    EncoderAMF(const EncoderAMF&) = delete;
    EncoderAMF& operator=(const EncoderAMF&) = delete;

    CodecVendor GetVendor() override { return CodecVendor::AMD; }
    bool IsAvailable() override { return !mIsEncodeInProgress; }
    int32_t Reserved3() override { return 0; }

    int32_t PutSettings(std::shared_ptr<EncodeSettings> settings) override;
    int32_t PushSingleFrame(const void* pixels, int32_t rowBytes, int32_t width,
                            int32_t height) override;
    int32_t StartEncode() override;
    int32_t FinishEncode() override;

    int32_t Initialize() override;
    int32_t Terminate() override;

    virtual ~EncoderAMF();

    virtual void GetPictureStructure() {} // from the settings into the component

protected:
    explicit EncoderAMF(const AMFEncoderKind& kind);

    virtual bool IsOwnRecord(const EncodeSettings& settings) const = 0;
    // Makes the component ready for a session.
    virtual int32_t StartComponent(const EncodeSettings& settings) = 0;

    amf::AMFRef<amf::AMFComponent> mComponent;
    std::shared_ptr<EncodeSettings> mSettings; // the codec's own record
    bool mIs10Bit = false;

private:
    class PollThread final : public amf::AMFThread {
    public:
        explicit PollThread(EncoderAMF& owner) : mOwner(owner) {}

    private:
        void Run() override;

        EncoderAMF& mOwner;
    };

    int32_t CreateContext();
    int32_t CreateComponent();
    void EndComponent();
    int32_t StartSession();
    int32_t BeginStream();
    int32_t FinishSession();
    bool OpenOutputFile();
    void NoteDamagedOutput();
    int32_t SubmitSurface(amf::AMFSurface& surface);
    int64_t CountFramesInFlight();
    void TakeOutput(amf::AMFData& output);
    void DrainComponent();
    bool WaitForLastOutput();
    void CloseOutputFile();

    // Of the host's calls: the library may end while another thread still exports.
    std::mutex mCallMutex;

    const AMFEncoderKind mKind;
    const bool mIsRuntimeLoaded;
    bool mIsInitialized = false;
    amf::AMFRef<amf::AMFContext> mContext;
    amf::AMFMemoryType mMemoryType = amf::AMF_MEMORY_UNKNOWN;

    WinServices::FileOwner mOutputFile; // the polling thread's, while it runs
    std::atomic<bool> mIsOutputDamaged = false;

    std::mutex mLock; // guards the two counters
    std::condition_variable mOutputTaken;
    int64_t mSubmittedFrames = 0;
    int64_t mReceivedOutputs = 0;

    std::atomic<bool> mIsEncodeInProgress = false;
    PollThread mPollThread{*this};
};

} // namespace Wendrix
