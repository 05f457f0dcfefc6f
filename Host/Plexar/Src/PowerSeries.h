// Powers with a constant exponent, for vectors of floats: a short series of the number's fraction,
// times factors for the number's own exponent.
#pragma once

namespace Plexar {

// For numbers from 2^-7 on; below, the result is finite, but wrong.
struct PowerSeries {
    // Stands for all numbers above it. From 2^-7 to here the stored exponents are 120 to 183, which
    // six bits tell apart.
    static constexpr float kHighest = 0x1.fffffep56f;

    // The series is that of the fraction less 1.5, its highest power first. `two` is 2 to the
    // power that is wanted; all results are multiplied by `scale`.
    constexpr PowerSeries(double two, double scale, const float (&terms)[7]) {
        for (int i = 0; i < 7; ++i)
            series[i] = terms[i];
        for (int i = 0; i < 8; ++i) {
            ones[i] = float(Raise(two, i));
            eights[(120 / 8 + i) % 8] = float(scale * Raise(two, 8 * i - 7));
        }
    }

    float series[7]{};
    // By the last three bits of the stored exponent, and by the three before them.
    alignas(32) float ones[8]{};
    alignas(32) float eights[8]{};

private:
    static constexpr double Raise(double base, int exponent) {
        double result = 1;
        for (; exponent > 0; --exponent)
            result *= base;
        for (; exponent < 0; ++exponent)
            result /= base;
        return result;
    }
};

} // namespace Plexar
