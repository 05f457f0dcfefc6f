// Samples from words of one size into words of another, alone or in pairs of Cb and Cr. Plain
// loops, which compilers turn into vector code.
#pragma once

#include <cstdint>

namespace FFmpegBridge {

struct KeepSample {
    template<class Word>
    Word operator()(Word word) const {
        return word;
    }
};

// Down from the high end of the source's word, up into the target's: more bits, or as many.
struct RaiseSample {
    int down = 0;
    int up = 0;

    uint16_t operator()(uint16_t word) const { return uint16_t(uint16_t(word >> down) << up); }
};

// The same from the low end of a word. Vectors of 16 bits have no shift by a variable in plain
// code, but a product.
struct LiftSample {
    uint16_t factor = 1;

    uint16_t operator()(uint16_t word) const { return uint16_t(uint32_t(word) * factor); }
};

// Fewer bits, rounded.
struct LowerSample {
    int down = 0;
    int dropped = 1;
    int up = 0;
    int largest = 255;

    uint16_t operator()(uint16_t word) const {
        const int32_t sample = ((word >> down) + (1 << dropped >> 1)) >> dropped;
        return uint16_t((sample < largest ? sample : largest) << up);
    }
};

template<class From, class To, class Change>
void MoveRow(const From* from, To* __restrict to, int count, Change change) {
    for (int at = 0; at < count; ++at)
        to[at] = To(change(from[at]));
}

template<class From, class To, class Change>
void SplitPairs(const From* pairs, To* __restrict first, To* __restrict second, int count,
                Change change) {
    for (int at = 0; at < count; ++at) {
        first[at] = To(change(pairs[2 * at]));
        second[at] = To(change(pairs[2 * at + 1]));
    }
}

template<class From, class To, class Change>
void JoinPairs(const From* first, const From* second, To* __restrict pairs, int count,
               Change change) {
    for (int at = 0; at < count; ++at) {
        pairs[2 * at] = To(change(first[at]));
        pairs[2 * at + 1] = To(change(second[at]));
    }
}

} // namespace FFmpegBridge
