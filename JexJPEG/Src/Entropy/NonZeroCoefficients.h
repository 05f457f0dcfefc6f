#pragma once

#include <cstdint>

namespace JexJPEG::Impl {

// The zigzag indexes of a block's coefficients that are not 0, as a set of bits. "step" is the
// distance between two coefficients.
uint64_t FindNonZeroScalar(const int16_t* block, uint32_t step);
uint64_t FindNonZeroSSE2(const int16_t* block); // step 1

// Those of at least so much, up to 32767, above or below 0. Step 1.
uint64_t FindMagnitudesSSE2(const int16_t* block, int16_t smallest);

inline uint64_t FindNonZero(const int16_t* block, uint32_t step) {
    return step == 1 ? FindNonZeroSSE2(block) : FindNonZeroScalar(block, step);
}

} // namespace JexJPEG::Impl
