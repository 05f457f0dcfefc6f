// 32-bit two's-complement arithmetic whose overflow wraps. Damaged streams reach every value.
#pragma once

#include <cstdint>

namespace JexJPEG::Impl {

struct WrappingInt {
    int32_t value = 0;

    constexpr WrappingInt() = default;
    constexpr WrappingInt(int32_t from) : value(from) {}

    friend constexpr WrappingInt operator+(WrappingInt a, WrappingInt b) {
        return int32_t(uint32_t(a.value) + uint32_t(b.value));
    }
    friend constexpr WrappingInt operator-(WrappingInt a, WrappingInt b) {
        return int32_t(uint32_t(a.value) - uint32_t(b.value));
    }
    friend constexpr WrappingInt operator*(WrappingInt a, WrappingInt b) {
        return int32_t(uint32_t(a.value) * uint32_t(b.value));
    }
    friend constexpr WrappingInt operator<<(WrappingInt a, int bits) {
        return int32_t(uint32_t(a.value) << bits);
    }
    friend constexpr WrappingInt operator>>(WrappingInt a, int bits) { return a.value >> bits; }
};

} // namespace JexJPEG::Impl
