// Small value types that frames and codecs share.
#pragma once

#include <compare>
#include <cstdint>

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

enum class FieldType : int32_t { Progressive = 0, UpperFirst = 1, LowerFirst = 2 };

} // namespace quonmediatypes
