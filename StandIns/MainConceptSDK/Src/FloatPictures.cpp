#include "FloatPictures.h"

#include <emmintrin.h>

namespace MainConceptSDK {

using namespace FFmpegBridge;

namespace {

constexpr int kStep = 4; // pixels
constexpr PictureFormat kFormat = PlanarYCbCr(ChromaSampling::Quarter420, 10);

// Of video range at 10 bits.
constexpr float kLumaFactor = 876, kLumaOffset = 64, kChromaFactor = 896, kChromaOffset = 512;

struct Rows {
    const float* from[2];
    uint16_t* luma[2];
    uint16_t* blue;
    uint16_t* red;
};

struct Pixels {
    __m128 red, blue, luma; // four of each
};

Pixels Load(const float* from) {
    __m128 first = _mm_loadu_ps(from), second = _mm_loadu_ps(from + 4),
           third = _mm_loadu_ps(from + 8), fourth = _mm_loadu_ps(from + 12);
    _MM_TRANSPOSE4_PS(first, second, third, fourth);
    return {first, second, third};
}

// Words, kept within 10 bits. Numbers that are none become 0.
__m128i Scale(__m128 values, float factor, float offset) {
    const __m128 scaled = _mm_add_ps(_mm_mul_ps(values, _mm_set1_ps(factor)), _mm_set1_ps(offset));
    const __m128 kept = _mm_min_ps(_mm_max_ps(scaled, _mm_setzero_ps()), _mm_set1_ps(1023));
    const __m128i words = _mm_cvtps_epi32(kept);
    return _mm_packs_epi32(words, words);
}

// The sums of neighbours, in the lower half.
__m128 AddPairs(__m128 values) {
    const __m128 even = _mm_shuffle_ps(values, values, _MM_SHUFFLE(2, 0, 2, 0));
    const __m128 odd = _mm_shuffle_ps(values, values, _MM_SHUFFLE(3, 1, 3, 1));
    return _mm_add_ps(even, odd);
}

void Reduce(const Rows& rows, int x) {
    const Pixels upper = Load(rows.from[0] + 4 * x), lower = Load(rows.from[1] + 4 * x);
    const auto store = [&](uint16_t* to, __m128i words) {
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to), words);
    };
    const auto storePair = [&](uint16_t* to, __m128i words) { _mm_storeu_si32(to, words); };
    store(rows.luma[0] + x, Scale(upper.luma, kLumaFactor, kLumaOffset));
    store(rows.luma[1] + x, Scale(lower.luma, kLumaFactor, kLumaOffset));
    storePair(rows.blue + x / 2, Scale(AddPairs(_mm_add_ps(upper.blue, lower.blue)),
                                       kChromaFactor / 4, kChromaOffset));
    storePair(rows.red + x / 2,
              Scale(AddPairs(_mm_add_ps(upper.red, lower.red)), kChromaFactor / 4, kChromaOffset));
}

} // namespace

PictureView ReduceFloats(const FloatPicture& picture, std::vector<uint8_t>& memory) {
    memory.resize(PictureBytes(kFormat, picture.width, picture.height));
    PictureTarget target = LayOutPicture(kFormat, picture.width, picture.height, memory.data());
    target.isInterlaced = picture.isInterlaced;
    const auto row = [&](int plane, int y) {
        return reinterpret_cast<uint16_t*>(target.planes[size_t(plane)] +
                                           target.rowSteps[size_t(plane)] * y);
    };
    for (int y = 0; y < picture.height / 2; ++y) {
        // Chroma rows of both fields take turns.
        const int upper = picture.isInterlaced ? y / 2 * 4 + y % 2 : 2 * y;
        const int lower = upper + (picture.isInterlaced ? 2 : 1);
        const auto from = [&](int at) {
            return reinterpret_cast<const float*>(picture.pixels + picture.rowStep * at);
        };
        const Rows rows{
            {from(upper), from(lower)}, {row(0, upper), row(0, lower)}, row(1, y), row(2, y)};
        int x = 0;
        for (; x + kStep <= picture.width; x += kStep)
            Reduce(rows, x);
        if (x < picture.width && x >= kStep) // the last four again
            Reduce(rows, picture.width - kStep);
    }
    return target;
}

} // namespace MainConceptSDK
