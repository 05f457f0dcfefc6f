// Pictures of luma and interleaved chroma, 4:2:0, copied and taken apart. 0 is success; null
// addresses, sizes below 1 and rows that are too short fail. Of odd sizes the last pair of chroma
// samples, and its row, are whole ones.
#pragma once

#include "Plexar/Format.h"
#include "quoncore/Export.h"

#include <cstdint>

// The row length is that of luma, in bytes: a chroma row is one byte longer where it is odd.
QUON_API int32_t Plexar_CopyBiPlanar_8u(const uint8_t* const from[2], const int32_t fromRowBytes[2],
                                        uint8_t* const to[2], const int32_t toRowBytes[2],
                                        int32_t bytesPerRow, int32_t height);

// Into the planes Y, U, V. Width and height are the target's. With kHalf 1 the source is twice as
// wide and high: of every other row, the average of two samples side by side.
template<int kHalf>
QUON_API int32_t Plexar_ConvertNV12toYV12_SSE4(const uint8_t* luma, int32_t lumaRowBytes,
                                               const uint8_t* chroma, int32_t chromaRowBytes,
                                               uint8_t* const planes[3], const int32_t rowBytes[3],
                                               int32_t width, int32_t height);
extern template int32_t Plexar_ConvertNV12toYV12_SSE4<0>(const uint8_t*, int32_t, const uint8_t*,
                                                         int32_t, uint8_t* const[3],
                                                         const int32_t[3], int32_t, int32_t);
extern template int32_t Plexar_ConvertNV12toYV12_SSE4<1>(const uint8_t*, int32_t, const uint8_t*,
                                                         int32_t, uint8_t* const[3],
                                                         const int32_t[3], int32_t, int32_t);
