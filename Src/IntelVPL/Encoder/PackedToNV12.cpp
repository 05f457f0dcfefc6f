/*
 * Converts packed pixels to NV12 two rows at a time in plain code, and chooses between that and
 * the SSSE3 version. PackedToNV12 asks about the processor once and then calls through one of two
 * pointers. The SSSE3 version leaves the columns that don't fill its step to the scalar one, so
 * both have to round alike.
 */
#include "IntelVPL/Encoder/PackedToNV12.h"

namespace Wendrix::IntelVPL {

namespace {

constexpr size_t kV = 0, kU = 1, kY = 2, kPixelBytes = 4;

// Halves go up, as with _mm_avg_epu8. Nested, rows before columns, this isn't the exact mean: 0
// and 0 on the left, 0 and 1 on the right give 0 and 1, then 1.
unsigned Average(unsigned first, unsigned second) {
    return (first + second + 1) / 2;
}

void ConvertRowPair(const uint8_t* upper, const uint8_t* lower, uint8_t* upperLuma,
                    uint8_t* lowerLuma, uint8_t* chroma, size_t pairs) {
    for (size_t pair = 0; pair < pairs; ++pair) {
        const size_t left = 2 * pair * kPixelBytes, right = left + kPixelBytes;
        upperLuma[2 * pair] = upper[left + kY];
        upperLuma[2 * pair + 1] = upper[right + kY];
        lowerLuma[2 * pair] = lower[left + kY];
        lowerLuma[2 * pair + 1] = lower[right + kY];
        const auto average = [&](size_t channel) {
            return uint8_t(Average(Average(upper[left + channel], lower[left + channel]),
                                   Average(upper[right + channel], lower[right + channel])));
        };
        chroma[2 * pair] = average(kU);
        chroma[2 * pair + 1] = average(kV);
    }
}

void Convert(const PackedToNV12Rows& rows) {
    // Signed, because y is multiplied by steps that may be negative. A height of 5 ends with y =
    // 2; 0 or 1 converts nothing.
    for (ptrdiff_t y = 0; y + 1 < ptrdiff_t(rows.height); y += 2) {
        const uint8_t* const upper = rows.from + y * rows.fromStep;
        uint8_t* const luma = rows.luma + y * rows.step;
        ConvertRowPair(upper, upper + rows.fromStep, luma, luma + rows.step,
                       rows.chroma + y / 2 * rows.step, rows.width / 2);
    }
}

} // namespace

const PackedToNV12Function kPackedToNV12 = Convert;

void PackedToNV12(const PackedToNV12Rows& rows) {
    static const bool hasSSSE3 = __builtin_cpu_supports("ssse3");
    (hasSSSE3 ? kPackedToNV12SSSE3 : kPackedToNV12)(rows);
}

} // namespace Wendrix::IntelVPL
