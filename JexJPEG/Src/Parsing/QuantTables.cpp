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
        factors[k] = static_cast<float>(scale[k / 8] * scale[k % 8]);
    return factors;
}();

// 16 fraction bits. The largest values of 16-bit tables don't fit.
int32_t FixedPoint(float scaled) {
    return static_cast<int32_t>(
        std::min(scaled * 65536.0 + 0.5, double{std::numeric_limits<int32_t>::max()}));
}

void PrepareReducedQuantTables(QuantTableRecord& record) {
    constexpr int kRows[4] = {0, 2, 1, 3};
    for (int i = 0; i < 16; ++i) {
        const int position = 8 * kRows[i / 4] + i % 4;
        record.reduced4Values[i] = record.valuesTimes4[position];
        record.reduced4Factors[i] = record.aanFactors[position];
    }
    constexpr int kCorner[4] = {0, 1, 16, 17};
    for (int i = 0; i < 4; ++i) {
        record.reduced2Values[i] = record.valuesTimes4[kCorner[i]];
        record.reduced2Factors[i] = record.aanFactors[kCorner[i]];
    }
}

} // namespace

QuantTableRecord BuildQuantTableRecord(std::span<const uint16_t, 64> values) {
    QuantTableRecord record;
    record.defined = true;
    DequantTable& dequant = record.dequant;
    for (int k = 0; k < 64; ++k) {
        record.scaledValues[k] = static_cast<float>(values[k]) * kAANFactors[k];
        record.aanFactors[k] = static_cast<uint16_t>(kAANFactors[k] * 16384.0 + 0.5);
        record.valuesTimes4[k] = static_cast<uint16_t>(values[k] * 4);

        const int32_t scaled = FixedPoint(record.scaledValues[k]);
        dequant.values[k] = values[k];
        dequant.scaled[k] = scaled;
        dequant.scaledLow[k] = static_cast<int16_t>(scaled);
        dequant.scaledHigh[k] =
            static_cast<int16_t>((int64_t{scaled} - dequant.scaledLow[k]) >> 16);
    }
    PrepareReducedQuantTables(record);
    return record;
}

} // namespace JexJPEG::Impl
