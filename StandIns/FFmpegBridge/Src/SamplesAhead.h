// HEVC samples that the decoder begins before their turn, so that their pictures are decoded side
// by side.
#pragma once

#include "PacketQueue.h"
#include "Units.h"

#include <deque>
#include <span>

namespace FFmpegBridge {

class SamplesAhead {
public:
    explicit SamplesAhead(const CodecContextOwner& codec) : mCodec(codec) {}

    // False when another one has begun: then the decoder has to begin anew.
    bool IsNext(std::span<const uint8_t> sample) const;
    // The next sample's packet. It and the later ones have to stay while it is decoded.
    PacketOwner Take(std::span<const uint8_t> sample, int64_t time,
                     std::span<const std::span<const uint8_t>> later);
    // As many of the later ones as the queue has room for.
    void Begin(PacketQueue& packets);
    void Drop() { mBegun.clear(); }

private:
    struct Sample {
        PacketOwner packet;
        size_t bytes = 0; // of the sample
    };

    const CodecContextOwner& mCodec;
    std::span<const uint8_t> mSample; // the present one
    std::span<const std::span<const uint8_t>> mLater;
    std::deque<Sample> mBegun; // the first of these
};

} // namespace FFmpegBridge
