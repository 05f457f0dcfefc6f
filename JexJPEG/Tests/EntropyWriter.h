// Writes entropy-coded data for tests.
#pragma once

#include "Syntax/Zigzag.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <map>
#include <span>
#include <vector>

// The canonical codes of a DHT segment.
struct HuffmanCodes {
    std::array<uint8_t, 16> counts{};
    std::vector<uint8_t> symbols;

    struct Code {
        uint32_t bits;
        int length;
    };
    std::map<uint8_t, Code> codes;

    HuffmanCodes(const std::array<uint8_t, 16>& countsByLength, std::vector<uint8_t> inOrder)
        : counts(countsByLength), symbols(std::move(inOrder)) {
        uint32_t next = 0;
        size_t index = 0;
        for (int length = 1; length <= 16; ++length, next <<= 1)
            for (int i = 0; i < counts[length - 1]; ++i)
                codes[symbols[index++]] = {next++, length};
    }

    // All symbols with sizes up to 11, in codes of 2 to 16 bits.
    static HuffmanCodes AllDC() {
        std::vector<uint8_t> sizes;
        for (uint8_t size = 0; size < 12; ++size)
            sizes.push_back(uint8_t((size + 5) % 12));
        return {{0, 2, 2, 1, 1, 1, 1, 1, 1, 0, 0, 1, 0, 0, 0, 1}, sizes};
    }
    static HuffmanCodes AllAC() {
        std::vector<uint8_t> all = {0x01, 0x00, 0x02, 0x11, 0x03, 0xF0};
        const std::vector<uint8_t> common = all;
        for (int symbol = 0; symbol < 0x100; ++symbol) {
            const uint8_t value = uint8_t(symbol);
            if ((symbol & 15) <= 11 && std::ranges::count(common, value) == 0)
                all.push_back(value);
        }
        return {{0, 1, 1, 1, 1, 1, 1, 0, 0, 40, 0, 60, 0, 0, 0, 86}, all};
    }
};

class EntropyWriter {
public:
    void Put(uint32_t bits, int count) {
        while (count-- > 0) {
            mByte = uint8_t(mByte << 1 | (bits >> count & 1));
            if (++mUsed == 8)
                Flush();
        }
    }
    void PutSymbol(const HuffmanCodes& codes, uint8_t symbol) {
        const HuffmanCodes::Code code = codes.codes.at(symbol);
        Put(code.bits, code.length);
    }
    // A value with its run of zeros before it.
    void PutValue(const HuffmanCodes& codes, int run, int value) {
        const int size = std::bit_width(unsigned(std::abs(value)));
        PutSymbol(codes, uint8_t(run << 4 | size));
        Put(uint32_t(value > 0 ? value : value + (1 << size) - 1), size);
    }
    void PutBlock(std::span<const int16_t, 64> block, int& prediction, const HuffmanCodes& dc,
                  const HuffmanCodes& ac) {
        PutValue(dc, 0, block[0] - prediction);
        prediction = block[0];
        int run = 0;
        for (int k = 1; k < 64; ++k) {
            const int value = block[JexJPEG::Impl::kZigzagToNatural[k]];
            if (value == 0) {
                ++run;
                continue;
            }
            for (; run > 15; run -= 16)
                PutSymbol(ac, 0xF0);
            PutValue(ac, run, value);
            run = 0;
        }
        if (run > 0)
            PutSymbol(ac, 0x00);
    }
    // Pads with ones, as encoders do.
    void PutMarker(uint8_t code) {
        Align();
        mBytes.push_back(0xFF);
        mBytes.push_back(code);
    }
    void Align() {
        while (mUsed > 0)
            Put(1, 1);
    }
    std::vector<uint8_t> Take() {
        Align();
        return std::move(mBytes);
    }

private:
    void Flush() {
        mBytes.push_back(mByte);
        if (mByte == 0xFF)
            mBytes.push_back(0);
        mByte = 0;
        mUsed = 0;
    }

    std::vector<uint8_t> mBytes;
    uint8_t mByte = 0;
    int mUsed = 0;
};
