// Where the components of packed pixels lie.
#pragma once

#include "FFmpegBridge/Picture.h"

namespace FFmpegBridge {

// A group is the least number of whole pixels: one, or two that share their chroma. The places
// count samples; -1 where there is none.
struct PackedOrder {
    SampleOrder order = SampleOrder::Unknown;
    int pixels = 1;
    int samples = 4;
    std::array<int, 4> places{-1, -1, -1, -1}; // Y Cb Cr A, or R G B A
    int secondLuma = -1;
    int secondAlpha = -1;
};

inline constexpr std::array kPackedOrders{
    PackedOrder{SampleOrder::UYVY, 2, 4, {1, 0, 2, -1}, 3},
    PackedOrder{SampleOrder::YUYV, 2, 4, {0, 1, 3, -1}, 2},
    PackedOrder{SampleOrder::UYAVYA, 2, 6, {1, 0, 3, 2}, 4, 5},
    PackedOrder{SampleOrder::VUYA, 1, 4, {2, 1, 0, 3}},
    PackedOrder{SampleOrder::AYUV, 1, 4, {1, 2, 3, 0}},
    PackedOrder{SampleOrder::BGRA, 1, 4, {2, 1, 0, 3}},
    PackedOrder{SampleOrder::ARGB, 1, 4, {1, 2, 3, 0}},
    PackedOrder{SampleOrder::RGBA, 1, 4, {0, 1, 2, 3}},
    PackedOrder{SampleOrder::RGB, 1, 3, {0, 1, 2, -1}},
};

constexpr bool IsRGBOrder(SampleOrder order) {
    return order == SampleOrder::BGRA || order == SampleOrder::ARGB || order == SampleOrder::RGBA ||
           order == SampleOrder::RGB;
}

} // namespace FFmpegBridge
