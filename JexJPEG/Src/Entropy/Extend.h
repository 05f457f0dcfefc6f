#pragma once

#include <cstdint>

namespace JexJPEG::Impl {

// The number that the top "size" bits stand for, size 1 to 15: with the first bit set they are its
// value, else they count up from the most negative one.
constexpr int32_t Extend(uint64_t bits, int size) {
    const int32_t value = static_cast<int32_t>(bits >> (64 - size));
    const int32_t isNegative = static_cast<int32_t>(bits >> 63) - 1; // all ones or zero
    return value - (((1 << size) - 1) & isNegative);
}

static_assert(Extend(0, 1) == -1 && Extend(uint64_t{1} << 63, 1) == 1);
static_assert(Extend(0, 3) == -7 && Extend(uint64_t{3} << 61, 3) == -4);

} // namespace JexJPEG::Impl
