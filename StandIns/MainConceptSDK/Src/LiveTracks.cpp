/*
 * Cuts the bytes of live streams into samples of a file. For pictures, each access-unit message
 * announces one whole picture; for sound, messages merely prompt the track to empty the pipe, and
 * a queue puts the frames together. Both describe their track to the file from the first sample,
 * before writing it. Times arrive on a clock of 27 MHz and are converted to the track's own units.
 */
#include "LiveTracks.h"

#include "AudioFrames.h"
#include "EncoderSettings.h"
#include "FinishedTracks.h"

#include <FFmpegBridge/StreamHeader.h>

#include <cmath>
#include <cstring>

namespace MainConceptSDK {

using namespace FFmpegBridge;

namespace {

// Rounds to the nearest unit. At 25 pictures per second, 1,080,000 ticks are 0.04 seconds and so
// unit 1; at 48000 Hz they are 1920 units.
int64_t UnitsOf(int64_t time, const Ratio& rate) {
    constexpr double kClock = 27'000'000;
    return std::llround(double(time) / kClock * rate.numerator / rate.denominator);
}

// Empty for other messages and records that are too short. The copy spares the record any need for
// alignment.
std::optional<access_unit_info> ReadInfo(uint32_t id, const void* record, uint32_t size) {
    access_unit_info info;
    if (id != kAuxAccessUnit || !record || size < sizeof(info))
        return std::nullopt;
    std::memcpy(&info, record, sizeof(info));
    return info;
}

// The track's unit is one picture, so each sample lasts 1. Non-empty `mSets` also mean that the
// file has its description.
class LivePictures final : public LiveTrack {
public:
    LivePictures(VideoCodec codec, const Ratio& rate, const mc_video_format& format, size_t index)
        : mCodec(codec), mTrack{TrackOf(codec), rate, format.width, format.height}, mIndex(index),
          mDisplay(ReadDisplay(format.color)), mHeaders(StreamHeader::Open(CodecName(codec))) {}

    MediaTrack Track() const override { return mTrack; }

    bool Take(bufstream& input, uint32_t id, const void* record, uint32_t size,
              MediaFile& file) override {
        const std::optional<access_unit_info> info = ReadInfo(id, record, size);
        // Other messages aren't errors; the bytes stay in the pipe for the next access unit.
        if (!info)
            return true;
        mUnit.resize(info->size);
        // The whole picture must lie in the pipe before its message comes; fewer bytes count as
        // damage.
        if (input.read(mUnit.data(), info->size) != info->size)
            return false;
        const std::optional<SampleHeader> header = mHeaders->Read(mUnit);
        // The first picture must bring parameter sets, because nothing can be written before the
        // track is described.
        if (!header || (mSets.empty() && !Describe(file)))
            return false;
        // The first picture's sets already stand in the description, so key frames needn't repeat
        // them.
        const std::span<const uint8_t> data =
            header->isKeyFrame ? SkipKnownSets(mCodec, mUnit, mSets) : mUnit;
        // Without a decoding time, the picture is decoded when it's shown.
        const int64_t decodingTime = info->hasDecodingTime ? info->decodingTime : info->time;
        return file.Write({mIndex, data, UnitsOf(info->time, mTrack.rate),
                           UnitsOf(decodingTime, mTrack.rate), 1, header->isKeyFrame});
    }

    bool IsWhole() const override { return !mSets.empty(); }

private:
    // Reads the sets from `mUnit`, which must hold the first picture. The display's data come from
    // the caller's record, not from the stream.
    bool Describe(MediaFile& file) {
        std::optional<VideoDescription> description = DescribeVideo(mCodec, mUnit);
        if (!description || description->parameterSets.empty())
            return false;
        description->masteringDisplay = mDisplay.mastering;
        description->contentLight = mDisplay.light;
        file.Describe(mIndex, *description);
        mSets = description->parameterSets;
        return true;
    }

    const VideoCodec mCodec;
    const MediaTrack mTrack;
    const size_t mIndex;
    const DisplaySettings mDisplay;
    const std::unique_ptr<StreamHeader> mHeaders;
    std::vector<uint8_t> mSets; // of the first picture
    std::vector<uint8_t> mUnit;
};

// Frames may be split anywhere between messages. Times are counted from the samples, so only the
// start depends on a message.
class LiveSound final : public LiveTrack {
public:
    LiveSound(TrackCodec codec, int sampleRate, size_t index)
        : mTrack{codec, {sampleRate, 1}}, mIndex(index) {}

    MediaTrack Track() const override { return mTrack; }

    bool Take(bufstream& input, uint32_t id, const void* record, uint32_t size,
              MediaFile& file) override {
        // Until the first frame is written, the latest message sets the start; later times are
        // ignored.
        if (const auto info = ReadInfo(id, record, size); info && mSamples == 0)
            mStart = UnitsOf(info->time, mTrack.rate);
        uint8_t bytes[0x4000];
        // Reads until the pipe is empty, and writes whole frames as soon as they are there. The
        // rest of a split frame waits in the queue.
        while (const uint32_t count = input.read(bytes, sizeof(bytes))) {
            mFrames.Add({bytes, count});
            while (const auto entry = mFrames.Next())
                if (!Write(*entry, file))
                    return false;
        }
        return !mFrames.IsDamaged();
    }

    // A frame cut off at the end leaves bytes in the queue, so the stream isn't whole.
    bool IsWhole() const override { return mSamples > 0 && mFrames.IsEmpty(); }

private:
    bool Write(const AudioFrameQueue::Entry& entry, MediaFile& file) {
        const AudioFrame& frame = entry.frame;
        // The first frame fixes the format, which UnitsOfSample needs below.
        if (mSamples == 0) {
            mFormat = frame.format;
            file.Describe(mIndex, mFormat.Describe(false));
        }
        // The description can't change midway, so a new format or a codec other than the announced
        // one ends the stream.
        if (frame.format != mFormat || mFormat.codec != mTrack.codec)
            return false;
        // The encoder's delay is taken off, so the first frame can begin before the start: with a
        // delay of 1024 samples, a first frame of 1024 ends exactly at it.
        const int64_t begin = UnitsOfSample(mSamples - EncoderDelay(mFormat.codec));
        mSamples += frame.samples;
        const int64_t end = UnitsOfSample(mSamples - EncoderDelay(mFormat.codec));
        return file.Write({mIndex, entry.data.subspan(frame.headerSize), mStart + begin,
                           mStart + begin, end - begin});
    }

    // The track counts in the rate that was announced.
    int64_t UnitsOfSample(int64_t sample) const {
        // Both ends of a frame are converted from the running total, so rounding doesn't add up.
        // For sound of 44100 Hz in a track of 48000, without delay, 1024 samples end at 1114 and
        // 2048 at 2229: the second frame lasts 1115 units.
        return sample * mTrack.rate.numerator / mFormat.sampleRate;
    }

    const MediaTrack mTrack;
    const size_t mIndex;
    AudioFrameQueue mFrames;
    AudioFormat mFormat;
    int64_t mStart = 0; // in the track's units
    // Of all frames so far; 0 means that the format is still unknown.
    int64_t mSamples = 0;
};

// A caller that names no kind, 0, gets AAC.
std::optional<TrackCodec> SoundCodec(uint32_t kind) {
    switch (kind) {
    case 0:
    case kAudioAAC:
        return TrackCodec::AAC;
    case kAudioMPEGLayer1:
        return TrackCodec::MPEGLayer1;
    case kAudioMPEGLayer2:
        return TrackCodec::MPEGLayer2;
    }
    return std::nullopt;
}

std::unique_ptr<LiveTrack> OpenSound(const mp4mux_stream_settings& settings, size_t index) {
    constexpr uint32_t kUsualRate = 48000, kHighestRate = 192'000;
    const std::optional<TrackCodec> codec = SoundCodec(settings.audioKind);
    if (!codec || settings.sampleRate > kHighestRate)
        return nullptr;
    // This is only the unit of the track's times; the frames tell the real rate. The limit above
    // also keeps the conversion to int in range.
    const uint32_t rate = settings.sampleRate ? settings.sampleRate : kUsualRate;
    return std::make_unique<LiveSound>(*codec, int(rate), index);
}

} // namespace

std::unique_ptr<LiveTrack> OpenLiveTrack(const mp4mux_stream_settings& settings, size_t index) {
    if (settings.type == kStreamAudio)
        return OpenSound(settings, index);
    const std::optional<VideoCodec> codec = CodecOf(settings.type);
    const std::optional<Ratio> rate = RateOf(settings.video);
    // The video record is read only after a rate was found in it.
    if (!codec || !rate || settings.video->width < 1 || settings.video->height < 1)
        return nullptr;
    return std::make_unique<LivePictures>(*codec, *rate, *settings.video, index);
}

} // namespace MainConceptSDK
