#include "Decoding/PacketQueue.h"

#include "Decoding/WrittenBlocks.h"
#include "FFmpeg/CodecContext.h"
#include "Headers/Units.h"

extern "C" {
#include <libavutil/cpu.h>
}

#include <algorithm>
#include <array>
#include <new>
#include <span>
#include <utility>

namespace FFmpegBridge {

void PacketQueue::Prepare(AVCodecContext& codec, int pictures) const {
    codec.get_buffer2 = KeepBuffer;
    if (codec.codec_id != AV_CODEC_ID_HEVC)
        return;
    constexpr int kMostPictures = 8; // more take memory, and save little time
    codec.thread_type = FF_THREAD_FRAME;
    codec.thread_count = std::min(pictures > 0 ? pictures : av_cpu_count(), kMostPictures);
    // Leaves it out. A picture with grain has memory of its own, as a missing reference has.
    codec.export_side_data |= AV_CODEC_EXPORT_DATA_FILM_GRAIN;
#if FF_API_THREAD_SAFE_CALLBACKS // later versions take it for granted
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
    codec.thread_safe_callbacks = 1;
#pragma GCC diagnostic pop
#endif
}

int PacketQueue::KeepBuffer(AVCodecContext* codec, AVFrame* frame, int flags) {
    const int result = avcodec_default_get_buffer2(codec, frame, flags | AV_GET_BUFFER_FLAG_REF);
    if (result < 0)
        return result;
    Packet& packet = *static_cast<Packet*>(codec->opaque);
    return packet.queue.KeepBuffer(*codec, *frame, packet.decoded.buffers);
}

int PacketQueue::KeepBuffer(AVCodecContext& codec, AVFrame& frame,
                            std::vector<KeptBuffer>& buffers) {
    FrameOwner kept(av_frame_clone(&frame));
    if (!kept)
        return AVERROR(ENOMEM);
    const std::scoped_lock lock(mMutex);
    mLastMark += kMark;
    MarkBlocks(*kept, codec.width, codec.height, mLastMark);
    kept->crop_right = size_t(kept->width - codec.width); // what lies beyond the visible part
    kept->crop_bottom = size_t(kept->height - codec.height);
    kept->width = codec.width;
    kept->height = codec.height;
    try {
        buffers.push_back({std::move(kept), &frame, mLastMark});
    } catch (const std::bad_alloc&) { // not through libavcodec
        return AVERROR(ENOMEM);
    }
    return 0;
}

size_t PacketQueue::Threads() const {
    return mCodec->active_thread_type & FF_THREAD_FRAME ? size_t(mCodec->thread_count) : 1;
}

void PacketQueue::DropOutput() {
    const FrameOwner frame(av_frame_alloc());
    if (!frame)
        throw std::bad_alloc();
    while (avcodec_receive_frame(mCodec.get(), frame.get()) >= 0)
        av_frame_unref(frame.get());
}

// The threads take packets in turn. When all have one, libavcodec waits for the oldest, and its
// answer is that one's.
void PacketQueue::Send(const AVPacket& data, Packet* packet) {
    mTurns.push_back(packet);
    mCodec->opaque = packet;
    const int answer = avcodec_send_packet(mCodec.get(), &data);
    DropOutput();
    if (answer == AVERROR(ENOMEM) && Threads() > 1)
        return GiveUp();
    if (mTurns.size() < Threads())
        return;
    if (Packet* const oldest = mTurns.front()) {
        oldest->decoded.isTaken = answer >= 0;
        oldest->isDecoded = true;
    }
    mTurns.pop_front();
}

// A packet may not have got its thread, so that nobody knows whose turn it is.
void PacketQueue::GiveUp() {
    Restart();
    for (Packet& packet : mPackets)
        packet.hasBegun = packet.isDecoded = true;
}

// A unit that changes nothing lets the next thread have its turn.
void PacketQueue::SendDelimiter() {
    const UnitSyntax syntax(true, {mCodec->extradata, size_t(mCodec->extradata_size)});
    const int lengthBytes = syntax.LengthBytes();
    const uint8_t prefixEnd = lengthBytes > 0 ? 3 : 1; // of the unit's length, or of a start code
    const std::array<uint8_t, 7> bytes{0, 0, 0, prefixEnd, 35 << 1, 1, 0x50};
    const size_t unused = lengthBytes > 0 ? size_t(4 - lengthBytes) : 0;
    Send(*MakePacket(std::span(bytes).subspan(unused), 0), nullptr);
}

void PacketQueue::SendAll() {
    for (Packet& next : mPackets)
        if (!std::exchange(next.hasBegun, true))
            Send(*next.packet, &next);
}

void PacketQueue::Begin(const AVPacket& packet) {
    if (mPackets.empty() || mPackets.front().packet != &packet)
        mPackets.push_front({&packet, *this});
    SendAll();
}

void PacketQueue::BeginAhead(const AVPacket& packet) {
    mPackets.push_back({&packet, *this});
    SendAll();
}

DecodedPacket PacketQueue::Finish() {
    while (!mPackets.front().isDecoded)
        SendDelimiter();
    const std::scoped_lock lock(mMutex);
    DecodedPacket decoded = std::move(mPackets.front().decoded);
    mPackets.pop_front();
    return decoded;
}

void PacketQueue::Restart() {
    FFmpegBridge::Restart(*mCodec);
    mTurns.clear();
    for (Packet& packet : mPackets) {
        packet.decoded = {};
        packet.hasBegun = packet.isDecoded = false;
    }
}

} // namespace FFmpegBridge
