// Rec. 709's camera curve, mirrored below 0, on several floats at once. `Lanes` has the
// instructions for vectors of one width; all widths take the same steps and give the same results.
#pragma once

#include "PowerSeries.h"

namespace Plexar {

// x^0.45 * 1.099. Both series are the best of their length: right to 2e-7 of the value.
inline constexpr PowerSeries kRec709Encoding(1.3660402567543954, 1.099,
                                             {-2.798939624e-3f, 5.164585423e-3f, -9.560308731e-3f,
                                              2.266043977e-2f, -6.601611280e-2f, 3.600519885e-1f,
                                              1.200165381f});
// (x / 1.099)^(1 / 0.45)
inline constexpr PowerSeries kRec709Decoding(4.666116158304467, 0.8107631789134652,
                                             {-8.125818381e-4f, 2.365258261e-3f, -9.481046200e-3f,
                                              7.337312067e-2f, 1.486066694f, 3.647624959f,
                                              2.462146638f});

template<typename Lanes>
struct Rec709Curve {
    using Floats = typename Lanes::Floats;
    using Integers = typename Lanes::Integers; // signed, 32 bits each

    static Floats Encode(Floats light) {
        const Integers sign = SignOf(light);
        const Floats size = SizeOf(light);
        const Floats curve = Power(size, kRec709Encoding) - 0.099f;
        return Floats(Integers(Lanes::Select(size < 0.018f, size * 4.5f, curve)) | sign);
    }

    static Floats Decode(Floats value) {
        const Integers sign = SignOf(value);
        const Floats size = SizeOf(value);
        const Floats curve = Power(size + 0.099f, kRec709Decoding);
        return Floats(Integers(Lanes::Select(size < 0.081f, size * (1 / 4.5f), curve)) | sign);
    }

private:
    static Integers SignOf(Floats value) {
        return Integers(value) & Integers(Lanes::Spread(-0.0f));
    }

    // 0 for NaN.
    static Floats SizeOf(Floats value) {
        return Lanes::Max(Floats(Integers(value) & 0x7FFFFFFF), Lanes::Spread(0));
    }

    static Floats Power(Floats value, const PowerSeries& power) {
        const Integers bits = Integers(Lanes::Min(value, Lanes::Spread(PowerSeries::kHighest)));
        const Floats fraction = Floats((bits & 0x7FFFFF) | 0x3F800000) - 1.5f;
        Floats sum = Lanes::Spread(power.series[0]);
        for (int i = 1; i < 7; ++i)
            sum = sum * fraction + power.series[i];
        return sum *
               (Lanes::LookUp(power.ones, bits >> 23) * Lanes::LookUp(power.eights, bits >> 26));
    }
};

} // namespace Plexar
