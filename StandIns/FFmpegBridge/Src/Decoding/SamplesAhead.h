// HEVC samples that the decoder begins before their turn, so that their pictures are decoded side
// by side.
#pragma once

#include "Decoding/PacketQueue.h"
#include "Headers/Units.h"

#include <deque>
#include <span>
#include <vector>

namespace FFmpegBridge {

struct SamplePacket {
    PacketOwner packet;
    // As it came, with FFmpeg's margin behind it: in the packet's memory, or in that of
    // `withHoles`.
    std::span<const uint8_t> sample;
    std::span<const uint8_t> nextSets; // parameter sets that end the sample, but not the packet
    PacketOwner withHoles;             // empty when it has none
};

class SamplesAhead {
public:
    explicit SamplesAhead(const CodecContextOwner& codec) : mCodec(codec) {}

    // False when another one has begun: then the decoder has to begin anew.
    bool IsNext(std::span<const uint8_t> sample) const;
    // The next sample's packet. It and the later ones have to stay while it is decoded.
    SamplePacket Take(std::span<const uint8_t> sample, int64_t time,
                      std::span<const std::span<const uint8_t>> later);
    // As many of the later ones as the queue has room for.
    void Begin(PacketQueue& packets);
    void Drop() { mBegun.clear(); }
    bool HasBegun() const { return !mBegun.empty(); }
    // Another decoder, and one that has read ahead, needs all parameter sets in front of the next
    // sample.
    void TakeSets(std::vector<uint8_t> sets) { mSets = std::move(sets); }

private:
    SamplePacket MakePacket(std::span<const uint8_t> sets, std::span<const uint8_t> sample) const;
    std::span<const uint8_t> NextSets() const; // of the first that hasn't begun

    const CodecContextOwner& mCodec;
    std::span<const uint8_t> mSample; // the present one
    std::vector<uint8_t> mSets;       // that end it
    std::span<const std::span<const uint8_t>> mLater;
    std::deque<SamplePacket> mBegun; // the first of these
};

} // namespace FFmpegBridge
