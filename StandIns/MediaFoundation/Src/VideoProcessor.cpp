/*
 * Converts pictures between NV12 and P010, and to another size where the output type asks for one.
 * A sample is parked by TakeSample until GiveSample takes it out and wraps the scaling in a
 * callback for MakePicture. That callback holds its own references to the input and to the scaler,
 * so it reads no member of the transform. The scaler is shared by the callbacks, which take turns
 * through its mutex.
 */
#include "TextureTransform.h"
#include "VideoDecoder.h"

#include <FFmpegBridge/Scaler.h>

#include <algorithm>
#include <mutex>
#include <utility>

namespace MediaFoundation {

using namespace FFmpegBridge;

namespace {

constexpr GUID kSubtypes[] = {MFVideoFormat_NV12, MFVideoFormat_P010};

bool IsKnown(const VideoType& type) {
    return std::ranges::count(kSubtypes, type.subtype) > 0;
}

// Samples are finished by several threads.
struct SharedScaler {
    std::mutex mutex;
    Scaler scaler;
};

class VideoProcessor final : public TextureTransform {
public:
    VideoProcessor() : TextureTransform("VideoProcessor") {}

private:
    bool TakesInputType(const VideoType& type) const override { return IsKnown(type); }
    // Index 0 offers NV12 and index 1 P010, both at the input's size, so an input type has to be
    // set before this is asked.
    std::optional<VideoType> OfferOutputType(uint32_t index) const override {
        if (index >= std::size(kSubtypes))
            return std::nullopt;
        return VideoType{kSubtypes[index], InputType()->width, InputType()->height};
    }
    bool TakesOutputType(const VideoType& type) const override { return IsKnown(type); }

    void Flush() override { mInput = {}; }
    void ReleaseResources() override {
        mInput = {};
        TextureTransform::ReleaseResources();
    }
    HRESULT TakeSample(COM::Ref<IMFSample> sample) override;
    HRESULT GiveSample(COM::Ref<IMFSample>& sample) override;

    const std::shared_ptr<SharedScaler> mScaler = std::make_shared<SharedScaler>();
    COM::Ref<IMFSample> mInput; // until its picture is fetched
};

HRESULT VideoProcessor::TakeSample(COM::Ref<IMFSample> sample) {
    if (mInput)
        return MF_E_NOTACCEPTING;
    // The sample's own type must equal the one that was set; a refused sample leaves mInput empty,
    // so another can follow.
    if (FindType(*sample) != InputType())
        return kBadData;
    mInput = std::move(sample);
    return S_OK;
}

HRESULT VideoProcessor::GiveSample(COM::Ref<IMFSample>& sample) {
    if (sample)
        return E_INVALIDARG; // it gives its own
    if (!mInput)
        return MF_E_TRANSFORM_NEED_MORE_INPUT;
    // Emptying mInput first makes room for the next TakeSample, whatever becomes of this picture.
    const COM::Ref<IMFSample> input = std::exchange(mInput, {});
    return MakePicture(
        [input, shared = mScaler](const PictureTarget& target) {
            const std::optional<PictureView> source = FindPicture(*input);
            // The picture is looked up before the lock is taken, so that only the scaling itself
            // is serialized.
            const std::scoped_lock lock(shared->mutex);
            return source && shared->scaler.Scale(*source, target);
        },
        TimeOf(*input), sample);
}

} // namespace

COM::Ref<IMFTransform> MakeVideoProcessor() {
    return COM::Make<VideoProcessor>();
}

} // namespace MediaFoundation
