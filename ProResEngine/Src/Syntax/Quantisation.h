// Quantisation: the matrices of the six codecs, and the index that stands for a scale.
#pragma once

#include <cstdint>

namespace ProResCodec {

using QuantMatrix = uint8_t[64]; // raster order

// 255: the encoder always quantises this position to zero. The frame header carries 63 for it.
inline constexpr uint8_t kDroppedCoefficient = 255;

// clang-format off
inline constexpr QuantMatrix kMatrix1 = {
    2, 2, 2, 2, 2, 2, 2, 2,
    2, 2, 2, 2, 2, 2, 2, 2,
    2, 2, 2, 2, 2, 2, 2, 2,
    2, 2, 2, 2, 2, 2, 2, 3,
    2, 2, 2, 2, 2, 2, 3, 3,
    2, 2, 2, 2, 2, 3, 3, 3,
    2, 2, 2, 2, 3, 3, 3, 4,
    2, 2, 2, 2, 3, 3, 4, 4,
};

inline constexpr QuantMatrix kMatrix2 = {
    4, 4, 4, 4, 4, 4, 4, 4,
    4, 4, 4, 4, 4, 4, 4, 4,
    4, 4, 4, 4, 4, 4, 4, 4,
    4, 4, 4, 4, 4, 4, 4, 5,
    4, 4, 4, 4, 4, 4, 5, 5,
    4, 4, 4, 4, 4, 5, 5, 6,
    4, 4, 4, 4, 5, 5, 6, 7,
    4, 4, 4, 4, 5, 6, 7, 7,
};

inline constexpr QuantMatrix kMatrix3 = {
    4, 4, 5, 5, 6, 7, 7, 9,
    4, 4, 5, 6, 7, 7, 9, 9,
    5, 5, 6, 7, 7, 9, 9, 10,
    5, 5, 6, 7, 7, 9, 9, 10,
    5, 6, 7, 7, 8, 9, 10, 12,
    6, 7, 7, 8, 9, 10, 12, 15,
    6, 7, 7, 9, 10, 11, 14, 17,
    7, 7, 9, 10, 11, 14, 17, 21,
};

inline constexpr QuantMatrix kMatrix4 = {
    4, 5, 6, 7, 9, 11, 13, 15,
    5, 5, 7, 8, 11, 13, 15, 17,
    6, 7, 9, 11, 13, 15, 15, 17,
    7, 7, 9, 11, 13, 15, 17, 19,
    7, 9, 11, 13, 14, 16, 19, 23,
    9, 11, 13, 14, 16, 19, 23, 29,
    9, 11, 13, 15, 17, 21, 28, 35,
    11, 13, 16, 17, 21, 28, 35, 41,
};

inline constexpr QuantMatrix kMatrix5 = {
    4, 7, 9, 11, 13, 14, 15, 255,
    7, 7, 11, 12, 14, 15, 255, 255,
    9, 11, 13, 14, 15, 255, 255, 255,
    11, 11, 13, 14, 255, 255, 255, 255,
    11, 13, 14, 255, 255, 255, 255, 255,
    13, 14, 255, 255, 255, 255, 255, 255,
    13, 255, 255, 255, 255, 255, 255, 255,
    255, 255, 255, 255, 255, 255, 255, 255,
};

inline constexpr QuantMatrix kMatrix6 = {
    4, 7, 9, 11, 13, 14, 255, 255,
    7, 7, 11, 12, 14, 255, 255, 255,
    9, 11, 13, 14, 255, 255, 255, 255,
    11, 11, 13, 14, 255, 255, 255, 255,
    11, 13, 14, 255, 255, 255, 255, 255,
    13, 14, 255, 255, 255, 255, 255, 255,
    13, 255, 255, 255, 255, 255, 255, 255,
    255, 255, 255, 255, 255, 255, 255, 255,
};
// clang-format on

// For frames without a luma matrix. One without a chroma matrix uses its luma matrix for both.
inline constexpr QuantMatrix kDefaultMatrix = {
    4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4,
    4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 4,
};

// By matrix index, 0 the finest.
inline constexpr const QuantMatrix* kLumaMatrices[5] = {&kMatrix1, &kMatrix2, &kMatrix3, &kMatrix4,
                                                        &kMatrix5};
inline constexpr const QuantMatrix* kChromaMatrices[5] = {&kMatrix2, &kMatrix2, &kMatrix3,
                                                          &kMatrix4, &kMatrix6};

// Index 1 to 128 is the scale itself; above, the scale grows in steps of 4 up to 512.
inline constexpr int32_t kMaxQuantiser = 224;
inline constexpr int32_t kMaxScale = 512;

constexpr int32_t ScaleFromQuantiser(int32_t index) {
    return index <= 128 ? index : 4 * index - 384;
}

// The nearest index; scale 1 to 512.
constexpr int32_t QuantiserFromScale(int32_t scale) {
    return scale <= 128 ? scale : (scale - 126) / 4 + 128;
}

} // namespace ProResCodec
