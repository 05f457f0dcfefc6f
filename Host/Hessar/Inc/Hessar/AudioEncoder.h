// The sound of an export. The host makes the encoder and hands it to an export session, which
// drives it; what it made stands in a file, or comes back from Encode and Finish.
#pragma once

#include "quoncore/Export.h"
#include "quonmediatypes/AudioChannels.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class bufstream;

// One thread at a time. Results are 0 for success.
class QUON_API AudioEncoder {
public:
    using Bytes = std::vector<uint8_t>;

    virtual ~AudioEncoder();

    // With a path the stream is written there, without one it comes back in pieces. The flag says
    // that a multiplexer reads it while it is made.
    virtual int32_t Start(const std::u16string& path, bool isMuxedMeanwhile) = 0;
    // Interleaved float samples. Their number needn't be that of the codec's frames.
    virtual int32_t Encode(const char* samples, uint32_t byteCount, Bytes& encoded) = 0;
    // The rest of the stream, unless the export is aborted. A failure also means that bytes of the
    // file are missing.
    virtual int32_t Finish(bool abort, Bytes& encoded) = 0;

    // The file that belongs to an export with this output.
    virtual std::u16string GetAudioPath(const std::u16string& outputPath) = 0;
    // Where the session puts the pieces, for a host that reads them. Null detaches it.
    virtual void AttachOutput(bufstream* output) { mOutput = output; }
    bufstream* GetOutput() const { return mOutput; }

    virtual void GetDescription(std::u16string& text) = 0;
    virtual uint32_t GetCodec() = 0; // kAudioCodec_AAC or kAudioCodec_MPEG
    virtual uint32_t GetMPEGLayer() = 0;
    virtual uint32_t GetSampleRate() = 0;
    virtual uint32_t GetChannelCount() = 0;
    // Whether a multiplexer can read the stream while it is made.
    virtual bool CanBeMuxedMeanwhile() = 0;
    // How many channels it takes when the host offers so many.
    virtual uint32_t GetChannelCountFor(uint32_t offered) = 0;
    // False, and nothing changed, where the usual order will do.
    virtual bool
    WantsCustomChannelLayout(std::vector<quonmediatypes::AudioChannelDescription>& layout) = 0;

private:
    bufstream* mOutput = nullptr;
};

inline constexpr uint32_t kAudioCodec_AAC = 0x41414320;  // 'AAC '
inline constexpr uint32_t kAudioCodec_MPEG = 0x4D504547; // 'MPEG'

namespace Hessar {

struct AudioSettings {
    uint32_t codec = kAudioCodec_AAC; // in ADTS frames; or kAudioCodec_MPEG, which is layer 2
    uint32_t sampleRate = 48000;
    uint32_t channelCount = 2; // 1, 2, and for AAC also 6
    int32_t bitRate = 192000;
};

// Null when the codec doesn't take these settings.
QUON_API std::shared_ptr<AudioEncoder> CreateAudioEncoder(const AudioSettings& settings);

} // namespace Hessar
