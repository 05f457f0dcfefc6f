#include "PictureSource.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <string_view>
#include <utility>

namespace Vintrel {

using namespace FFmpegBridge;

void SinglePictures::Begin(Samples samples) {
    mSamples = std::move(samples);
    mNext = 0;
}

DecodedSample SinglePictures::Next() {
    if (mNext >= mSamples.size())
        return {};
    const bool isTaken = mDecoder.Send(mSamples[mNext++]);
    mDecoder.Drain();
    std::optional<Picture> picture = mDecoder.Receive();
    while (mDecoder.Receive())
        ;
    if (!isTaken || !picture)
        return {SampleResult::Damaged, {}};
    // HEVC's decoder makes up the pictures that this one refers to, and doesn't say so.
    const bool isGuessed = mCodec == MainConceptCodec::HEVC &&
                           (picture->type == PictureType::P || picture->type == PictureType::B);
    if (isGuessed)
        return {SampleResult::Damaged, {}};
    return {SampleResult::Picture, std::move(*picture)};
}

RunPictures::RunPictures(const char* codec, DecodingOrder& decoder)
    : mDecoder(decoder), mHeader(StreamHeader::Open(codec)) {
    if (codec == std::string_view("h264"))
        mHiddenCuts.emplace();
}

void RunPictures::TakeParameterSets(Sample sets) {
    mHeader->Read(sets);
    mDecoder.Decode(sets);
}

void RunPictures::Begin(Samples samples) {
    Finish();
    mSamples = std::move(samples);
}

void RunPictures::ReadHeaders() {
    if (!mHeaders.empty())
        return;
    for (const Sample sample : mSamples)
        mHeaders.push_back(mHeader->Read(sample));
    if (mHiddenCuts)
        mHiddenCuts->Mark(mHeaders);
    PutInDisplayOrder();
}

// A sample without a readable header stays behind the one before it. A run that begins with an
// intra picture, or with one that lacks references, may come from elsewhere: nothing need mark it.
void RunPictures::PutInDisplayOrder() {
    const auto first = std::ranges::find_if(mHeaders, &std::optional<SampleHeader>::has_value);
    if (first != mHeaders.end() && ((*first)->type == PictureType::I || (*first)->lacksReferences))
        mSequences = {};
    std::vector<std::array<int, 2>> places; // sequence of numbers, number
    std::array<int, 2> place{0, INT32_MIN};
    for (const std::optional<SampleHeader>& header : mHeaders) {
        if (header)
            place = {mSequences.Next(*header), header->displayNumber};
        places.push_back(place);
    }
    mDisplayOrder.resize(mSamples.size());
    std::iota(mDisplayOrder.begin(), mDisplayOrder.end(), size_t(0));
    std::ranges::stable_sort(mDisplayOrder, {}, [&](size_t sample) { return places[sample]; });
}

DecodedSample RunPictures::DecodeNext(size_t sample) {
    if (mHeaders[sample] && mHeaders[sample]->isBehindCut)
        mDecoder.Flush();
    return mDecoder.Decode(mSamples[sample], 0, std::span(mSamples).subspan(sample + 1));
}

DecodedSample RunPictures::Decode(size_t sample) {
    while (mDecoded.size() <= sample)
        mDecoded.push_back(DecodeNext(mDecoded.size()));
    return std::exchange(mDecoded[sample], {});
}

// Where other samples have both fields, or are frames, a single one is what is left of a cut
// sample.
bool RunPictures::LacksField(size_t sample) const {
    const auto isSecond = [](const auto& header) { return header && header->isSecondField; };
    return mHeaders[sample] && mHeaders[sample]->isSingleField &&
           std::ranges::none_of(mHeaders, isSecond);
}

DecodedSample RunPictures::Next() {
    ReadHeaders();
    while (mNextShown < mDisplayOrder.size()) {
        const size_t sample = mDisplayOrder[mNextShown++];
        DecodedSample next = Decode(sample);
        if (next.result != SampleResult::NoPicture)
            return next;
        if (LacksField(sample)) // the next picture has a place of its own
            return {SampleResult::Damaged, {}};
    }
    return {};
}

void RunPictures::Finish() {
    ReadHeaders(); // their numbers go on from sample to sample
    for (size_t sample = mDecoded.size(); sample < mSamples.size(); ++sample)
        DecodeNext(sample);
    mSamples.clear();
    mHeaders.clear();
    mDisplayOrder.clear();
    mDecoded.clear();
    mNextShown = 0;
}

void RunPictures::Flush() {
    if (mHiddenCuts)
        mHiddenCuts.emplace();
    mSequences = {};
    mSamples.clear();
    mHeaders.clear();
    Finish();
    mDecoder.Flush();
}

} // namespace Vintrel
