// Only the code between the two pragmas is made for AVX2, so that nothing else which the linker may
// share with other files runs on a processor without it.
#include "LightRows.h"
#include "PowerSeries.h"

#include <cstdint>
#include <cstring>
#include <immintrin.h>

#include <Processor/BeginAVX2.h>

#include "LightRowsPasses.h"

namespace {

struct EightLanes {
    using Floats = __m256;
    using Integers = int32_t __attribute__((vector_size(32)));

    static Floats Spread(float value) { return _mm256_set1_ps(value); }
    static Floats Min(Floats a, Floats b) { return _mm256_min_ps(a, b); }
    static Floats Max(Floats a, Floats b) { return _mm256_max_ps(a, b); }
    static Floats Select(Integers mask, Floats yes, Floats no) {
        return _mm256_blendv_ps(no, yes, Floats(mask));
    }
    static Floats LookUp(const float (&table)[8], Integers index) {
        return _mm256_permutevar8x32_ps(_mm256_load_ps(table), __m256i(index));
    }

    static Floats Load(const float* from) { return _mm256_loadu_ps(from); }
    static void Store(float* to, Floats values) { _mm256_storeu_ps(to, values); }
    // Each half for itself: the planes hold the even pixels before the odd ones.
    static void Transpose(Floats (&rows)[4]) {
        const Floats low01 = _mm256_unpacklo_ps(rows[0], rows[1]);
        const Floats low23 = _mm256_unpacklo_ps(rows[2], rows[3]);
        const Floats high01 = _mm256_unpackhi_ps(rows[0], rows[1]);
        const Floats high23 = _mm256_unpackhi_ps(rows[2], rows[3]);
        rows[0] = _mm256_shuffle_ps(low01, low23, _MM_SHUFFLE(1, 0, 1, 0));
        rows[1] = _mm256_shuffle_ps(low01, low23, _MM_SHUFFLE(3, 2, 3, 2));
        rows[2] = _mm256_shuffle_ps(high01, high23, _MM_SHUFFLE(1, 0, 1, 0));
        rows[3] = _mm256_shuffle_ps(high01, high23, _MM_SHUFFLE(3, 2, 3, 2));
    }
};

} // namespace

#include <Processor/EndAVX2.h>

constinit const Plexar::LightRows Plexar::kLightRowsAVX2 = Plexar::LightRowsForm<EightLanes>::kRows;
