// The levels of a plane as the encoder codes them, from blocks in raster order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

inline std::vector<int16_t> InCodingOrder(const int16_t* first, size_t stride, uint32_t blocks,
                                          const uint8_t* scan) {
    std::vector<int16_t> ordered;
    for (uint32_t i = 0; i < 64; ++i)
        for (uint32_t block = 0; block < blocks; ++block)
            ordered.push_back(first[block * stride + scan[i]]);
    return ordered;
}
