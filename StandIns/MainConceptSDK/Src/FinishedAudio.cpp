#include "AudioFrames.h"
#include "FinishedTracks.h"

#include <cmath>

namespace MainConceptSDK {

using namespace FFmpegBridge;

namespace {

class AudioTrack final : public FinishedTrack {
public:
    AudioTrack(bufstream& input, SampleHeaders headers, int64_t startTime)
        : mInput(input), mHeaders(headers), mStartTime(startTime) {}

    bool Prepare() {
        int64_t bytes = 0, samples = 0;
        while (const auto entry = ReadFrame()) {
            if (samples == 0)
                mFormat = entry->frame.format;
            if (entry->frame.format != mFormat)
                return false;
            bytes += int64_t(entry->data.size());
            samples += entry->frame.samples;
        }
        if (samples == 0 || !IsWhole())
            return false;
        mRate = double(bytes) * 8 * mFormat.sampleRate / double(samples);
        mFrames = {};
        constexpr double kClock = 27'000'000;
        mTime = std::llround(double(mStartTime) / kClock * mFormat.sampleRate) -
                EncoderDelay(mFormat.codec);
        return mInput.seek(0);
    }

    MediaTrack Track() const override {
        return {mFormat.codec, {mFormat.sampleRate, 1}, 0, 0, mFormat.channels};
    }

    void Describe(MediaFile& file, size_t track) const override {
        file.Describe(track, mFormat.Describe(mHeaders == SampleHeaders::KeptInSamples));
    }

    std::optional<TrackSample> Next() override {
        const auto entry = ReadFrame();
        if (!entry)
            return std::nullopt;
        const int64_t time = mTime;
        mTime += entry->frame.samples;
        return TrackSample{{0, entry->data.subspan(HasNoHeaders() ? entry->frame.headerSize : 0),
                            time, time, entry->frame.samples},
                           double(time) / mFormat.sampleRate};
    }

    bool IsWhole() const override { return mFrames.IsEmpty(); }

    // Encoders keep the rate all but constant.
    double NeededRate() const override {
        constexpr double kPacketsShare = 1.25;
        return mRate * kPacketsShare;
    }

private:
    bool HasNoHeaders() const {
        return mFormat.codec == TrackCodec::AAC && mHeaders == SampleHeaders::InDescription;
    }

    std::optional<AudioFrameQueue::Entry> ReadFrame() {
        for (;;) {
            if (const auto entry = mFrames.Next())
                return entry;
            uint8_t bytes[0x4000];
            const uint32_t size = mFrames.IsDamaged() ? 0 : mInput.read(bytes, sizeof(bytes));
            if (size == 0)
                return std::nullopt;
            mFrames.Add({bytes, size});
        }
    }

    bufstream& mInput;
    const SampleHeaders mHeaders;
    const int64_t mStartTime;
    AudioFrameQueue mFrames;
    AudioFormat mFormat;
    double mRate = 0;
    int64_t mTime = 0;
};

} // namespace

std::unique_ptr<FinishedTrack> OpenAudioTrack(bufstream& input, SampleHeaders headers,
                                              int64_t startTime) {
    auto track = std::make_unique<AudioTrack>(input, headers, startTime);
    if (!track->Prepare())
        return nullptr;
    return track;
}

} // namespace MainConceptSDK
