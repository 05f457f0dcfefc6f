// Encoded sound on its way to a multiplexer that works during the encode, or to the host.
#pragma once

#include "Wendrix/H26xCodec.h"

#include <MainConceptSDK/Bufstreams.h>

#include <span>

namespace Wendrix::H26x {

class AudioPipe {
public:
    // Null without memory.
    static std::unique_ptr<AudioPipe> Create(const H26xSettings& settings);

    // Of one pushed buffer. False when the pipe takes no more; the rest of the bytes is lost then.
    bool Write(std::span<const uint8_t> encoded);

    bufstream_pipe& Stream() { return *mStream; }

private:
    explicit AudioPipe(const H26xSettings& settings);
    void Begin();
    bool WriteChunk(std::span<const uint8_t> chunk, int64_t time, bool isFirst);

    std::shared_ptr<AudioEncoder> mEncoder;
    std::unique_ptr<bufstream_pipe, BufstreamCloser> mStream;
    uint64_t mSamplesPerBuffer;
    int64_t mTime = 0; // of the next buffer, at 27 MHz
    bool mHasBegun = false;
};

// Where the sound begins in the film, at 27 MHz.
int64_t SoundStartTime(const H26xSettings& settings);

// As the multiplexer names the codec.
uint32_t AudioKind(AudioEncoder& encoder);

} // namespace Wendrix::H26x
