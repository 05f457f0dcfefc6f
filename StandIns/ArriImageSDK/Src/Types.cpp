#include "ArriImageSDK/Types.h"

#include <atomic>
#include <limits>
#include <new>
#include <numeric>

namespace ArriImageSdk {

namespace Types {

Rational::Rational(int64_t numerator, int64_t denominator) {
    constexpr int64_t kLowest = std::numeric_limits<int64_t>::min(); // its negative doesn't exist
    const int64_t divisor = numerator == kLowest || denominator == kLowest
                                ? 0
                                : std::gcd(numerator, denominator) * (denominator < 0 ? -1 : 1);
    mNumerator = divisor ? numerator / divisor : 0;
    mDenominator = divisor ? denominator / divisor : 0;
}

int64_t Rational::round() const {
    if (mDenominator == 0)
        return 0;
    const int64_t half = mDenominator / 2;
    return (mNumerator + (mNumerator < 0 ? -half : half)) / mDenominator;
}

Rational operator*(const Rational& left, const Rational& right) {
    // Reduced crosswise first, so that products stay small.
    const Rational first(left.numerator(), right.denominator());
    const Rational second(right.numerator(), left.denominator());
    int64_t numerator = 0, denominator = 0;
    if (__builtin_mul_overflow(first.numerator(), second.numerator(), &numerator) ||
        __builtin_mul_overflow(first.denominator(), second.denominator(), &denominator))
        return {0, 0};
    return {numerator, denominator};
}

Rational operator/(const Rational& left, const Rational& right) {
    return left * Rational(right.denominator(), right.numerator());
}

} // namespace Types

namespace detail {

void* alloc(size_t bytes) {
    return ::operator new(bytes);
}

void free(void* memory) {
    ::operator delete(memory);
}

int32_t atomic_add(int32_t* value, int32_t summand) {
    return std::atomic_ref(*value).fetch_add(summand) + summand;
}

} // namespace detail
} // namespace ArriImageSdk
