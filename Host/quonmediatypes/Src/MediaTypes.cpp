/*
 * Widths and times are multiplied in 128 bits, rounded once and only then clamped to the result
 * type. Ratios and frame counts get by with 64-bit division.
 */
#include "quonmediatypes/MediaTypes.h"

#include <algorithm>
#include <numeric>

namespace quonmediatypes {

namespace {

using Wide = __int128;

// Halves go away from zero. The divisor is positive.
constexpr Wide DivideRounded(Wide value, Wide divisor) {
    // Division truncates, so half the divisor is added with the sign of the value: 7200 / 11 =
    // 654.5 gives 655, and -7200 / 11 gives -655.
    return (value + (value < 0 ? -divisor : divisor) / 2) / divisor;
}

template<typename Integer>
constexpr Integer Saturate(Wide value) {
    return Integer(std::clamp<Wide>(value, std::numeric_limits<Integer>::min(),
                                    std::numeric_limits<Integer>::max()));
}

} // namespace

Point AdjustPixelAspectDimensionToSquarePixelDimension(const Point& size,
                                                       const PixelAspectRatio& ratio) {
    if (ratio.GetNumerator() <= 0 || ratio.GetDenominator() <= 0)
        return size;
    const Wide width = DivideRounded(Wide(size.x) * ratio.GetNumerator(), ratio.GetDenominator());
    return {Saturate<int32_t>(width), size.y};
}

Ratio FrameRateToRatio(const FrameRate& rate) {
    if (!rate.HasRate())
        return {};
    // HasRate() has made sure that the duration is positive, so the divisor is at least 1.
    const int64_t divisor = std::gcd(kTicksPerSecond, rate.GetFrameDuration());
    return {kTicksPerSecond / divisor, rate.GetFrameDuration() / divisor};
}

TickTime::TickTime(int64_t count, int64_t unitsPerSecond) {
    if (unitsPerSecond > 0)
        mTicks = Saturate<int64_t>(DivideRounded(Wide(count) * kTicksPerSecond, unitsPerSecond));
}

int64_t TickTime::ToFrameCount(int64_t ticksPerFrame) const {
    if (ticksPerFrame <= 0)
        return 0;
    // A negative remainder means that truncation went up, so one is taken off: -18815 / 9408 is
    // -1, but the time lies in frame -2.
    return mTicks / ticksPerFrame - (mTicks % ticksPerFrame < 0);
}

} // namespace quonmediatypes
