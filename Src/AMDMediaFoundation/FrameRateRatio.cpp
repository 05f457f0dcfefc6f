#include "AMDMediaFoundation/FrameRateRatio.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace Wendrix {

namespace {

using Wide = unsigned __int128; // holds a product of two numbers and their sum with a third

struct Fraction {
    Wide numerator;
    Wide denominator;
};

Fraction Step(Wide quotient, const Fraction& current, const Fraction& previous) {
    return {quotient * current.numerator + previous.numerator,
            quotient * current.denominator + previous.denominator};
}

// The largest quotient whose step stays within the bound.
Wide LimitQuotient(Wide quotient, const Fraction& current, const Fraction& previous, Wide bound) {
    if (current.numerator != 0)
        quotient = (bound - previous.numerator) / current.numerator;
    if (current.denominator != 0)
        quotient = std::min(quotient, (bound - previous.denominator) / current.denominator);
    return quotient;
}

uint64_t Magnitude(int64_t number) {
    return number < 0 ? 0 - uint64_t(number) : uint64_t(number);
}

} // namespace

bool ReduceRatio(uint32_t& numerator, uint32_t& denominator, int64_t n, int64_t d, int64_t bound) {
    uint64_t dividend = Magnitude(n), divisor = Magnitude(d);
    if (const uint64_t common = std::gcd(dividend, divisor)) {
        dividend /= common;
        divisor /= common;
    }
    const auto limit = uint64_t(bound);
    if (dividend <= limit && divisor <= limit) {
        numerator = uint32_t(dividend);
        denominator = uint32_t(divisor);
        return true;
    }

    // Along the convergents of the continued fraction.
    Fraction previous{0, 1}, current{1, 0};
    while (divisor != 0) {
        const uint64_t quotient = dividend / divisor;
        const Fraction next = Step(quotient, current, previous);
        if (next.numerator > limit || next.denominator > limit) {
            const Wide within = LimitQuotient(quotient, current, previous, limit);
            const Fraction between = Step(within, current, previous);
            const Wide weight = within * current.denominator + between.denominator;
            if (divisor * weight > dividend * current.denominator)
                current = between;
            break;
        }
        previous = current;
        current = next;
        dividend = std::exchange(divisor, dividend % divisor);
    }
    numerator = uint32_t(current.numerator);
    denominator = uint32_t(current.denominator);
    return divisor == 0;
}

} // namespace Wendrix
