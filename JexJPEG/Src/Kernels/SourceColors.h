// From the caller's pixels to the samples that the forward transform reads.
//
// In between stand planes of bytes, cut into blocks of 8 x 8 like the samples: 64 bytes each, row
// by row. So colours are computed without looking at rows or edges.
#pragma once

#include <Processor/InstructionSet.h>

#include <cstddef>
#include <cstdint>

namespace JexJPEG::Impl {

// Some pixels side by side in two rows, eight of each row a group.
struct PixelGroups {
    const uint8_t* channels[4]; // of the first pixel
    int32_t channelCount;
    uint32_t step;     // bytes from a pixel to the next
    int64_t secondRow; // bytes from the first row; 0 takes it twice
    uint32_t groupCount;
    bool endRow; // nothing may be read behind the last pixels
};

// Where the groups go in the blocks of each channel, the second row behind the first.
struct GroupPlaces {
    uint8_t* channels[4];
    const uint16_t* offsets; // by group
};

// The channels that make a component.
struct ChannelBlocks {
    const uint8_t* channels[3]; // red, green and blue, or a single one
    uint8_t inversion;          // 255 for 255 minus each of them, else 0
};

// Centred sixteenths: v stands for the sample 128 + v / 16.
using SampleKernel = void (*)(int16_t* samples, const ChannelBlocks& from, size_t blockCount);

// All instruction sets give the same samples.
struct SourceColorsTable {
    void (*splitPixels)(const PixelGroups& pixels, const GroupPlaces& to);
    // One block from blocks that lie side by side, or above each other too: left, right, and the
    // two below. The rounding is added to each sum.
    void (*averagePairs)(uint8_t* to, const uint8_t* const* from, uint8_t rounding);
    void (*averageQuads)(uint8_t* to, const uint8_t* const* from, uint8_t rounding);

    SampleKernel copy; // of one channel
    SampleKernel luma;
    SampleKernel blueDifference;
    SampleKernel redDifference;
};
extern const SourceColorsTable kSourceColorsScalar;
extern const SourceColorsTable kSourceColorsSSE2;
extern const SourceColorsTable kSourceColorsAVX2;

const SourceColorsTable&
ChooseSourceColors(bool vectorKernels,
                   Processor::InstructionSet available = Processor::AvailableInstructionSet());

} // namespace JexJPEG::Impl
