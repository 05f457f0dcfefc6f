// The instructions of SSE2 for Rec709Curve.h.
#pragma once

#include "Vectors.h"

namespace Plexar {

struct FourLanes {
    using Floats = __m128;
    using Integers = int32_t __attribute__((vector_size(16)));

    static Floats Spread(float value) { return _mm_set1_ps(value); }
    // The second one where the first is NaN.
    static Floats Min(Floats a, Floats b) { return _mm_min_ps(a, b); }
    static Floats Max(Floats a, Floats b) { return _mm_max_ps(a, b); }
    static Floats Select(Integers mask, Floats yes, Floats no) {
        return Plexar::Select(Floats(mask), yes, no);
    }
    // By the last three bits.
    static Floats LookUp(const float (&table)[8], Integers index) {
        index &= 7;
        return _mm_setr_ps(table[index[0]], table[index[1]], table[index[2]], table[index[3]]);
    }
};

} // namespace Plexar
