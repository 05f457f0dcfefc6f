#include "Parsing/QuantTables.h"

#include "Syntax/AANFactors.h"

#include <algorithm>
#include <limits>

namespace JexJPEG::Impl {

namespace {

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
