#pragma once

#include "Kakadu/Codestream.h"

#include <vector>

namespace kdu_supp {

// Which component each channel of a pixel comes from.
struct kdu_channel_mapping {
    std::vector<int> source_components;
};

// How the channels of a pixel lie in the caller's memory. Distances count samples; rows may run
// upwards.
struct kdu_pixel_layout {
    const int* channel_offsets; // from the pixel's first sample
    int pixel_gap;
    ptrdiff_t row_gap;
};

// Reads an image, or its top left part.
class KAKADU_API kdu_region_decompressor {
public:
    // Decodes the codestream, unless that has been done before: nothing is written to the caller's
    // memory before a frame is known to be sound. All channels get the size of the first; the ones
    // that have fewer samples repeat them.
    void start(kdu_core::kdu_codestream codestream, const kdu_channel_mapping& mapping,
               kdu_core::kdu_thread_env* env = nullptr);
    // One component alone.
    void start(kdu_core::kdu_codestream codestream, int component,
               kdu_core::kdu_thread_env* env = nullptr);

    // Delivers the region, which is empty afterwards. False when there is nothing left to deliver.
    // Integers have so many bits at the low end of each sample. Black and white of channels keep
    // their values; a single component moves its bits, as video range wants it. Floats go from 0 to
    // 1, signed ones from -0.5 to 0.5.
    bool process(uint8_t* samples, const kdu_pixel_layout& layout,
                 kdu_core::kdu_dims& incomplete_region, int precision_bits = 8);
    bool process(uint16_t* samples, const kdu_pixel_layout& layout,
                 kdu_core::kdu_dims& incomplete_region, int precision_bits = 16);
    bool process(float* samples, const kdu_pixel_layout& layout,
                 kdu_core::kdu_dims& incomplete_region, bool is_signed = false);

    void finish();

private:
    template<typename Sample, typename Convert>
    bool Process(Sample* samples, const kdu_pixel_layout& layout,
                 kdu_core::kdu_dims& incomplete_region, const Convert& convert);
    bool ProcessWords(uint8_t* samples, const kdu_pixel_layout& layout,
                      kdu_core::kdu_dims& incomplete_region);
    bool CutRegion(kdu_core::kdu_dims& region) const; // false when nothing is left of it
    bool HoldsEqualBytes() const;

    kdu_core::kdu_codestream mCodestream;
    std::vector<int> mComponents;
    bool mKeepsWhite = false;
};

} // namespace kdu_supp
