// Small value types that frames and codecs share.
#pragma once

#include "quoncore/Export.h"

#include <compare>
#include <cstdint>
#include <limits>

namespace quonmediatypes {

struct Point {
    int32_t x = 0;
    int32_t y = 0;

    friend bool operator==(const Point&, const Point&) = default;
};

// Right and bottom lie outside.
struct Rect {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;

    int32_t Width() const { return right - left; }
    int32_t Height() const { return bottom - top; }

    friend bool operator==(const Rect&, const Rect&) = default;
};

// Width of a pixel over its height. Eight bytes, as codec parameters store it.
class PixelAspectRatio {
public:
    constexpr PixelAspectRatio() = default;
    constexpr PixelAspectRatio(int32_t numerator, int32_t denominator)
        : mNumerator(numerator), mDenominator(denominator) {}

    constexpr int32_t GetNumerator() const { return mNumerator; }
    constexpr int32_t GetDenominator() const { return mDenominator; }
    constexpr double ToDouble() const {
        return mDenominator ? double(mNumerator) / mDenominator : 0.0;
    }

    friend constexpr bool operator==(const PixelAspectRatio&, const PixelAspectRatio&) = default;

private:
    int32_t mNumerator = 1;
    int32_t mDenominator = 1;
};
static_assert(sizeof(PixelAspectRatio) == 8);

inline constexpr PixelAspectRatio kPixelAspectRatio_Square{1, 1};

// The point with the width that the picture has in square pixels, rounded; unchanged for a ratio
// that isn't positive.
QUON_API Point AdjustPixelAspectDimensionToSquarePixelDimension(const Point& size,
                                                                const PixelAspectRatio& ratio);

// Divisible by all usual frame and sample rates, and by 27 MHz.
inline constexpr int64_t kTicksPerSecond = 254016000000;

// Stored as the duration of a frame in ticks. Durations below 1 are no rate, like the default.
class FrameRate {
public:
    constexpr FrameRate() = default;
    constexpr explicit FrameRate(int64_t frameDuration) : mFrameDuration(frameDuration) {}

    constexpr int64_t GetFrameDuration() const { return mFrameDuration; }
    constexpr bool HasRate() const { return mFrameDuration > 0 && mFrameDuration != kNoRate; }
    // Frames per second; 0 without a rate.
    constexpr double ToDouble() const {
        return HasRate() ? double(kTicksPerSecond) / double(mFrameDuration) : 0.0;
    }

    friend constexpr bool operator==(const FrameRate&, const FrameRate&) = default;

private:
    static constexpr int64_t kNoRate = std::numeric_limits<int64_t>::max();

    int64_t mFrameDuration = kNoRate;
};

struct Ratio {
    int64_t numerator = 0;
    int64_t denominator = 1;

    friend constexpr bool operator==(const Ratio&, const Ratio&) = default;
};

// Frames per second, exact and reduced; 0/1 without a rate. A rate that was rounded to whole ticks
// gives numbers beyond 32 bits.
QUON_API Ratio FrameRateToRatio(const FrameRate& rate);

// A point in time or a duration.
class TickTime {
public:
    constexpr TickTime() = default;
    constexpr explicit TickTime(int64_t ticks) : mTicks(ticks) {}
    // `count` units, of which a second has `unitsPerSecond`. Rounded to the nearest tick; what
    // doesn't fit becomes the nearest value that does. 0 for less than one unit a second.
    QUON_API TickTime(int64_t count, int64_t unitsPerSecond);

    constexpr int64_t GetTicks() const { return mTicks; }
    // The number of the frame that this time lies in: rounds down, also below 0. 0 for frames of
    // less than one tick.
    QUON_API int64_t ToFrameCount(int64_t ticksPerFrame) const;

    friend constexpr auto operator<=>(const TickTime&, const TickTime&) = default;

private:
    int64_t mTicks = 0;
};

enum class FieldType : int32_t { Progressive = 0, UpperFirst = 1, LowerFirst = 2 };
enum class RenderQuality : int32_t { Draft = 0, Low = 1, Medium = 2, High = 3, Maximum = 4 };

} // namespace quonmediatypes
