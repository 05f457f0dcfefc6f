#include "Pictures/ChromaReduction.h"

#include "Pictures/PackedOrder.h"

#include <algorithm>
#include <emmintrin.h>

namespace FFmpegBridge {
namespace {

constexpr int kStep = 16; // pixels

const PackedOrder* FindOrder(SampleOrder order) {
    const auto* const found = std::ranges::find(kPackedOrders, order, &PackedOrder::order);
    return found == kPackedOrders.end() ? nullptr : found;
}

__m128i Load(const uint8_t* from) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
}

void Store(uint8_t* to, __m128i bytes) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), bytes);
}

// Where the components stand in the 32 bits of a pixel.
struct Shifts {
    explicit Shifts(const PackedOrder& order)
        : luma(8 * order.places[0]), cb(8 * order.places[1]), cr(8 * order.places[2]) {}

    int luma, cb, cr;
};

struct Rows {
    const uint8_t* from[2];
    uint8_t* luma[2];
    uint8_t* chroma[2]; // the second is null where Cb and Cr lie in pairs
};

__m128i Component(__m128i pixels, int shift) {
    return _mm_and_si128(_mm_srli_epi32(pixels, shift), _mm_set1_epi32(0xFF));
}

void StoreLuma(const __m128i (&pixels)[4], int shift, uint8_t* to) {
    const __m128i left = _mm_packs_epi32(Component(pixels[0], shift), Component(pixels[1], shift));
    const __m128i right = _mm_packs_epi32(Component(pixels[2], shift), Component(pixels[3], shift));
    Store(to, _mm_packus_epi16(left, right));
}

// Cb in the lower word of each pixel, Cr in the upper one.
__m128i ChromaWords(__m128i pixels, const Shifts& shifts) {
    return _mm_or_si128(Component(pixels, shifts.cb),
                        _mm_slli_epi32(Component(pixels, shifts.cr), 16));
}

// The averages of two by two pixels.
__m128i Average(__m128i left, __m128i right) {
    const __m128 first = _mm_castsi128_ps(left), second = _mm_castsi128_ps(right);
    const __m128i even = _mm_castps_si128(_mm_shuffle_ps(first, second, _MM_SHUFFLE(2, 0, 2, 0)));
    const __m128i odd = _mm_castps_si128(_mm_shuffle_ps(first, second, _MM_SHUFFLE(3, 1, 3, 1)));
    const __m128i sums = _mm_add_epi16(_mm_add_epi16(even, odd), _mm_set1_epi16(2));
    return _mm_srli_epi16(sums, 2);
}

void Reduce(const Rows& rows, const Shifts& shifts, int x) {
    __m128i upper[4], lower[4], sums[4];
    for (int at = 0; at < 4; ++at) {
        upper[at] = Load(rows.from[0] + 4 * x + 16 * at);
        lower[at] = Load(rows.from[1] + 4 * x + 16 * at);
        sums[at] = _mm_add_epi16(ChromaWords(upper[at], shifts), ChromaWords(lower[at], shifts));
    }
    StoreLuma(upper, shifts.luma, rows.luma[0] + x);
    StoreLuma(lower, shifts.luma, rows.luma[1] + x);
    const __m128i pairs = _mm_packus_epi16(Average(sums[0], sums[1]), Average(sums[2], sums[3]));
    if (!rows.chroma[1])
        return Store(rows.chroma[0] + x, pairs);
    const __m128i cb = _mm_and_si128(pairs, _mm_set1_epi16(0xFF)), cr = _mm_srli_epi16(pairs, 8);
    const __m128i planes = _mm_packus_epi16(cb, cr);
    _mm_storel_epi64(reinterpret_cast<__m128i*>(rows.chroma[0] + x / 2), planes);
    _mm_storel_epi64(reinterpret_cast<__m128i*>(rows.chroma[1] + x / 2),
                     _mm_unpackhi_epi64(planes, planes));
}

} // namespace

bool CanReduceChroma(const PictureView& source, const PictureTarget& target) {
    const PictureFormat &from = source.format, &to = target.format;
    const PackedOrder* const order = FindOrder(from.order);
    return order && order->samples == 4 && order->pixels == 1 && from.bits == 8 && to.bits == 8 &&
           (to.order == SampleOrder::Planar || to.order == SampleOrder::BiPlanar) &&
           to.chroma == ChromaSampling::Quarter420 && !from.isRGB && !to.isRGB && !to.hasAlpha &&
           source.width == target.width && source.height == target.height &&
           source.width >= kStep && source.width % 2 == 0 && source.height % 2 == 0;
}

void ReduceChroma(const PictureView& source, const PictureTarget& target) {
    const Shifts shifts(*FindOrder(source.format.order));
    const auto row = [](const auto& picture, size_t plane, int y) {
        return picture.planes[plane] + picture.rowSteps[plane] * y;
    };
    const bool hasPairs = target.format.order == SampleOrder::BiPlanar;
    for (int y = 0; y < target.height; y += 2) {
        const Rows rows{{row(source, 0, y), row(source, 0, y + 1)},
                        {row(target, 0, y), row(target, 0, y + 1)},
                        {row(target, 1, y / 2), hasPairs ? nullptr : row(target, 2, y / 2)}};
        int x = 0;
        for (; x + kStep <= target.width; x += kStep)
            Reduce(rows, shifts, x);
        if (x < target.width) // the last ones again
            Reduce(rows, shifts, target.width - kStep);
    }
}

} // namespace FFmpegBridge
