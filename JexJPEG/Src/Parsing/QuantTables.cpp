#include "Parsing/QuantTables.h"

#include <algorithm>
#include <array>
#include <limits>

namespace JexJPEG::Impl {

namespace {

// The transforms leave out these factors of each frequency, so the tables carry them.
constexpr auto kAANFactors = [] {
    // cos(i * pi / 16) * sqrt(2) for i above 0.
    constexpr double scale[8] = {1.0, 1.387039845, 1.306562965, 1.175875602,
                                 1.0, 0.785694958, 0.5411951,   0.275899379};
    std::array<float, 64> factors{};
    for (int k = 0; k < 64; ++k)
        factors[k] = float(scale[k / 8] * scale[k % 8]);
    return factors;
}();

// 16 fraction bits. The largest values of 16-bit tables don't fit.
int32_t FixedPoint(float scaled) {
    return int32_t(std::min(scaled * 65536.0 + 0.5, double{std::numeric_limits<int32_t>::max()}));
}

} // namespace

QuantTableRecord BuildQuantTableRecord(std::span<const uint16_t, 64> values) {
    QuantTableRecord record;
    record.defined = true;
    DequantTable& dequant = record.dequant;
    for (int k = 0; k < 64; ++k) {
        const int32_t scaled = FixedPoint(float(values[k]) * kAANFactors[k]);
        dequant.values[k] = values[k];
        dequant.scaled[k] = scaled;
        dequant.scaledLow[k] = int16_t(scaled);
        dequant.scaledHigh[k] = int16_t((int64_t{scaled} - dequant.scaledLow[k]) >> 16);
    }
    return record;
}

} // namespace JexJPEG::Impl
