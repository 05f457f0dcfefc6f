#pragma once

#include "Entropy/EntropyState.h"
#include "Syntax/BigEndian.h"

namespace JexJPEG::Impl {

// What the block decoders keep in registers: the state's bits and the reader's window. Always
// passed by value; a reference that escapes would force it into memory.
struct BitWindow {
    uint64_t bits;
    const uint8_t* next;
    const uint8_t* end;
    int32_t held;

    void Consume(int32_t count) {
        bits <<= count;
        held -= count;
    }
};

inline BitWindow OpenWindow(const EntropyState& state) {
    const std::span<const uint8_t> window = state.reader->Window();
    return {state.bits, window.data(), window.data() + window.size(), state.bitsHeld};
}

inline void CloseWindow(BitWindow window, EntropyState& state) {
    state.bits = window.bits;
    state.bitsHeld = window.held;
    state.reader->Advance(window.next - state.reader->Window().data());
}

BitWindow RefillBytewise(BitWindow window, EntropyState& state);

inline constexpr int32_t kRefilledBits = 56;

// With 0 to 63 bits held. At least kRefilledBits are held afterwards, fewer only at the end of the
// data. Bits below those held may be set already, to what the next bytes bring anyway.
template<bool kIsBand>
inline BitWindow Refill(BitWindow window, EntropyState& state) {
    if (window.end - window.next >= 8) {
        const uint64_t word = LoadBigEndian(window.next);
        if (kIsBand || !HasByteFF(word)) {
            const int32_t bytes = (63 - window.held) >> 3;
            window.bits |= word >> window.held;
            window.next += bytes;
            window.held += 8 * bytes;
            return window;
        }
    }
    return RefillBytewise(window, state);
}

// Enough for any code of 16 bits with the 15 bits of its value.
inline constexpr int32_t kSymbolBits = 31;

template<bool kIsBand>
inline BitWindow RefillForSymbol(BitWindow window, EntropyState& state) {
    return window.held < kSymbolBits ? Refill<kIsBand>(window, state) : window;
}

} // namespace JexJPEG::Impl
