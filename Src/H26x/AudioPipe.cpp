#include "H26x/AudioPipe.h"

#include <Hessar/AudioEncoder.h>

#include <algorithm>

namespace Wendrix::H26x {

namespace {

constexpr uint32_t kPipeSize = 0x2000000, kPipeChunk = 0x100000;
constexpr size_t kWriteChunk = 4096;
constexpr double kClock = 27000000;

} // namespace

int64_t SoundStartTime(const H26xSettings& settings) {
    const double rate = settings.mTimelineFrameRate.ToDouble();
    return rate > 0 && settings.mAudioStartFrames > 0
               ? int64_t(double(settings.mAudioStartFrames) * kClock / rate)
               : 0;
}

uint32_t AudioKind(AudioEncoder& encoder) {
    if (encoder.GetCodec() == kAudioCodec_AAC)
        return kAudioAAC;
    const uint32_t layer = encoder.GetCodec() == kAudioCodec_MPEG ? encoder.GetMPEGLayer() : 0;
    return layer == 1 || layer == 2 ? layer : 0; // their names are their numbers
}

std::unique_ptr<AudioPipe> AudioPipe::Create(const H26xSettings& settings) {
    std::unique_ptr<AudioPipe> pipe(new AudioPipe(settings));
    return pipe->mStream ? std::move(pipe) : nullptr;
}

AudioPipe::AudioPipe(const H26xSettings& settings)
    : mEncoder(settings.mAudioEncoder), mStream(MainConceptSDK::NewPipe(kPipeSize, kPipeChunk)),
      mSamplesPerBuffer(settings.mAudioSamplesPerBuffer), mTime(SoundStartTime(settings)) {}

void AudioPipe::Begin() {
    const audio_format_info format{.kind = AudioKind(*mEncoder),
                                   .format = mEncoder->GetChannelCount(),
                                   .sampleRate = mEncoder->GetSampleRate()};
    mStream->auxinfo(kAuxAudioFormat, &format, sizeof(format));
}

bool AudioPipe::Write(std::span<const uint8_t> encoded) {
    const bool isFirst = !std::exchange(mHasBegun, true);
    if (isFirst)
        Begin();
    const uint32_t sampleRate = mEncoder->GetSampleRate();
    const auto duration =
        sampleRate ? int64_t(double(mSamplesPerBuffer) / sampleRate * kClock) : int64_t{0};
    for (size_t start = 0; start < encoded.size(); start += kWriteChunk) {
        const auto chunk = encoded.subspan(start, std::min(kWriteChunk, encoded.size() - start));
        const int64_t time = mTime + int64_t(double(duration) * double(start) / encoded.size());
        if (!WriteChunk(chunk, time, isFirst && start == 0))
            return false;
    }
    mTime += duration;
    return true;
}

bool AudioPipe::WriteChunk(std::span<const uint8_t> chunk, int64_t time, bool isFirst) {
    const auto size = uint32_t(chunk.size());
    if (!mStream->copy(chunk.data(), size))
        return false;
    if (isFirst) {
        const access_unit_info unit{.time = time, .size = size};
        return mStream->auxinfo(kAuxAccessUnit, &unit, sizeof(unit)) == 0;
    }
    const audio_chunk_info next{.size = size, .time = time - 1};
    return mStream->auxinfo(kAuxAudioChunk, &next, sizeof(next)) == 0;
}

} // namespace Wendrix::H26x
