#pragma once

#include <cstddef>
#include <cstdint>

namespace ProResEncoder {

// Converts rows of a picture, the top one first. Where the colours stay in their space, the matrix
// is ignored.
using RowConverter = void(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst,
                          int32_t dstRowBytes, int32_t width, int32_t rows,
                          uint32_t matrixCoefficients);

// Calls convert(source row, destination row) for every row.
template<typename Convert>
void ForEachRow(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst, int32_t dstRowBytes,
                int32_t rows, const Convert& convert) {
    for (int32_t row = 0; row < rows; ++row)
        convert(src + ptrdiff_t(row) * srcRowBytes, dst + ptrdiff_t(row) * dstRowBytes);
}

} // namespace ProResEncoder
