#include "AMDMediaFoundation/DecodingSession.h"

#include "AMDMediaFoundation/AMFReport.h"
#include "AMDMediaFoundation/FrameCopy.h"
#include "AMDMediaFoundation/RunningCompletions.h"
#include "Framework/Failure.h"

#include <AMF/FactoryHelper.h>
#include <quoncore/guard.h>

#include <algorithm>
#include <cstring>

namespace Wendrix::AMDMediaFoundation {

using namespace amf;
using Framework::ReportFailure;
using quoncore::utility::exceptions::RunGuarded;

namespace {

CodecErrorType Fail(CodecErrorType answer, std::string_view text,
                    const Framework::NamedValue& value) {
    ReportFailure(kDecoderReports, text, {value});
    return answer;
}

// All others are errors, which may pass.
bool IsNoOutputYet(AMFResult result) {
    return result == AMF_OK || result == AMF_REPEAT || result == AMF_NEED_MORE_INPUT ||
           result == AMF_END_OF_STREAM;
}

} // namespace

DecodingSession::DecodingSession(std::shared_ptr<AMFSharedContext> context,
                                 const SessionSettings& settings)
    : mContext(std::move(context)), mSettings(settings), mConverter(mContext) {}

DecodingSession::~DecodingSession() = default;

// --- Begin and end -----------------------------------------------------------------------------

CodecErrorType DecodingSession::Begin(const CodecParameters& parameterSets) {
    CodecErrorType answer = CreateDecoder();
    if (answer == CodecErrorType::None)
        answer = StartDecoder(parameterSets);
    if (answer == CodecErrorType::None)
        answer = mConverter.SetUp(mSettings.decoded, mSettings.converted);
    if (answer == CodecErrorType::None)
        mPollThread.Start();
    else
        End();
    return answer;
}

CodecErrorType DecodingSession::CreateDecoder() {
    const AMFResult result = gAMFFactoryHelper.GetFactory()->CreateComponent(
        mContext->Context(), mSettings.component, mDecoder.Receive());
    if (result == AMF_NO_DEVICE) {
        mContext->GiveUp();
        return CodecErrorType::BackEndFailed;
    }
    if (result != AMF_OK)
        return Fail(CodecErrorType::InvalidArgument, "CreateComponent() for decoder failed",
                    AMFError(result));
    mDecoder->SetProperty(u"ReorderMode", int64_t(2)); // each picture right after its sample
    if (HoldsSize())
        return CodecErrorType::None;
    WENDRIX_TRACE(5, kDecoderTrace, "Resolution Not Supported");
    return CodecErrorType::InvalidArgument;
}

bool DecodingSession::HoldsSize() const {
    AMFRef<AMFCaps> caps;
    AMFRef<AMFIOCaps> output;
    if (mDecoder->GetCaps(caps.Receive()) != AMF_OK || !caps ||
        caps->GetOutputCaps(output.Receive()) != AMF_OK || !output)
        return true; // Init will tell
    AMFSize least{32, 32}, largest{4096, 4096};
    output->GetWidthRange(&least.width, &largest.width);
    output->GetHeightRange(&least.height, &largest.height);
    const AMFSize& size = mSettings.decoded.size;
    return size.width >= least.width && size.width <= largest.width &&
           size.height >= least.height && size.height <= largest.height;
}

CodecErrorType DecodingSession::SupplyParameterSets(const CodecParameters& parameterSets) {
    AMFRef<AMFBuffer> buffer;
    const AMFResult result =
        mContext->Context()->AllocBuffer(AMF_MEMORY_HOST, parameterSets.size(), buffer.Receive());
    if (result != AMF_OK)
        return Fail(CodecErrorType::LimitReached, "AllocBuffer() failed", AMFError(result));
    std::memcpy(buffer->GetNative(), parameterSets.data(), parameterSets.size());
    mDecoder->SetProperty(u"ExtraData", AMFRef<AMFInterface>(buffer));
    return CodecErrorType::None;
}

CodecErrorType DecodingSession::StartDecoder(const CodecParameters& parameterSets) {
    if (!parameterSets.empty())
        if (const CodecErrorType answer = SupplyParameterSets(parameterSets);
            answer != CodecErrorType::None)
            return answer;
    mDecoder->SetProperty(u"LowLatencyDecode", true);
    const auto& [format, size] = mSettings.decoded;
    const AMFResult result = mDecoder->Init(format, size.width, size.height);
    return result == AMF_OK
               ? CodecErrorType::None
               : Fail(CodecErrorType::InvalidArgument, "Decoder Init() failed", AMFError(result));
}

void DecodingSession::End() {
    constexpr std::chrono::milliseconds kPatience{100};
    if (mPollThread.IsRunning() && !IsPollThread())
        mPendingFrames.WaitUntilNone(kPatience);
    mPollThread.RequestStop();
    if (!IsPollThread())
        WaitUntilEnded();
    DropRequests();
    mConverter.End();
    {
        const AMFLock lock(mCriticalSection);
        if (mDecoder)
            mDecoder->Terminate();
    }
    mSlot.Release();
}

void DecodingSession::WaitUntilEnded() {
    const std::scoped_lock lock(mStopMutex);
    mPollThread.WaitForStop();
}

void DecodingSession::DropRequests() {
    // Both may hold the last reference to a decoder, which ends this session.
    const std::vector<FrameRequest> pending = mPendingFrames.TakeAll();
    std::deque<Answer> dropped;
    const std::scoped_lock lock(mOutputMutex);
    mHasEnded = true;
    dropped.swap(mAnswers);
}

CodecErrorType DecodingSession::PrepareSize(AMFSize size) {
    return mConverter.SetUp(mSettings.decoded, {mSettings.converted.format, size});
}

// --- Samples in --------------------------------------------------------------------------------

CodecErrorType DecodingSession::Submit(std::span<const std::byte> sample,
                                       const FrameRequest& request) {
    AMFRef<AMFBuffer> buffer;
    const AMFResult result = mContext->Context()->CreateBufferFromHostNative(
        const_cast<std::byte*>(sample.data()), sample.size(), buffer.Receive());
    if (result != AMF_OK)
        return Fail(CodecErrorType::LimitReached, "CreateBufferFromHostNative() failed",
                    AMFError(result));
    if (request.pixels)
        buffer->SetPts(mPendingFrames.Add(request));
    const CodecErrorType answer = SubmitUntilTaken(*buffer.Get());
    if (answer == CodecErrorType::None || !request.pixels)
        return answer;
    // When the card was lost meanwhile, the completion function hears of it instead.
    return mPendingFrames.Take(buffer->GetPts()) ? answer : CodecErrorType::None;
}

AMFResult DecodingSession::SubmitOnce(AMFBuffer& buffer) {
    if (mIsLost)
        return AMF_NO_DEVICE;
    const AMFLock lock(mCriticalSection);
    return mDecoder->SubmitInput(&buffer);
}

CodecErrorType DecodingSession::SubmitUntilTaken(AMFBuffer& buffer) {
    constexpr int kMostAttempts = 1000;
    AMFResult result = AMF_INPUT_FULL;
    for (int attempt = 1; attempt <= kMostAttempts; ++attempt) {
        result = SubmitOnce(buffer);
        if (result == AMF_INPUT_FULL || result == AMF_DECODER_NO_FREE_SURFACES) {
            WaitForOutput();
            continue;
        }
        if (result != AMF_RESOLUTION_CHANGED)
            break;
        if (!FollowStreamSize())
            return Fail(CodecErrorType::FallBackToSoftware, "ReInit() failed", kFailedCheck);
        if (attempt == kMostAttempts)
            result = SubmitOnce(buffer);
    }
    if (result == AMF_OK)
        return CodecErrorType::None;
    if (result == AMF_NEED_MORE_INPUT)
        return Fail(CodecErrorType::FallBackToSoftware, "need more input, should not happen",
                    kFailedCheck);
    return Fail(CodecErrorType::Failed, "Decoder SubmitInput() failed", AMFError(result));
}

// Pictures of the former size come out first: starting the decoder anew drops what is inside.
bool DecodingSession::FollowStreamSize() {
    const AMFSize size = ReadStreamSize();
    if (!DrainCompletely())
        return false;
    const AMFLock lock(mCriticalSection);
    return mDecoder->ReInit(size.width, size.height) == AMF_OK;
}

AMFSize DecodingSession::ReadStreamSize() {
    AMFVariant value;
    if (mDecoder->GetProperty(u"CurrentSize", value) != AMF_OK ||
        std::holds_alternative<std::monostate>(value))
        return mSettings.decoded.size;
    const AMFSize* const size = std::get_if<AMFSize>(&value);
    return size ? *size : AMFSize();
}

void DecodingSession::Drain() {
    const AMFLock lock(mCriticalSection);
    mDecoder->Drain();
}

bool DecodingSession::DrainCompletely() {
    constexpr std::chrono::seconds kPatience{5};
    {
        const AMFLock lock(mCriticalSection); // the end of an earlier drain doesn't count
        mIsDrained = false;
        mDecoder->Drain();
    }
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    while (!mIsDrained && !mIsLost && !mPollThread.StopRequested() &&
           std::chrono::steady_clock::now() < deadline)
        WaitForOutput();
    return mIsDrained;
}

// --- Pictures out ------------------------------------------------------------------------------

void DecodingSession::PollThread::Run() {
    const std::shared_ptr<DecodingSession> session = mOwner.shared_from_this();
    session->mPollThreadID = std::this_thread::get_id();
    while (!StopRequested()) {
        const bool hasTaken = session->TakeOutput();
        session->TellAnswers();
        if (!hasTaken)
            amf_sleep(1);
    }
    session->TellAnswers();                     // of pictures that another thread has taken
    session->mPollThreadID = std::thread::id(); // others may get it
}

// Everybody takes pictures who waits for room. The session's thread may be in a completion
// function, which submits samples itself or waits for a lock that the submitting thread holds.
void DecodingSession::WaitForOutput() {
    if (!TakeOutput())
        amf_sleep(1);
}

// False when there was no picture that somebody waits for.
bool DecodingSession::TakeOutput() {
    const std::scoped_lock lock(mOutputMutex);
    if (mHasEnded)
        return false;
    if (mIsLost) {
        for (FrameRequest& request : mPendingFrames.TakeAll())
            mAnswers.push_back({std::move(request), CodecErrorType::BackEndFailed});
        return false;
    }
    AMFRef<AMFData> data;
    const AMFResult result = QueryDecoder(data);
    if (!data)
        CountError(result);
    else
        mErrorsInARow = 0;
    if (!data || data->GetPts() < 0)
        return false;
    std::optional<FrameRequest> request = mPendingFrames.Take(data->GetPts());
    if (!request)
        return false;
    const CodecErrorType answer = DeliverPicture(*request, std::move(data), result);
    mAnswers.push_back({std::move(*request), answer});
    return true;
}

AMFResult DecodingSession::QueryDecoder(AMFRef<AMFData>& data) {
    const AMFLock lock(mCriticalSection);
    const AMFResult result = mDecoder->QueryOutput(data.Receive());
    if (result == AMF_END_OF_STREAM)
        mIsDrained = true;
    return result;
}

// A card whose driver has crashed answers nothing else any more.
void DecodingSession::CountError(AMFResult result) {
    constexpr int kMostErrors = 500; // not a time: a busy machine needs longer
    mErrorsInARow = IsNoOutputYet(result) ? 0 : mErrorsInARow + 1;
    if (result != AMF_NO_DEVICE && mErrorsInARow < kMostErrors)
        return;
    ReportFailure(kDecoderReports, "Decoder QueryOutput() failed", {AMFError(result)});
    mContext->GiveUp();
    mIsLost = true;
}

CodecErrorType DecodingSession::DeliverPicture(const FrameRequest& request, AMFRef<AMFData> data,
                                               AMFResult result) {
    CodecErrorType answer = CodecErrorType::None;
    const bool isThrough = RunGuarded(
        [&] {
            AMFRef<AMFSurface> surface = data.As<AMFSurface>();
            data = nullptr;
            answer = surface ? CopyDecodedBuffer(request, std::move(surface))
                             : Framework::Fail(kDecoderTrace, CodecErrorType::BackEndFailed,
                                               "The sample has no picture, AMFError: ", result);
        },
        __FILE__, __LINE__, "AMFDecoder::CopyDecodedBuffer");
    return isThrough ? answer
                     : Framework::Fail(kDecoderTrace, CodecErrorType::Exception,
                                       "An exception ended the copy of a picture");
}

// Pictures that are taken behind the last answer would have nobody to tell of them.
std::optional<DecodingSession::Answer> DecodingSession::NextAnswer() {
    const std::scoped_lock lock(mOutputMutex);
    if (mAnswers.empty()) {
        mHasEnded |= mPollThread.StopRequested();
        return std::nullopt;
    }
    Answer answer = std::move(mAnswers.front());
    mAnswers.pop_front();
    return answer;
}

// One after the other: what a completion function submits must not be overtaken by the next one's.
void DecodingSession::TellAnswers() {
    while (std::optional<Answer> answer = NextAnswer()) {
        EnterCompletion();
        RunGuarded([&] { answer->request.completion(answer->result, answer->request.pixels); },
                   __FILE__, __LINE__, "AMFDecoder completion");
        answer.reset(); // and what the function has captured
        if (!mPollThread.StopRequested())
            LeaveCompletion(); // else the thread exits soon, and perhaps nobody joins it
    }
}

CodecErrorType DecodingSession::CopyDecodedBuffer(const FrameRequest& request,
                                                  AMFRef<AMFSurface> surface) {
    const auto frame = FindFramePlanes(request);
    if (request.format != mSettings.outputFormat || !frame)
        return Fail(CodecErrorType::Failed, "wrong format or size", kFailedCheck);
    const SurfaceKind wanted{mSettings.converted.format, {request.width, request.height}};
    if (KindOf(*surface.Get()) != wanted)
        surface = mConverter.Convert(std::move(surface), wanted);
    if (!surface)
        return CodecErrorType::Failed;
    const AMFResult result = surface->Convert(AMF_MEMORY_HOST);
    if (result != AMF_OK)
        return Fail(CodecErrorType::Failed, "surface Convert() failed", AMFError(result));
    return CopySurface(*surface.Get(), *frame)
               ? CodecErrorType::None
               : Fail(CodecErrorType::Failed, "the frame lacks a plane", kFailedCheck);
}

} // namespace Wendrix::AMDMediaFoundation
