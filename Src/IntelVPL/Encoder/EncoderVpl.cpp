/*
 * Runs an encode for Intel's codecs as a small state machine around IntelEncoder. Initialize leads
 * to Ready, StartEncode to Encoding, and FinishEncode back to Ready; Terminate ends in
 * NotInitialized from either. PutSettings stores a record that StartEncode turns into an
 * EncodeRequest, with the codec's class adding its part through CompleteRequest. The public calls
 * that change something hold mMutex throughout, and the private ones rely on it being held.
 */
#include "IntelVPL/Encoder/EncoderVpl.h"

#include "Framework/Trace.h"
#include "Wendrix/IntelD3D11Context.h"

#include <quoncore/debug.h>
#include <quoncore/guard.h>

#include <utility>

namespace Wendrix {

using namespace ISW;

namespace {

constexpr auto kFailed = int32_t(0x80000000);

enum BitrateMode : int32_t { kConstantRate = 0, kVariableRate = 2 };

// Any other mode number is taken for one that needs several passes.
bool IsOnePass(const EncodeSettings& settings) {
    return settings.mBitrateMode == kConstantRate || settings.mBitrateMode == kVariableRate;
}

EncodeRequest MakeRequest(const EncodeSettings& settings) {
    // The settings count 1024 to the megabit, while the request's megabits later become 1000
    // kilobits each: 10240 here is 10 Mbit/s and ends as 10000 kbit/s.
    constexpr float kUnitsPerMegabit = 1024;
    const double frameRate = settings.mFrameRate.ToDouble();
    // Only 1 and 2, Large and Small, are passed on. A 3 would be a valid BufferLimit too, but
    // becomes None here.
    const int32_t limit = settings.mBufferConstraint;
    // Codec, input format, profile and picture structure stay at their defaults until
    // CompleteRequest. Without a key frame distance of its own, the group gets the whole part of
    // the frame rate, so 29.97 gives 29.
    return {.level = settings.mLevel,
            .outputPath = settings.mOutputFilePath,
            .rateControl = settings.mBitrateMode == kVariableRate ? RateControl::Variable
                                                                  : RateControl::Constant,
            .width = uint32_t(settings.mWidth),
            .height = uint32_t(settings.mHeight),
            .bitrateMbps = float(settings.mAvgBitrate) / kUnitsPerMegabit,
            .maxBitrateMbps = float(settings.mMaxBitrate) / kUnitsPerMegabit,
            .frameRate = float(frameRate),
            .parNumerator = uint32_t(settings.mPixelAspectRatio.GetNumerator()),
            .parDenominator = uint32_t(settings.mPixelAspectRatio.GetDenominator()),
            .gopSize =
                settings.mUseKeyFrameDistance ? settings.mKeyFrameDistance : int32_t(frameRate),
            .memType = D3D11_MEMORY,
            .bufferLimitMode = limit == 1 || limit == 2 ? BufferLimit(limit) : BufferLimit::None};
}

} // namespace

bool EncoderVpl::IsAvailable() {
    // Reads the atomic state without the mutex, so a long call on another thread doesn't hold it
    // up. The answer may be out of date by the time it arrives, and it is false while an encode
    // runs.
    return mState == State::Ready &&
           IntelEncoder::GetPreferredIntelEncoderMode() == IntelEncoderMode::Hardware;
}

int32_t EncoderVpl::Initialize() {
    const std::scoped_lock lock(mMutex);
    if (mState != State::NotInitialized)
        return Refuse("Initialize: the encoder is initialized already");
    mState = State::Ready;
    return 0;
}

int32_t EncoderVpl::Terminate() {
    const std::scoped_lock lock(mMutex);
    if (mState == State::NotInitialized)
        return Refuse("Terminate: the encoder isn't initialized");
    // Finish and not FinishEncode, which would lock the mutex a second time. The state is left
    // even if finishing fails. The settings stay and serve again after the next Initialize.
    const int32_t status = mState == State::Encoding ? Finish() : 0;
    mState = State::NotInitialized;
    return status;
}

int32_t EncoderVpl::PutSettings(std::shared_ptr<EncodeSettings> settings) {
    const std::scoped_lock lock(mMutex);
    if (mState == State::Encoding)
        return Refuse("PutSettings: an encode runs");
    // A refused record also drops the earlier one, so StartEncode can't run with settings that the
    // caller meant to replace.
    mSettings = settings && IsOwnRecord(*settings) ? std::move(settings) : nullptr;
    if (!mSettings)
        return Refuse("PutSettings: no record of this codec, or one that the hardware can't code");
    // Several passes are a failure, but the record is kept; Start tests the mode again and then
    // reports it with an assertion.
    return IsOnePass(*mSettings) ? 0 : Refuse("PutSettings: rates for more than one pass");
}

int32_t EncoderVpl::StartEncode() {
    const std::scoped_lock lock(mMutex);
    if (mState != State::Ready || !mSettings)
        return Refuse(mState == State::Ready ? "StartEncode: no settings"
                                             : "StartEncode: not initialized, or an encode runs");
    mState = State::Encoding; // others needn't try while this one does
    quoncore::utility::exceptions::RunGuarded([this] { Start(); }, __FILE__, __LINE__,
                                              mReports.function);
    // Start returns nothing; the encoder it leaves behind is the sign of success. Every other way
    // out of it puts the state back to Ready, so that a later start can try again.
    if (mIntelEncoder)
        return 0;
    mState = State::Ready;
    return kFailed;
}

void EncoderVpl::Start() {
    if (!IsOnePass(*mSettings)) {
        Assert(mReports.rateControlLine, "ONLY CBR and VBR-onepass supported.Returning with error");
        Refuse("StartEncode: rates for more than one pass");
        return;
    }
    EncodeRequest request = MakeRequest(*mSettings);
    // Runs after MakeRequest, so what the codec sets takes precedence.
    CompleteRequest(request, *mSettings);
    // Kept local until it is initialized: a failed one is destroyed on return, and mIntelEncoder
    // is only ever set to an encoder that has started.
    auto encoder = std::make_unique<IntelEncoder>();
    const bool isStarted = encoder->Initialize(request) == eIEError_None;
    Framework::TraceIn(mReports.category, mReports.level,
                       isStarted ? mReports.started : "Tried using Intel VPL - but init failed");
    if (isStarted)
        mIntelEncoder = std::move(encoder);
}

// The frame itself knows the rest.
int32_t EncoderVpl::PushSingleFrame(const void* frameReference, int32_t, int32_t, int32_t) {
    const std::scoped_lock lock(mMutex);
    if (!mIntelEncoder || !frameReference)
        return Refuse(mIntelEncoder ? "PushSingleFrame: no frame"
                                    : "PushSingleFrame: no encode runs");
    // The pointer must lead to an EncodeFrameRef, since the cast can't check it. A frame that
    // fails doesn't end the encode: the state stays Encoding until FinishEncode or Terminate.
    const auto& frame = *static_cast<const EncodeFrameRef*>(frameReference);
    return mIntelEncoder->ProcessSample(frame) == eIEError_None ? 0 : kFailed;
}

int32_t EncoderVpl::FinishEncode() {
    const std::scoped_lock lock(mMutex);
    return mState == State::Encoding ? Finish() : Refuse("FinishEncode: no encode runs");
}

// Needs the mutex held and an encode running, as it uses the encoder without a test. The encoder
// is released even when EndEncoding fails, so finishing can't be repeated, but a new start can
// follow.
int32_t EncoderVpl::Finish() {
    const IEError error = mIntelEncoder->EndEncoding();
    mIntelEncoder.reset();
    mState = State::Ready;
    return error == eIEError_None ? 0 : kFailed;
}

int32_t EncoderVpl::Refuse(std::string_view reason) const {
    Framework::TraceIn(mReports.category, mReports.level, reason);
    return kFailed;
}

void EncoderVpl::Assert(int line, std::string_view message) const {
    quoncore::debug::DoSimpleAssert(mReports.file, line, mReports.function, "false", message);
}

} // namespace Wendrix
