// Owners of FFmpeg's objects.
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <memory>

namespace FFmpegBridge {

template<auto kFree>
struct FreeWith {
    template<class Object>
    void operator()(Object* object) const {
        kFree(&object);
    }
};

using FrameOwner = std::unique_ptr<AVFrame, FreeWith<av_frame_free>>;
using PacketOwner = std::unique_ptr<AVPacket, FreeWith<av_packet_free>>;
using CodecContextOwner = std::unique_ptr<AVCodecContext, FreeWith<avcodec_free_context>>;

// FFmpeg writes its messages to the standard error output. Added to their level, this puts them
// below every level that a process can ask for; the level's higher bytes mean colours.
inline constexpr int kSilent = 100;

} // namespace FFmpegBridge
