#include "Kernels/EncoderQuantTable.h"

#include "Syntax/AANFactors.h"

namespace JexJPEG::Impl {

EncoderQuantTable BuildEncoderQuantTable(std::span<const uint16_t, 64> values,
                                         std::span<const uint16_t> thresholds) {
    EncoderQuantTable table{};
    for (int i = 0; i < 64; ++i) {
        const float divisor = values[i] * (kAANFactors[i] * 8);
        const int32_t reciprocal = int32_t(double{65536 / divisor} + 0.5);
        table.reciprocalFractions[i] = int16_t(reciprocal);
        table.reciprocalWholes[i] = int16_t((reciprocal - int16_t(reciprocal)) >> 16);
        table.hasWholes = table.hasWholes || table.reciprocalWholes[i] != 0;
    }
    table.deadZone = !thresholds.empty();
    if (table.deadZone)
        for (int i = 1; i < 63; ++i)
            table.thresholds[i] = int16_t(thresholds[i] * (kAANFactors[i] * 4));
    return table;
}

} // namespace JexJPEG::Impl
