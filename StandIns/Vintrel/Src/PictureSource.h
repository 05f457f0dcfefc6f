// From samples to pictures in display order.
#pragma once

#include "DecoderInstance.h"
#include "HiddenCuts.h"

#include <FFmpegBridge/DisplaySequence.h>

#include <span>
#include <vector>

namespace Vintrel {

using Sample = std::span<const uint8_t>;
using Samples = std::vector<Sample>;

class PictureSource {
public:
    virtual ~PictureSource() = default;

    // The next samples to come refer to these sets.
    virtual void TakeParameterSets(Sample sets) = 0;
    // Their memory has to stay until the next call, or until Finish.
    virtual void Begin(Samples samples) = 0;
    // NoPicture at the end.
    virtual FFmpegBridge::DecodedSample Next() = 0;
    // Decodes what is left of the samples, for those of the next Begin.
    virtual void Finish() = 0;
    // Drops it.
    virtual void Flush() = 0;
};

// Each sample alone. Many streams mark none of their pictures as one to begin with.
class SinglePictures : public PictureSource {
public:
    SinglePictures(MainConceptCodec codec, FFmpegBridge::Decoder& decoder)
        : mCodec(codec), mDecoder(decoder) {}

    void TakeParameterSets(Sample sets) override { mDecoder.Send(sets); }
    void Begin(Samples samples) override;
    FFmpegBridge::DecodedSample Next() override;
    void Finish() override { mSamples.clear(); }
    void Flush() override { mSamples.clear(); }

private:
    const MainConceptCodec mCodec;
    FFmpegBridge::Decoder& mDecoder;
    Samples mSamples;
    size_t mNext = 0;
};

// A picture leaves as soon as none of the run comes before it; nothing waits for the next run.
class RunPictures : public PictureSource {
public:
    RunPictures(const char* codec, FFmpegBridge::DecodingOrder& decoder);

    void TakeParameterSets(Sample sets) override;
    void Begin(Samples samples) override;
    FFmpegBridge::DecodedSample Next() override;
    void Finish() override;
    void Flush() override;

private:
    void ReadHeaders();
    void PutInDisplayOrder();
    bool LacksField(size_t sample) const;
    FFmpegBridge::DecodedSample DecodeNext(size_t sample);
    FFmpegBridge::DecodedSample Decode(size_t sample);

    FFmpegBridge::DecodingOrder& mDecoder;
    const std::unique_ptr<FFmpegBridge::StreamHeader> mHeader;
    std::optional<HiddenCuts> mHiddenCuts; // HEVC has none
    FFmpegBridge::DisplaySequence mSequences;
    Samples mSamples;
    Headers mHeaders;                                  // of the samples; empty: not read yet
    std::vector<size_t> mDisplayOrder;                 // indices of samples
    size_t mNextShown = 0;                             // in the display order
    std::vector<FFmpegBridge::DecodedSample> mDecoded; // the pictures that wait for their turn
};

} // namespace Vintrel
