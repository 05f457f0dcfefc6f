/*
 * Decodes H.264 or HEVC samples into pictures in textures, one sample in and at most one picture
 * out. TakeSample decodes at once and keeps the result; GiveSample judges it and either reports
 * why there is no picture or makes a sample that copies the planes later. The size and format that
 * the program may choose come from the input type until a decoded picture shows others. Then
 * GiveSample asks for a new output type and holds the picture until that is set.
 */
#include "VideoDecoder.h"

#include "MediaFoundation/LockedBuffer.h"
#include "TextureTransform.h"

#include <FFmpegBridge/DecodingOrder.h>
#include <FFmpegBridge/Planes.h>

#include <utility>

namespace MediaFoundation {

using namespace FFmpegBridge;

namespace {

// What a picture is offered as; a null subtype when textures can't have it.
VideoType TypeOf(const PictureView& picture) {
    constexpr auto kTenBits = PlanarYCbCr(ChromaSampling::Quarter420, 10);
    // Decoded planes are separate, while the textures have interleaved chroma, so the names
    // differ: kI420 goes out as NV12 and its ten-bit kind as P010.
    const GUID subtype = picture.format == kI420      ? MFVideoFormat_NV12
                         : picture.format == kTenBits ? MFVideoFormat_P010
                                                      : GUID_NULL;
    return {subtype, uint32_t(picture.width), uint32_t(picture.height)};
}

class VideoDecoder final : public TextureTransform {
public:
    explicit VideoDecoder(const GUID& subtype)
        : TextureTransform("VideoDecoder"), mSubtype(subtype) {}

private:
    uint32_t LeastInputBytes() const override { return 4096; }

    bool TakesInputType(const VideoType& type) const override { return type.subtype == mSubtype; }
    std::optional<VideoType> OfferOutputType(uint32_t index) const override {
        // There is one choice only, so index 1 already ends the list.
        if (index > 0)
            return std::nullopt;
        // The input type is set whenever this is called, as the base class checks that first.
        return mStreamType.value_or(
            VideoType{MFVideoFormat_NV12, InputType()->width, InputType()->height});
    }
    bool TakesOutputType(const VideoType& type) const override {
        return type == OfferOutputType(0);
    }
    void TypesChanged() override {
        TextureTransform::TypesChanged();
        // No output type means that the input's has changed, and what the old stream showed no
        // longer counts. When the program only sets the output type, this must stay, since it is
        // the very type being accepted.
        if (!OutputType())
            mStreamType.reset();
    }

    void Flush() override {
        mDecoded.reset();
        // The decoder itself stays open for the samples that follow; only ReleaseResources closes
        // it.
        if (mDecoder)
            mDecoder->Flush();
    }
    void ReleaseResources() override {
        mDecoded.reset();
        mDecoder.reset();
        TextureTransform::ReleaseResources();
    }

    HRESULT TakeSample(COM::Ref<IMFSample> sample) override;
    HRESULT GiveSample(COM::Ref<IMFSample>& sample) override;

    struct Decoded {
        DecodedSample sample;
        std::optional<int64_t> time;
    };

    const GUID mSubtype;
    std::optional<VideoType> mStreamType;    // once the stream has shown it
    std::unique_ptr<DecodingOrder> mDecoder; // from the first sample on
    std::optional<Decoded> mDecoded;         // until it is fetched
};

HRESULT VideoDecoder::TakeSample(COM::Ref<IMFSample> sample) {
    // The result of the previous sample must be fetched first, even if it turns out to hold no
    // picture.
    if (mDecoded)
        return MF_E_NOTACCEPTING;
    if (!mDecoder)
        mDecoder = DecodingOrder::Open({.codec = mSubtype == MFVideoFormat_H264 ? "h264" : "hevc"});
    if (!mDecoder)
        return E_FAIL;
    COM::Ref<IMFMediaBuffer> buffer;
    if (const HRESULT result = sample->ConvertToContiguousBuffer(buffer.Receive()); FAILED(result))
        return result;
    const LockedBuffer locked(buffer);
    // Stored whatever the outcome of decoding, which GiveSample reports. The time is kept beside
    // it, as the sample itself isn't.
    if (SUCCEEDED(locked.Result()))
        mDecoded = Decoded{mDecoder->Decode(locked.Content()), TimeOf(*sample)};
    return locked.Result();
}

HRESULT VideoDecoder::GiveSample(COM::Ref<IMFSample>& sample) {
    if (sample)
        return E_INVALIDARG; // it gives its own
    if (!mDecoded)
        return MF_E_TRANSFORM_NEED_MORE_INPUT;
    const SampleResult kind = mDecoded->sample.result;
    const Picture& picture = mDecoded->sample.picture;
    const VideoType type = TypeOf(picture.view);
    if (kind != SampleResult::Picture || picture.isDamaged || type.subtype == GUID_NULL) {
        // A picture that gets here is damaged or of a format without a texture type, so it counts
        // as bad data like a damaged sample. Other results just mean that more input is needed.
        const bool isFailure = kind == SampleResult::Picture || kind == SampleResult::Damaged;
        // Without this, TakeSample would go on refusing input. The references above are not used
        // any more from here.
        mDecoded.reset();
        return isFailure ? kBadData : MF_E_TRANSFORM_NEED_MORE_INPUT;
    }
    // If the input type said 1280x720 and the picture has 1920x1080, the latter becomes the
    // offered type. The picture stays in mDecoded, so the next call after SetOutputType gives it
    // out.
    if (type != OutputType()) {
        mStreamType = type;
        return MF_E_TRANSFORM_STREAM_CHANGE;
    }
    // Moved out first, so that even if no texture can be made the next sample is accepted. The
    // writer below has its own copy of the picture, as it may run long after this call.
    const Decoded decoded = *std::exchange(mDecoded, std::nullopt);
    // On a card, too, the picture is finished while the program goes on.
    return MakePicture([source = decoded.sample.picture](
                           const PictureTarget& target) { return CopyPlanes(source.view, target); },
                       decoded.time, sample);
}

} // namespace

COM::Ref<IMFTransform> MakeVideoDecoder(const GUID& subtype) {
    return COM::Make<VideoDecoder>(subtype);
}

} // namespace MediaFoundation
