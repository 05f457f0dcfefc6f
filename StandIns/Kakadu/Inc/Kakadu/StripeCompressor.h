#pragma once

#include "Kakadu/Codestream.h"

#include <memory>

namespace kdu_supp {

// Where the samples of a stripe lie. Each array has an entry for every component. Distances count
// samples; rows may run upwards.
struct kdu_stripe {
    const int* heights;  // rows
    const int* offsets;  // of the first sample
    const int* gaps;     // from a sample to the next in its row
    const int* row_gaps; // from a row to the next
};

// Writes an image that comes in stripes, from the top.
class KAKADU_API kdu_stripe_compressor {
public:
    kdu_stripe_compressor();
    ~kdu_stripe_compressor();

    void start(kdu_core::kdu_codestream codestream, kdu_core::kdu_thread_env* env = nullptr);

    // Bytes and words hold their bits at the low end; without precisions they are full. Floats go
    // from 0 to 1, signed ones from -0.5 to 0.5. False when all rows have come.
    bool push_stripe(const uint8_t* samples, const kdu_stripe& stripe);
    bool push_stripe(const uint16_t* samples, const kdu_stripe& stripe,
                     const int* precisions = nullptr);
    bool push_stripe(const float* samples, const kdu_stripe& stripe,
                     const bool* is_signed = nullptr);

    // Codes the image and hands it to the target. False, and nothing is written, when rows are
    // missing.
    bool finish();
    void reset(); // forgets the image

private:
    struct State;
    template<typename Convert, typename Sample>
    bool Push(const Sample* samples, const kdu_stripe& stripe, const Convert& convert);

    std::unique_ptr<State> mState;
};

} // namespace kdu_supp
