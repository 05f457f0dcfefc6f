#pragma once

#include "Entropy/BitWindow.h"
#include "Entropy/RestartSearch.h"

namespace JexJPEG::Impl {

// A coefficient or DC difference, and the zeros before it. The value 0 says what the run makes of
// it: 16 zeros (run 15) or the end of the block or band.
struct CodedValue {
    int32_t value;
    uint32_t run;
    BlockFault fault;
};

// Whether the bits that were no code are all data.
inline BlockFault JudgeUnknownCode(const BitWindow& window, BlockFault invalidCode) {
    return window.held < 16 ? BlockFault::DataEnds : invalidCode;
}

// A Huffman symbol with its value bits; the fault is the given one when the bits are no code.
template<bool kIsBand>
[[gnu::always_inline]] inline CodedValue TakeValue(BitWindow& window, const HuffmanTable& table,
                                                   BlockFault invalidCode, EntropyState& state) {
    if (window.held < HuffmanTable::kLookaheadBits)
        window = Refill<kIsBand>(window, state);
    const HuffmanTable::Lookahead found = table.Find(window.bits);
    if (found.IsWhole()) [[likely]] {
        window.Consume(found.Length());
        if (window.held < 0) [[unlikely]]
            return {0, 0, BlockFault::DataEnds};
        return {found.Value(), found.Run(), BlockFault::None};
    }
    window = RefillForSymbol<kIsBand>(window, state);
    HuffmanTable::Symbol code = {found.Run(), found.Length()};
    if (code.length == HuffmanTable::kLongCode) {
        code = table.FindLongCode(window.bits);
        if (code.length == HuffmanTable::kLongCode) [[unlikely]]
            return {0, 0, JudgeUnknownCode(window, invalidCode)};
    }
    window.Consume(code.length);
    const int size = code.symbol & 15;
    int32_t value = 0;
    if (size > 0) {
        value = Extend(window.bits, size);
        window.Consume(size);
    }
    if (window.held < 0) [[unlikely]]
        return {0, 0, BlockFault::DataEnds};
    return {value, uint32_t(code.symbol >> 4), BlockFault::None};
}

} // namespace JexJPEG::Impl
