// Widening of subsampled rows. Vertically a row simply serves several times.
#pragma once

#include <cstdint>

namespace JexJPEG::Impl {

// The values are those of JexJPEGDecoderSetUpsampling. The filters work at a ratio of 2; other
// ratios repeat.
enum class UpsamplingMode : uint32_t {
    Repeat = 0,
    Average = 211, // the second sample of a pair is the mean with the next source sample
    Slope = 212,   // both samples of a pair follow the gentler slope towards the neighbours
};

// Writes count * ratio samples. "left" and "right" are the samples beside the row: a neighbouring
// chunk's, or at the image's edge the row's own first and last sample. Repeat doesn't read them.
void UpsampleRow(int16_t* out, const int16_t* samples, uint32_t count, uint32_t ratio,
                 UpsamplingMode mode, int16_t left, int16_t right);

} // namespace JexJPEG::Impl
