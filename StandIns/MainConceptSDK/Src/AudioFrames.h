// Sound as encoders write it: frames with a header each.
#pragma once

#include "MainConceptSDK/Bufstreams.h"

#include <FFmpegBridge/MediaFile.h>

#include <array>
#include <optional>
#include <span>
#include <vector>

namespace MainConceptSDK {

struct AudioFormat {
    FFmpegBridge::TrackCodec codec = FFmpegBridge::TrackCodec::AAC;
    int sampleRate = 0;
    int channels = 0;
    std::array<uint8_t, 2> configuration{}; // of AAC, for containers that store no headers

    FFmpegBridge::AudioDescription Describe(bool hasHeaders) const;

    friend bool operator==(const AudioFormat&, const AudioFormat&) = default;
};

struct AudioFrame {
    AudioFormat format;
    size_t size = 0; // with its header
    size_t headerSize = 0;
    int samples = 0;
};

// How many bytes ReadAudioFrame needs.
inline constexpr size_t kAudioHeader = 7;

// AAC's ADTS headers, and those of MPEG layers 1 and 2. Empty for anything else.
std::optional<AudioFrame> ReadAudioFrame(std::span<const uint8_t> bytes);

// So many samples at the beginning of a stream are the encoder's own, not the film's.
int EncoderDelay(FFmpegBridge::TrackCodec codec);

class AudioFrameQueue {
public:
    void Add(std::span<const uint8_t> bytes);

    struct Entry {
        AudioFrame frame;
        std::span<const uint8_t> data; // valid until Add
    };
    // Empty without a whole frame.
    std::optional<Entry> Next();
    // Bytes have come that are no frame.
    bool IsDamaged() const { return mIsDamaged; }
    bool IsEmpty() const { return mBegin == mBytes.size(); }

private:
    std::vector<uint8_t> mBytes;
    size_t mBegin = 0;
    bool mIsDamaged = false;
};

} // namespace MainConceptSDK
