// How many samples a component has, and what its words are.
#pragma once

#include "FFmpegBridge/Picture.h"

namespace FFmpegBridge {

inline constexpr int kComponents = 4; // Y Cb Cr A, or R G B A
inline constexpr int kAlpha = 3;

// One sample covers 2^columns by 2^rows pixels.
struct SampleShifts {
    int columns = 0;
    int rows = 0;
};

constexpr SampleShifts ShiftsOf(ChromaSampling chroma) {
    switch (chroma) {
    case ChromaSampling::None:
    case ChromaSampling::Full444:
        return {0, 0};
    case ChromaSampling::Half422:
        return {1, 0};
    case ChromaSampling::Quarter420:
        return {1, 1};
    case ChromaSampling::Quarter411:
        return {2, 0};
    case ChromaSampling::Half440:
        return {0, 1};
    }
    return {0, 0};
}

constexpr SampleShifts ShiftsOf(const PictureFormat& format, int component) {
    return component == 1 || component == 2 ? ShiftsOf(format.chroma) : SampleShifts{};
}

constexpr bool HasComponent(const PictureFormat& format, int component) {
    if (component == kAlpha)
        return format.hasAlpha;
    return component == 0 || format.chroma != ChromaSampling::None;
}

// The part of a side that is left when each sample covers 2^shift; a rest counts as one.
constexpr int Reduced(int side, int shift) {
    return int((int64_t(side) + (int64_t(1) << shift) - 1) >> shift);
}

constexpr int WordBytes(const PictureFormat& format) {
    return format.bits > 8 ? 2 : 1;
}

// How far the samples stand above the low end of their words.
constexpr int WordShift(const PictureFormat& format) {
    return format.isHighEnd && format.bits > 8 ? 16 - format.bits : 0;
}

constexpr int LargestSample(const PictureFormat& format) {
    return (1 << format.bits) - 1;
}

} // namespace FFmpegBridge
