// A macroblock's blocks, sample by sample.
#pragma once

#include <cstdint>
#include <vector>

// One pixel at full resolution; for 4:2:2 the chroma of odd columns is ignored.
struct ReferenceSample {
    int32_t y;
    int32_t cb;
    int32_t cr;
};

// `sampleAt(row, column)` answers the pixel's samples; 4:2:2 takes the chroma of the even columns.
template<typename SampleAt>
std::vector<int16_t> ReferenceBlocks(bool is444, const SampleAt& sampleAt) {
    std::vector<int16_t> blocks(is444 ? 12 * 64 : 8 * 64);
    const auto put = [&](int32_t block, int32_t row, int32_t column, int32_t value) {
        // Blocks lie one after another, row by row inside; the remainders turn macroblock
        // positions into block positions.
        blocks[size_t(block * 64 + row % 8 * 8 + column % 8)] = int16_t(value);
    };
    for (int32_t row = 0; row < 16; ++row)
        for (int32_t column = 0; column < 16; ++column) {
            const ReferenceSample sample = sampleAt(row, column);
            const int32_t lower = row < 8 ? 0 : 2;
            const int32_t right = column < 8 ? 0 : 1;
            put(lower + right, row, column, sample.y);
            if (is444) {
                // Cb and Cr alternate down the left half, then the right. Row 9, column 12 has
                // lower 2 and right 1: luma block 3, Cb block 10, Cr block 11.
                put(4 + lower + 4 * right, row, column, sample.cb);
                put(5 + lower + 4 * right, row, column, sample.cr);
            } else if (column % 2 == 0) {
                // Halved columns run from 0 to 7, so one block spans the width: Cb in 4 and 6, Cr
                // in 5 and 7.
                put(4 + lower, row, column / 2, sample.cb);
                put(5 + lower, row, column / 2, sample.cr);
            }
        }
    return blocks;
}
