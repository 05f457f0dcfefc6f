// libavcodec's AAC and MPEG layer 2: interleaved floats in, a stream with its own headers out.
#pragma once

#include "Hessar/AudioEncoder.h"

#include <memory>
#include <span>

struct AVCodecContext;
struct AVFrame;
struct AVPacket;

namespace Hessar {

class SoundCodec {
public:
    // Null when the codec doesn't take the settings.
    static std::unique_ptr<SoundCodec> Open(const AudioSettings& settings);
    ~SoundCodec();

    // Whole samples of all channels. Both append to the stream, and answer false when the codec has
    // failed.
    bool Encode(std::span<const float> samples, AudioEncoder::Bytes& stream);
    bool Finish(AudioEncoder::Bytes& stream);

private:
    SoundCodec();

    bool EncodeFrame(AudioEncoder::Bytes& stream);
    bool TakePackets(AudioEncoder::Bytes& stream);
    void StoreSample(float sample, int channel, int place);

    template<class Object>
    struct Free {
        void operator()(Object* object) const;
    };
    std::unique_ptr<AVCodecContext, Free<AVCodecContext>> mCodec;
    std::unique_ptr<AVFrame, Free<AVFrame>> mFrame;
    std::unique_ptr<AVPacket, Free<AVPacket>> mPacket;
    int mSamplesInFrame = 0;
};

} // namespace Hessar
