#include "AccessUnits.h"
#include "EncoderSettings.h"
#include "FinishedTracks.h"

#include <FFmpegBridge/StreamHeader.h>

#include <algorithm>

namespace MainConceptSDK {

using namespace FFmpegBridge;

namespace {

// What is kept of each picture while the stream is read again. Long films have many.
struct IndexedPicture {
    int32_t displayNumber; // then: its place in the order of display
    uint32_t bytes;
    bool isKeyFrame;
    bool restartsNumbers;
    bool hasTwoUnits; // a field each
};

// Numbers may leave gaps, and begin anew here and there.
void RankPictures(std::vector<IndexedPicture>& pictures) {
    std::vector<size_t> order;
    for (size_t begin = 0, end; begin < pictures.size(); begin = end) {
        end = begin + 1;
        while (end < pictures.size() && !pictures[end].restartsNumbers)
            ++end;
        order.resize(end - begin);
        for (size_t i = 0; i < order.size(); ++i)
            order[i] = begin + i;
        std::ranges::stable_sort(order, {},
                                 [&](size_t picture) { return pictures[picture].displayNumber; });
        for (size_t i = 0; i < order.size(); ++i)
            pictures[order[i]].displayNumber = int32_t(begin + i);
    }
}

int64_t FindDelay(const std::vector<IndexedPicture>& pictures) {
    int64_t delay = 0;
    for (size_t i = 0; i < pictures.size(); ++i)
        delay = std::max(delay, int64_t(i) - pictures[i].displayNumber);
    return delay;
}

class VideoTrack final : public FinishedTrack {
public:
    VideoTrack(VideoCodec codec, const Ratio& rate, const mc_video_format& format, bufstream& input,
               SampleHeaders headers)
        : mCodec(codec), mRate(rate), mHeaders(headers), mDisplay(ReadDisplay(format.color)),
          mUnits(codec, input) {}

    // Reads the whole stream once.
    bool Prepare() {
        if (!ReadIndex() || !mUnits.Rewind())
            return false;
        const std::optional<AccessUnit> first = mUnits.Next();
        if (!first)
            return false;
        const std::optional<VideoDescription> description = DescribeVideo(mCodec, first->data);
        if (!description)
            return false;
        mDescription = *description;
        mDescription.masteringDisplay = mDisplay.mastering;
        mDescription.contentLight = mDisplay.light;
        return mUnits.Rewind();
    }

    MediaTrack Track() const override {
        return {TrackOf(mCodec), mRate, mFormat.width, mFormat.height};
    }

    void Describe(MediaFile& file, size_t track) const override {
        file.Describe(track, mDescription);
    }

    std::optional<TrackSample> Next() override {
        if (mNext == mPictures.size())
            return std::nullopt;
        std::optional<AccessUnit> unit = mUnits.Next();
        if (!unit)
            return std::nullopt;
        const IndexedPicture& picture = mPictures[mNext];
        std::span<const uint8_t> data = unit->data;
        if (picture.hasTwoUnits) {
            mFields.assign(data.begin(), data.end());
            if (!(unit = mUnits.Next()))
                return std::nullopt;
            mFields.insert(mFields.end(), unit->data.begin(), unit->data.end());
            data = mFields;
        }
        if (mHeaders == SampleHeaders::InDescription && picture.isKeyFrame)
            data = SkipKnownSets(mCodec, data, mDescription.parameterSets);
        const int64_t decodingTime = int64_t(mNext++) - mDelay;
        return TrackSample{{0, data, picture.displayNumber, decodingTime, 1, picture.isKeyFrame},
                           SecondOf(decodingTime)};
    }

    bool IsWhole() const override { return mNext == mPictures.size(); }

    double NeededRate() const override;

private:
    double SecondOf(int64_t picture) const {
        return double(picture) * mRate.denominator / mRate.numerator;
    }

    bool ReadIndex() {
        const auto headers = StreamHeader::Open(CodecName(mCodec));
        while (const std::optional<AccessUnit> unit = mUnits.Next()) {
            const std::optional<SampleHeader> header = headers->Read(unit->header);
            const auto bytes = uint32_t(unit->data.size());
            if (!header || mPictures.size() == INT32_MAX)
                return false;
            if (header->isSecondField) {
                mPictures.back().hasTwoUnits = true;
                mPictures.back().bytes += bytes;
                continue;
            }
            mPictures.push_back(
                {header->displayNumber, bytes, header->isKeyFrame, header->restartsNumbers, false});
        }
        if (mPictures.empty() || !mUnits.IsAtEnd() || !headers->Format())
            return false;
        mFormat = *headers->Format();
        RankPictures(mPictures);
        mDelay = FindDelay(mPictures);
        return true;
    }

    const VideoCodec mCodec;
    const Ratio mRate;
    const SampleHeaders mHeaders;
    const DisplaySettings mDisplay;
    AccessUnitReader mUnits;
    std::vector<IndexedPicture> mPictures;
    int64_t mDelay = 0;
    StreamFormat mFormat;
    VideoDescription mDescription;
    size_t mNext = 0;
    std::vector<uint8_t> mFields;
};

// The lowest rate at which every picture has arrived when it is decoded, if the stream may run
// ahead by as much as the multiplexer allows.
double VideoTrack::NeededRate() const {
    constexpr double kAhead = 0.7, kPacketShare = 188.0 / 184, kPaddingBits = 188 * 8;
    const auto bitsOf = [&](const IndexedPicture& picture) {
        return picture.bytes * 8 * kPacketShare + kPaddingBits;
    };
    const auto suffices = [&](double rate) {
        double clock = -kAhead;
        for (size_t i = 0; i < mPictures.size(); ++i) {
            const double due = SecondOf(int64_t(i));
            clock = std::max(clock, due - kAhead) + bitsOf(mPictures[i]) / rate;
            if (clock > due)
                return false;
        }
        return true;
    };
    double low = 0, high = 1e4;
    while (!suffices(high))
        high *= 2;
    for (int step = 0; step < 10; ++step) {
        const double middle = (low + high) / 2;
        (suffices(middle) ? high : low) = middle;
    }
    return high;
}

} // namespace

std::unique_ptr<FinishedTrack> OpenVideoTrack(const mp4mux_stream_settings& settings,
                                              bufstream& input, SampleHeaders headers) {
    const std::optional<VideoCodec> codec = CodecOf(settings.type);
    const std::optional<Ratio> rate = RateOf(settings.video);
    if (!codec || !rate)
        return nullptr;
    auto track = std::make_unique<VideoTrack>(*codec, *rate, *settings.video, input, headers);
    if (!track->Prepare())
        return nullptr;
    return track;
}

} // namespace MainConceptSDK
