// What the coders find in the blocks, either written or only counted. One coder serves both, so
// that no symbol can come that wasn't counted.
#pragma once

#include "Coding/BitWriter.h"
#include "Coding/CodeTable.h"
#include "Core/Exceptions.h"

#include <bit>

namespace JexJPEG::Impl {

// A coefficient or DC difference as a stream has it: how many bits, and these bits. Those of a
// negative value are the ones of the value below it.
struct SizedValue {
    uint32_t size;
    uint32_t bits;

    explicit constexpr SizedValue(int32_t value) {
        const int32_t sign = value >> 31;
        size = uint32_t(std::bit_width(uint32_t((value ^ sign) - sign)));
        bits = uint32_t(value + sign) & ((1u << size) - 1);
    }
};

// The most that one block needs: 64 codes of 16 bits, each with 15 bits behind it, if every byte is
// 0xFF; and a word that waited before.
inline constexpr uint32_t kBlockRoom = 512 + 16;

class SymbolWriter {
public:
    static constexpr bool kWrites = true;
    using Table = const CodeTable;
    using Tables = const CodeTables;

    explicit SymbolWriter(BitWriter& writer) : mWriter(writer), mCursor(writer.Open()) {}

    // For one block.
    void MakeRoom() { mWriter.MakeRoom(mCursor, kBlockRoom); }
    [[gnu::always_inline]] void PutSymbol(const CodeTable& table, uint32_t run, uint32_t size) {
        PutCode(table.Find(run, size));
    }
    [[gnu::always_inline]] void PutValue(const CodeTable& table, uint32_t run, int32_t value) {
        if (CodeTable::IsSmall(value)) [[likely]]
            return PutCode(table.FindSmall(run, value));
        const SizedValue sized(value);
        const CodeTable::Code code = table.Find(run, sized.size);
        mCursor.Put(uint64_t{CodeTable::Bits(code)} << sized.size | sized.bits,
                    CodeTable::Length(code) + int32_t(sized.size));
    }
    [[gnu::always_inline]] void PutBits(uint32_t bits, int32_t count) { mCursor.Put(bits, count); }

    // Throws eJexJPEGErrorForeignException when a symbol had no code.
    void Finish() {
        if (mCursor.hasRefused)
            ThrowError(eJexJPEGErrorForeignException);
        mWriter.Close(mCursor);
    }

private:
    [[gnu::always_inline]] void PutCode(CodeTable::Code code) {
        mCursor.Put(CodeTable::Bits(code), CodeTable::Length(code));
    }

    BitWriter& mWriter;
    BitCursor mCursor;
};

class SymbolCounter {
public:
    static constexpr bool kWrites = false;
    using Table = SymbolCounts;
    using Tables = SymbolStatistics;

    void MakeRoom() {}
    void PutSymbol(SymbolCounts& table, uint32_t run, uint32_t size) { ++table.At(run, size); }
    void PutValue(SymbolCounts& table, uint32_t run, int32_t value) {
        ++table.At(run, SizedValue(value).size);
    }
    void PutBits(uint32_t, int32_t) {}
    void Finish() {}
};

} // namespace JexJPEG::Impl
