/*
 * Reads the header of a compressed audio frame and works out its format, size and number of
 * samples. ReadAudioFrame tells ADTS from MPEG layers 1 and 2 by the bits after the sync pattern.
 * AudioFrameQueue uses it to cut bytes that arrive in pieces of any length into whole frames.
 */
#include "AudioFrames.h"

namespace MainConceptSDK {

using FFmpegBridge::TrackCodec;

namespace {

constexpr int kAACRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                             22050, 16000, 12000, 11025, 8000,  7350};

std::optional<AudioFrame> ReadADTS(std::span<const uint8_t> bytes) {
    const size_t rateIndex = bytes[2] >> 2 & 15;
    const int channels = (bytes[2] & 1) << 2 | bytes[3] >> 6;
    const size_t size = size_t(bytes[3] & 3) << 11 | size_t(bytes[4]) << 3 | bytes[5] >> 5;
    // A cleared lowest bit announces a checksum, two bytes more of header.
    const size_t headerSize = bytes[1] & 1 ? 7 : 9;
    const bool hasSeveralBlocks = bytes[6] & 3;
    // Without a number of channels, the first block would have to be taken apart.
    if (rateIndex >= std::size(kAACRates) || channels == 0 || size <= headerSize ||
        hasSeveralBlocks)
        return std::nullopt;
    const int objectType = (bytes[2] >> 6) + 1;
    constexpr int kSeven = 7, kEightChannels = 8; // the format's number for 7.1
    AudioFrame frame{
        {TrackCodec::AAC, kAACRates[rateIndex], channels == kSeven ? kEightChannels : channels},
        size,
        headerSize,
        1024};
    // Five bits of object type, four of rate index, four of channels. Type 2 at 48 kHz (index 3)
    // in stereo gives 0x11, 0x90; the cast drops the index's upper bits, which the first byte
    // holds.
    frame.format.configuration = {uint8_t(objectType << 3 | int(rateIndex) >> 1),
                                  uint8_t(int(rateIndex) << 7 | channels << 3)};
    return frame;
}

// In kbit/s. The second pair is for the lower sample rates of MPEG-2.
constexpr int kRates[2][2][15] = {
    {{0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448},
     {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384}},
    {{0, 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256},
     {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160}},
};

std::optional<AudioFrame> ReadMPEG(std::span<const uint8_t> bytes) {
    constexpr int kSampleRates[] = {44100, 48000, 32000};
    const int version = bytes[1] >> 3 & 3, layer = 4 - (bytes[1] >> 1 & 3);
    const int rateIndex = bytes[2] >> 4, sampleIndex = bytes[2] >> 2 & 3;
    constexpr int kMPEG1 = 3, kMPEG2 = 2, kMono = 3;
    // Rate index 0 names no bit rate to compute a size from; 15, like sample index 3, would lie
    // behind its table.
    if ((version != kMPEG1 && version != kMPEG2) || (layer != 1 && layer != 2) || rateIndex == 0 ||
        rateIndex == 15 || sampleIndex == 3)
        return std::nullopt;
    const bool isLow = version == kMPEG2;
    // MPEG-2 has half of each rate: 48000 becomes 24000.
    const int sampleRate = kSampleRates[sampleIndex] >> isLow;
    const int bitRate = kRates[isLow][layer - 1][rateIndex] * 1000;
    const int padding = bytes[2] >> 1 & 1;
    // Layer 2 with 128 kbit/s at 44.1 kHz gives 417 bytes, 418 with padding. Layer 1 counts and
    // pads in steps of four bytes, so the division has to come before the multiplication by 4.
    const int size = layer == 1 ? (12 * bitRate / sampleRate + padding) * 4
                                : 144 * bitRate / sampleRate + padding;
    return AudioFrame{{layer == 1 ? TrackCodec::MPEGLayer1 : TrackCodec::MPEGLayer2, sampleRate,
                       bytes[3] >> 6 == kMono ? 1 : 2},
                      size_t(size),
                      0,
                      layer == 1 ? 384 : 1152};
}

} // namespace

FFmpegBridge::AudioDescription AudioFormat::Describe(bool hasHeaders) const {
    FFmpegBridge::AudioDescription description{sampleRate, channels};
    if (codec == TrackCodec::AAC && !hasHeaders)
        description.configuration.assign(configuration.begin(), configuration.end());
    return description;
}

std::optional<AudioFrame> ReadAudioFrame(std::span<const uint8_t> bytes) {
    if (bytes.size() < kAudioHeader || bytes[0] != 0xFF)
        return std::nullopt;
    // The mask leaves out the MPEG version and the checksum flag, but wants both layer bits to be
    // 0, which sets ADTS apart from the MPEG layers.
    if ((bytes[1] & 0xF6) == 0xF0)
        return ReadADTS(bytes);
    return (bytes[1] & 0xE0) == 0xE0 ? ReadMPEG(bytes) : std::nullopt;
}

int EncoderDelay(TrackCodec codec) {
    return codec == TrackCodec::AAC ? 1024 : 481; // a frame; or the filter bank's
}

void AudioFrameQueue::Add(std::span<const uint8_t> bytes) {
    // Frames already handed out go only now, so that Next can answer spans into the buffer without
    // copying. What stays is usually the beginning of a frame.
    mBytes.erase(mBytes.begin(), mBytes.begin() + ptrdiff_t(mBegin));
    mBegin = 0;
    mBytes.insert(mBytes.end(), bytes.begin(), bytes.end());
}

std::optional<AudioFrameQueue::Entry> AudioFrameQueue::Next() {
    const std::span<const uint8_t> rest(mBytes.data() + mBegin, mBytes.size() - mBegin);
    if (mIsDamaged || rest.size() < kAudioHeader)
        return std::nullopt;
    const std::optional<AudioFrame> frame = ReadAudioFrame(rest);
    // Damage is final: there is no search for another header, and later calls stay empty.
    mIsDamaged = !frame;
    // A frame of 384 bytes of which 200 have come is no damage. mBegin stays, and its header is
    // read again after the next Add.
    if (!frame || frame->size > rest.size())
        return std::nullopt;
    mBegin += frame->size;
    return Entry{*frame, rest.first(frame->size)};
}

} // namespace MainConceptSDK
