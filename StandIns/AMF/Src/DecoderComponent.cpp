/*
 * Decodes samples on a thread of its own, with one output for each decoded sample. SubmitInput
 * checks a sample and queues a copy in mSamples; DecodeSamples takes it out, decodes it with the
 * mutex open and appends the outcome to mOutputs, from which QueryOutput fetches in the same
 * order. Init comes first, as it opens the decoder and starts the thread. A sample with a new
 * picture size is turned down until ReInit has set that size. The count of surfaces in
 * SharedState, raised by Decode and lowered when a surface dies, holds back both input and
 * decoding.
 */
#include "DecoderComponent.h"

#include "Buffer.h"
#include "Surface.h"

#include <FFmpegBridge/DecodingOrder.h>

#include <condition_variable>
#include <deque>
#include <thread>

namespace AMFRuntime {
namespace {

using namespace FFmpegBridge;

constexpr size_t kMostSamples = 4;
// Counts surfaces from their making to their release, those still in mOutputs included.
constexpr int kMostSurfaces = 8;
constexpr int64_t kLowLatency = 2; // each picture right after its sample

struct DecoderTraits {
    const char* codec; // as the bridge calls it
    int32_t longestSide;
    AMFSurfaceFormat surfaces;
};

DecoderTraits TraitsOf(DecoderKind kind) {
    switch (kind) {
    case DecoderKind::HEVC:
        return {"hevc", 8192, AMF_SURFACE_NV12};
    case DecoderKind::HEVCMain10:
        return {"hevc", 8192, AMF_SURFACE_P010};
    case DecoderKind::MPEG4:
        return {"mpeg4", 4096, AMF_SURFACE_NV12};
    default:
        return {"h264", 4096, AMF_SURFACE_NV12};
    }
}

// Surfaces may outlive the component. The mutex also guards the component's own state: no surface
// may be released under it.
struct SharedState {
    std::mutex mutex;
    // The wait with a stop token, which lets DecodeSamples end while it sleeps, exists only in
    // condition_variable_any.
    std::condition_variable_any changed;
    int surfacesOut = 0;
};

// Counts a surface in and gives back a token that counts it out. The token's pointer is null, but
// a shared_ptr runs its deleter all the same when the last owner lets go. The deleter owns a share
// of the state, so it works after the component is gone.
std::shared_ptr<void> TakePlace(std::shared_ptr<SharedState> state) {
    {
        const std::lock_guard lock(state->mutex);
        ++state->surfacesOut;
    }
    return {nullptr, [state = std::move(state)](void*) {
                const std::lock_guard lock(state->mutex);
                --state->surfacesOut;
                state->changed.notify_all();
            }};
}

struct Sample {
    std::vector<uint8_t> bytes;
    int64_t stamp;
};

struct Output {
    AMFResult result;
    AMFRef<AMFData> data;
};

class DecoderComponent final : public ComponentBase {
public:
    DecoderComponent(AMFRef<AMFContext> context, const DecoderTraits& traits);

    AMFResult Init(AMFSurfaceFormat format, int32_t width, int32_t height) override;
    AMFResult ReInit(int32_t width, int32_t height) override;
    AMFResult Terminate() override;
    AMFResult Drain() override;
    AMFResult SubmitInput(AMFData* data) override;
    AMFResult QueryOutput(AMFData** data) override;

private:
    ~DecoderComponent() override { DecoderComponent::Stop(); }

    std::vector<uint8_t> ParameterSets() const;
    bool CanHold(const PictureFormat& format) const;
    AMFResult CheckStream(std::span<const uint8_t> sample);
    void Stop();
    void DropAll(std::unique_lock<std::mutex>& lock);
    void DecodeSamples(std::stop_token stop);
    Output Decode(const Sample& sample);

    const AMFRef<AMFContext> mContext;
    const DecoderTraits mTraits;
    const std::shared_ptr<SharedState> mShared = std::make_shared<SharedState>();

    // Guarded by the shared mutex.
    AMFSize mSize;
    std::unique_ptr<StreamHeader> mHeader;
    std::deque<Sample> mSamples;
    std::deque<Output> mOutputs;
    bool mIsDecoding = false;
    bool mIsDraining = false;

    std::unique_ptr<DecodingOrder> mDecoder; // the thread's while it decodes
    std::jthread mThread;
};

DecoderComponent::DecoderComponent(AMFRef<AMFContext> context, const DecoderTraits& traits)
    : ComponentBase("Decoder", {{32, 32}, {traits.longestSide, traits.longestSide}},
                    {{u"ReorderMode", kLowLatency, kLowLatency, kLowLatency},
                     {u"LowLatencyDecode", false},
                     {u"ExtraData", AMFRef<AMFInterface>()},
                     {u"CurrentSize", AMFSize()}}),
      mContext(std::move(context)), mTraits(traits) {}

std::vector<uint8_t> DecoderComponent::ParameterSets() const {
    const auto buffer = mProperties.Read<AMFRef<AMFInterface>>(u"ExtraData").As<AMFBuffer>();
    if (!buffer)
        return {};
    const auto* const bytes = static_cast<const uint8_t*>(buffer->GetNative());
    return {bytes, bytes + buffer->GetSize()};
}

AMFResult DecoderComponent::Init(AMFSurfaceFormat format, int32_t width, int32_t height) {
    if (const auto answer = Enter("Init"))
        return *answer;
    if (format != mTraits.surfaces || !mSizes.Holds(width, height))
        return AMF_NOT_SUPPORTED;
    // The thread uses mDecoder without the mutex, so it has to end before the decoder is replaced.
    Stop();
    const std::vector<uint8_t> sets = ParameterSets();
    mHeader = StreamHeader::Open(mTraits.codec, sets);
    mDecoder = DecodingOrder::Open({.codec = mTraits.codec, .extradata = sets});
    if (!mHeader || !mDecoder)
        return AMF_NOT_SUPPORTED;
    mSize = {width, height};
    mProperties.Set(u"CurrentSize", mSize);
    mThread = std::jthread([this](const std::stop_token& stop) { DecodeSamples(stop); });
    return AMF_OK;
}

void DecoderComponent::Stop() {
    // Must come before the lock: the thread takes the mutex again after a decode, and joining it
    // with the mutex held would never end.
    mThread = {}; // asks it to stop and waits
    std::unique_lock lock(mShared->mutex);
    DropAll(lock);
    mHeader.reset();
    mDecoder.reset();
}

AMFResult DecoderComponent::Terminate() {
    if (const auto answer = Enter("Terminate"))
        return *answer;
    Stop();
    return AMF_OK;
}

// Returns when nothing is inside any more. The mutex is open for a while.
void DecoderComponent::DropAll(std::unique_lock<std::mutex>& lock) {
    mSamples.clear();
    // A sample in hand still appends its output before mIsDecoding falls, so mOutputs is emptied
    // after this wait.
    mShared->changed.wait(lock, [this] { return !mIsDecoding; });
    std::deque<Output> dropped = std::exchange(mOutputs, {});
    mIsDraining = false;
    // Releasing a surface runs the deleter from TakePlace, which locks this same mutex, so the
    // outputs die while it is open.
    lock.unlock();
    dropped.clear();
    lock.lock();
}

AMFResult DecoderComponent::ReInit(int32_t width, int32_t height) {
    if (const auto answer = Enter("ReInit"))
        return *answer;
    if (!mSizes.Holds(width, height))
        return AMF_NOT_SUPPORTED;
    std::unique_lock lock(mShared->mutex);
    if (!mDecoder)
        return AMF_WRONG_STATE;
    DropAll(lock);
    mDecoder->Flush();
    mSize = {width, height};
    return AMF_OK;
}

AMFResult DecoderComponent::Drain() {
    if (const auto answer = Enter("Drain"))
        return *answer;
    const std::lock_guard lock(mShared->mutex);
    if (!mDecoder)
        return AMF_WRONG_STATE;
    // The decoder isn't told: each sample yields its output at once, so QueryOutput can work out
    // the end from this flag and the queues.
    mIsDraining = true;
    return AMF_OK;
}

bool DecoderComponent::CanHold(const PictureFormat& format) const {
    // Fewer bits are fine: an 8-bit 4:2:0 stream passes for P010 surfaces, a 10-bit one fails for
    // NV12.
    return format.chroma == ChromaSampling::Quarter420 &&
           format.bits <= LayoutOf(mTraits.surfaces).bits;
}

AMFResult DecoderComponent::CheckStream(std::span<const uint8_t> sample) {
    mHeader->Read(sample);
    const std::optional<StreamFormat>& format = mHeader->Format();
    if (!format) // the decoder will find out
        return AMF_OK;
    if (!CanHold(format->format))
        return AMF_NOT_SUPPORTED;
    const AMFSize size{format->width, format->height};
    if (size == mSize)
        return AMF_OK;
    // mSize stays as it is, so the sample isn't taken before ReInit or Init sets the new size.
    // With mSize at 1920 x 1080 and a stream of 1280 x 720, CurrentSize becomes 1280 x 720 for the
    // host to read.
    mProperties.Set(u"CurrentSize", size);
    return AMF_RESOLUTION_CHANGED;
}

AMFResult DecoderComponent::SubmitInput(AMFData* data) {
    if (const auto answer = Enter("SubmitInput"))
        return *answer;
    const AMFRef<AMFBuffer> buffer = AMFRef<AMFData>(data).As<AMFBuffer>();
    if (!buffer || buffer->GetSize() == 0)
        return AMF_INVALID_ARGUMENT;
    const std::span bytes(static_cast<const uint8_t*>(buffer->GetNative()), buffer->GetSize());

    const std::lock_guard lock(mShared->mutex);
    if (!mDecoder)
        return AMF_WRONG_STATE;
    if (mIsDraining)
        return AMF_INPUT_FULL;
    if (mShared->surfacesOut >= kMostSurfaces)
        return AMF_DECODER_NO_FREE_SURFACES;
    if (mSamples.size() == kMostSamples)
        return AMF_INPUT_FULL;
    if (const AMFResult result = CheckStream(bytes); result != AMF_OK)
        return result;
    mSamples.push_back({{bytes.begin(), bytes.end()}, buffer->GetPts()});
    mShared->changed.notify_all();
    return AMF_OK;
}

AMFResult DecoderComponent::QueryOutput(AMFData** data) {
    *data = nullptr;
    if (const auto answer = Enter("QueryOutput"))
        return *answer;
    const std::lock_guard lock(mShared->mutex);
    if (!mOutputs.empty()) {
        Output output = std::move(mOutputs.front());
        mOutputs.pop_front();
        *data = output.data.Detach();
        return output.result;
    }
    // A sample in hand is in neither queue, so mIsDecoding has to be asked, too; otherwise the end
    // would be told before the last picture.
    if (!mIsDraining || mIsDecoding || !mSamples.empty())
        return AMF_REPEAT;
    mIsDraining = false;
    return AMF_END_OF_STREAM;
}

void DecoderComponent::DecodeSamples(std::stop_token stop) {
    std::unique_lock lock(mShared->mutex);
    const auto canDecode = [this] {
        return !mSamples.empty() && mShared->surfacesOut < kMostSurfaces;
    };
    // After a stop request the wait returns what canDecode says, which may be true while samples
    // are queued; the second test ends the thread even then.
    while (mShared->changed.wait(lock, stop, canDecode) && !stop.stop_requested()) {
        const Sample sample = std::move(mSamples.front());
        mSamples.pop_front();
        mIsDecoding = true;
        // Decode needs the mutex open: TakePlace locks it, and the host's calls go on meanwhile.
        lock.unlock();
        Output output = Decode(sample);
        lock.lock();
        // Output and flag change under one lock, so QueryOutput can't find the sample gone and its
        // output missing.
        mOutputs.push_back(std::move(output));
        mIsDecoding = false;
        mShared->changed.notify_all();
    }
}

Output DecoderComponent::Decode(const Sample& sample) {
    DecodedSample decoded = mDecoder->Decode(sample.bytes);
    // A failed or damaged sample still yields an output with its time stamp, which tells the host
    // which one was lost. It takes no surface place.
    if (decoded.result != SampleResult::Picture || decoded.picture.isDamaged)
        return {AMF_FAILED, Make<EmptyData>(sample.stamp)};
    auto surface = Make<Surface>(mTraits.surfaces, decoded.picture.view,
                                 std::move(decoded.picture.memory), TakePlace(mShared));
    surface->SetPts(sample.stamp);
    return {AMF_OK, surface};
}

} // namespace

AMFRef<AMFComponent> MakeDecoderComponent(AMFRef<AMFContext> context, DecoderKind kind) {
    return Make<DecoderComponent>(std::move(context), TraitsOf(kind));
}

} // namespace AMFRuntime
