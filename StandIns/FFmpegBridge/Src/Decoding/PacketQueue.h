// The packets that a decoder of libavcodec works on, each with the memory that it asks for:
// pictures come out late and in display order, but their memory is filled when the packet has been
// decoded.
#pragma once

#include "FFmpeg/FFmpegObjects.h"

#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

namespace FFmpegBridge {

// The memory that the decoder has asked for, and its own record of it, which lives as long as the
// decoder does: there it notes later what it had to guess.
struct KeptBuffer {
    FrameOwner frame;
    const AVFrame* record = nullptr;
    uint64_t mark = 0; // of its blocks, and of no other picture's
};

struct DecodedPacket {
    std::vector<KeptBuffer> buffers;
    bool isTaken = false;
};

// HEVC's pictures may be decoded side by side. One thread at a time.
class PacketQueue {
public:
    // Refers to the owner: its decoder may be replaced while nothing is under way.
    explicit PacketQueue(const CodecContextOwner& codec) : mCodec(codec) {}

    // Before the decoder is opened. Up to `pictures` HEVC packets are decoded at a time; 0 follows
    // the processors that the process may use.
    void Prepare(AVCodecContext& codec, int pictures) const;

    // The packet whose turn it is; it may have begun already. Packets stay where they are until
    // they are finished.
    void Begin(const AVPacket& packet);
    // One whose turn comes behind all others.
    void BeginAhead(const AVPacket& packet);
    bool HasRoom() const { return mPackets.size() < Threads(); } // for one more
    // The packet whose turn it is.
    DecodedPacket Finish();

    // The next packet comes from elsewhere. Those that have begun ahead do so once more behind it,
    // unless they are dropped.
    void Restart();
    void Drop() { mPackets.clear(); }

private:
    struct Packet {
        const AVPacket* packet;
        PacketQueue& queue;
        DecodedPacket decoded;
        bool hasBegun = false;
        bool isDecoded = false;
    };

    static int KeepBuffer(AVCodecContext* codec, AVFrame* frame, int flags);
    int KeepBuffer(AVCodecContext& codec, AVFrame& frame, std::vector<KeptBuffer>& buffers);
    size_t Threads() const;
    void SendAll();
    void Send(const AVPacket& data, Packet* packet);
    void GiveUp();
    void SendDelimiter();
    void DropOutput();

    const CodecContextOwner& mCodec;
    std::deque<Packet> mPackets; // those that aren't finished
    std::deque<Packet*> mTurns;  // what each thread works on; null for a delimiter
    std::mutex mMutex;           // of the buffers, which libavcodec's threads ask for
    uint64_t mLastMark = 0;
};

} // namespace FFmpegBridge
