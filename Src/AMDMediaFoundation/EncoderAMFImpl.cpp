#include "AMDMediaFoundation/EncoderAMFImpl.h"

#include "AMDMediaFoundation/AMFReport.h"

#include <AMF/FactoryHelper.h>
#include <cerrno>
#include <cstdlib>
#include <cstring>

namespace Wendrix {

using namespace amf;
using AMDMediaFoundation::AMFError;
using AMDMediaFoundation::kFailedCheck;
using AMDMediaFoundation::Refuse;
using Framework::ReportFailure;

namespace {

constexpr Framework::ReportChannel kReports{"AMFEncoderImpl", 5};

constexpr std::string_view kInUse = "The encoder is in use";

constexpr int64_t kMostFramesInFlight = 16;

} // namespace

EncoderAMF::EncoderAMF(const AMFEncoderKind& kind)
    : mKind(kind), mIsRuntimeLoaded(gAMFFactoryHelper.Init() == AMF_OK) {}

EncoderAMF::~EncoderAMF() {
    EncoderAMF::Terminate();
    if (mIsRuntimeLoaded)
        gAMFFactoryHelper.Terminate();
}

int32_t EncoderAMF::Initialize() {
    const std::lock_guard lock(mCallMutex);
    if (mIsInitialized)
        return 0;
    const int32_t status = CreateComponent();
    mIsInitialized = status == 0;
    return status;
}

int32_t EncoderAMF::CreateComponent() {
    if (const int32_t status = CreateContext())
        return status;
    const AMFResult result = gAMFFactoryHelper.GetFactory()->CreateComponent(
        mContext.Get(), mKind.component, mComponent.Receive());
    if (result != AMF_OK) {
        ReportFailure(mKind.reports, mKind.creationFailure, {AMFError(result)});
        return kAMFRefused;
    }
    return 0;
}

// One that doesn't end never begins again, and its device may have left: the next session gets
// another one.
void EncoderAMF::EndComponent() {
    if (mComponent->Terminate() != AMF_OK)
        mComponent = nullptr;
}

int32_t EncoderAMF::CreateContext() {
    AMFFactory* const factory = mIsRuntimeLoaded ? gAMFFactoryHelper.GetFactory() : nullptr;
    if (!factory)
        return Refuse(kReports, kAMFNotAvailable, "AMF runtime failed to initialize");
    factory->GetDebug()->AssertsEnable(false);
    factory->GetTrace()->SetGlobalLevel(0);
    factory->GetTrace()->EnableWriter(u"DebugOutput", true);

    if (const AMFResult result = factory->CreateContext(mContext.Receive())) {
        ReportFailure(kReports, "AMF runtime failed to create Context", {AMFError(result)});
        return kAMFNotAvailable;
    }
    const AMFResult result = mContext->InitDX11(nullptr, kDirectX11_1);
    if (result == AMF_OK) {
        mMemoryType = AMF_MEMORY_DX11;
        return 0;
    }
    if (mContext->InitDX9(nullptr) == AMF_OK) {
        mMemoryType = AMF_MEMORY_DX9;
        return 0;
    }
    ReportFailure(kReports, "AMF runtime failed to Initialize DX11", {AMFError(result)});
    return kAMFNotAvailable;
}

int32_t EncoderAMF::Terminate() {
    const std::lock_guard lock(mCallMutex);
    if (mIsEncodeInProgress)
        FinishSession();
    if (mComponent)
        mComponent->Terminate();
    mComponent = nullptr;
    if (mContext)
        mContext->Terminate();
    mContext = nullptr;
    mIsInitialized = false;
    return 0;
}

int32_t EncoderAMF::PutSettings(std::shared_ptr<EncodeSettings> settings) {
    const std::lock_guard lock(mCallMutex);
    if (mIsEncodeInProgress)
        return Refuse(mKind.reports, kAMFWrongSettings, kInUse);
    mSettings = settings && IsOwnRecord(*settings) ? std::move(settings) : nullptr;
    return mSettings
               ? 0
               : Refuse(mKind.reports, kAMFWrongSettings, "Settings of another codec, or none");
}

// Two export sessions can hold the same encoder: the second one is refused.
int32_t EncoderAMF::StartEncode() {
    const std::lock_guard lock(mCallMutex);
    if (mIsEncodeInProgress.exchange(true))
        return Refuse(mKind.reports, kAMFWrongSettings, kInUse);
    const int32_t status = StartSession();
    if (status != 0)
        mIsEncodeInProgress = false;
    return status;
}

int32_t EncoderAMF::StartSession() {
    if (!mIsInitialized) {
        ReportFailure(mKind.reports, "Codec is not initialized", {kFailedCheck});
        return kAMFNotReady;
    }
    if (!mSettings) {
        ReportFailure(mKind.reports, "Settings are not set", {kFailedCheck});
        return kAMFNotReady;
    }
    if (const int32_t status = BeginStream())
        return status;
    mSubmittedFrames = mReceivedOutputs = 0;
    mPollThread.Start();
    return 0;
}

int32_t EncoderAMF::BeginStream() {
    if (mComponent)
        EndComponent(); // shows whether the card has been away meanwhile
    if (!mComponent)
        if (const int32_t status = CreateComponent())
            return status;
    int32_t status = StartComponent(*mSettings);
    if (status == 0 && !OpenOutputFile())
        status = kAMFOutputNotOpened;
    if (status != 0)
        EndComponent();
    return status;
}

bool EncoderAMF::OpenOutputFile() {
    if (mSettings->mOutputFilePath.empty())
        return Refuse(kReports, false, "No output file");
    mOutputFile = WinServices::OpenFile(mSettings->mOutputFilePath, "abS");
    return mOutputFile || Refuse(kReports, false, "Output file not opened: ", std::strerror(errno));
}

// Once: whatever follows answers the same.
void EncoderAMF::NoteDamagedOutput() {
    const int reason = errno;
    if (!mIsOutputDamaged.exchange(true))
        Refuse(kReports, false, "Output file not written: ", std::strerror(reason));
}

int32_t EncoderAMF::PushSingleFrame(const void* pixels, int32_t rowBytes, int32_t width,
                                    int32_t height) {
    const std::lock_guard lock(mCallMutex);
    if (!mComponent) {
        ReportFailure(kReports, "Not initialized", {kFailedCheck});
        return kAMFNotReady;
    }
    if (mIsOutputDamaged)
        return kAMFOutputNotWritten;
    const auto* first = static_cast<const uint8_t*>(pixels);
    if (rowBytes < 0)
        first += (int64_t(height) - 1) * rowBytes;
    const auto pitch = int32_t(std::abs(int64_t(rowBytes)));

    AMFRef<AMFSurface> surface;
    AMFResult result = mContext->CreateSurfaceFromHostNative(
        mIs10Bit ? AMF_SURFACE_P010 : AMF_SURFACE_NV12, width, height, pitch, height,
        const_cast<uint8_t*>(first), surface.Receive());
    if (result != AMF_OK) {
        ReportFailure(kReports, "CreateSurfaceFromHostNative() failed", {AMFError(result)});
        return kAMFNoSurface;
    }
    // The caller's memory is free again afterwards.
    result = surface->Convert(mMemoryType);
    if (result != AMF_OK) {
        ReportFailure(kReports, "Convert() failed", {AMFError(result)});
        return kAMFNotUploaded;
    }
    return SubmitSurface(*surface.Get());
}

int32_t EncoderAMF::SubmitSurface(AMFSurface& surface) {
    constexpr int kMostAttempts = 5000; // not a time: a busy machine needs longer
    for (int i = 0; i < kMostAttempts; ++i) {
        if (CountFramesInFlight() < kMostFramesInFlight) {
            const AMFResult result = mComponent->SubmitInput(&surface);
            if (result == AMF_OK) {
                const std::lock_guard lock(mLock);
                ++mSubmittedFrames;
                return 0;
            }
            if (result != AMF_INPUT_FULL) { // spelled as support searches for it
                ReportFailure(kReports, "SubitInput() failed", {AMFError(result)});
                return kAMFNotCoded;
            }
        }
        amf_sleep(1);
    }
    ReportFailure(kReports, "Frame was not submitted", {AMFError(AMF_INPUT_FULL)});
    return kAMFNotCoded;
}

int64_t EncoderAMF::CountFramesInFlight() {
    const std::lock_guard lock(mLock);
    return mSubmittedFrames - mReceivedOutputs;
}

void EncoderAMF::PollThread::Run() {
    while (!StopRequested()) {
        AMFRef<AMFData> output;
        mOwner.mComponent->QueryOutput(output.Receive());
        if (output)
            mOwner.TakeOutput(*output.Get());
        else
            amf_sleep(1);
    }
}

void EncoderAMF::TakeOutput(AMFData& output) {
    const auto buffer = AMFRef<AMFData>(&output).As<AMFBuffer>();
    // What follows a gap is of no use.
    if (buffer && buffer->GetNative() && buffer->GetSize() && mOutputFile && !mIsOutputDamaged &&
        std::fwrite(buffer->GetNative(), buffer->GetSize(), 1, mOutputFile.get()) != 1)
        NoteDamagedOutput();
    const std::lock_guard lock(mLock);
    ++mReceivedOutputs;
    mOutputTaken.notify_all();
}

int32_t EncoderAMF::FinishEncode() {
    const std::lock_guard lock(mCallMutex);
    if (!mIsInitialized) {
        ReportFailure(kReports, "Not initialized", {kFailedCheck});
        return kAMFNotReady;
    }
    return mIsEncodeInProgress ? FinishSession() : 0;
}

int32_t EncoderAMF::FinishSession() {
    DrainComponent();
    const bool isWhole = WaitForLastOutput();
    mPollThread.RequestStop();
    mPollThread.WaitForStop();
    EndComponent();
    CloseOutputFile();
    const bool isDamaged = mIsOutputDamaged.exchange(false);
    mIsEncodeInProgress = false;
    if (isDamaged)
        return kAMFOutputNotWritten;
    return isWhole ? 0
                   : Refuse(kReports, kAMFNotCoded, "The encoder has delivered ", mReceivedOutputs,
                            " of ", mSubmittedFrames, " pictures");
}

void EncoderAMF::DrainComponent() {
    constexpr int kMostAttempts = 1000;
    for (int i = 0; i < kMostAttempts && mComponent->Drain() == AMF_INPUT_FULL; ++i)
        amf_sleep(1);
}

// As long as output comes; an encoder may need seconds for what it has taken.
bool EncoderAMF::WaitForLastOutput() {
    constexpr std::chrono::seconds kLongestWait(5);
    std::unique_lock lock(mLock);
    while (mReceivedOutputs < mSubmittedFrames)
        if (!mOutputTaken.wait_for(lock, kLongestWait, [this, before = mReceivedOutputs] {
                return mReceivedOutputs != before;
            }))
            return false;
    return true;
}

// A full disk may show only here.
void EncoderAMF::CloseOutputFile() {
    if (mOutputFile && std::fclose(mOutputFile.release()) != 0)
        NoteDamagedOutput();
}

} // namespace Wendrix
