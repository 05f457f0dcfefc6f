/*
 * Writes a tiny H.264 stream by hand, with a chosen role for each picture. MakeFrameStream gives
 * one sample for each role: MakeFrame writes the slice, and the first sample also gets the
 * parameter sets from MakeSets in front. The frame number that runs through the loop has to follow
 * the references, or a decoder would take one for lost.
 */
#include "TestFilms/FrameStream.h"

#include "BitWriter.h"

namespace TestFilms {

namespace {

constexpr int kNumberBits = 4; // of references
constexpr int kMacroblocks = 4;

std::vector<uint8_t> MakeSets() {
    BitWriter sequence;
    sequence.Bits(77, 8).Bits(0, 8).Bits(30, 8).Code(0); // Main profile, level 3
    sequence.Code(kNumberBits - 4).Code(2);              // shown as they come
    sequence.Code(1).Bits(0, 1);                         // references
    sequence.Code(kMacroblocks - 1).Code(kMacroblocks - 1).Bits(0b1100, 4).End();
    BitWriter picture;
    picture.Code(0).Code(0).Bits(0, 2).Code(0).Code(0).Code(0).Bits(0, 3);
    picture.Code(0).Code(0).Code(0).Bits(0b100, 3).End();
    std::vector<uint8_t> sets = sequence.Unit(0x67);
    const std::vector<uint8_t> second = picture.Unit(0x68);
    sets.insert(sets.end(), second.begin(), second.end());
    return sets;
}

std::vector<uint8_t> MakeFrame(int number, FrameRole role, bool isFirst) {
    BitWriter slice;
    slice.Code(0).Code(7).Code(0).Bits(uint32_t(number) % (1 << kNumberBits), kNumberBits);
    // These branches write how references are marked. A droppable picture is no reference, so its
    // slice header has no such part.
    if (isFirst)
        slice.Code(0).Bits(0, 2);
    else if (role == FrameRole::NewBeginning)
        slice.Bits(1, 1).Code(5).Code(0);
    else if (role == FrameRole::Reference)
        slice.Bits(0, 1);
    slice.Code(0).Code(1);
    for (int block = 0; block < kMacroblocks * kMacroblocks; ++block) {
        slice.Code(25).Align(); // samples as they are
        // Values run from 1 to 255: without a zero byte, no start code can appear among the
        // samples.
        for (int sample = 0; sample < 16 * 16 * 3 / 2; ++sample)
            slice.Bits(uint32_t(1 + (sample + 31 * number) % 255), 8);
    }
    slice.End();
    return slice.Unit(isFirst ? 0x65 : role == FrameRole::Droppable ? 0x01 : 0x61);
}

} // namespace

std::vector<std::vector<uint8_t>> MakeFrameStream(std::span<const FrameRole> roles) {
    std::vector<std::vector<uint8_t>> samples;
    int number = 0;
    for (const FrameRole role : roles) {
        const std::vector<uint8_t> frame = MakeFrame(number, role, samples.empty());
        samples.push_back(samples.empty() ? MakeSets() : std::vector<uint8_t>());
        samples.back().insert(samples.back().end(), frame.begin(), frame.end());
        // Only references move the number on: Reference, Reference, Droppable, Reference get 0, 1,
        // 2, 2. After NewBeginning the decoder counts that picture as 0, so 1 follows.
        number = role == FrameRole::NewBeginning ? 1 : number + (role == FrameRole::Reference);
    }
    return samples;
}

} // namespace TestFilms
