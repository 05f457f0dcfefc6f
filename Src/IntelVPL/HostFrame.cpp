#include "IntelVPL/HostFrame.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <span>

namespace Wendrix::IntelVPL {

namespace {

std::optional<HostFrame> Check(const HostFrame& frame, size_t sampleBytes) {
    const auto fits = [&](const HostPlane& plane) {
        return plane.columns * plane.columnBytes <= frame.step;
    };
    const bool isSound =
        std::ranges::all_of(std::span(frame.planes).first(frame.planeCount), fits) &&
        frame.step % sampleBytes == 0 &&
        frame.Size() <= size_t(std::numeric_limits<int32_t>::max());
    return isSound ? std::optional(frame) : std::nullopt;
}

} // namespace

std::optional<HostFrame> DescribeBiPlanarFrame(int step, int width, int height, bool isP010) {
    if (step < 1 || width < 1 || height < 1)
        return std::nullopt;
    const size_t sampleBytes = isP010 ? 2 : 1;
    const HostPlane luma{0, size_t(height), size_t(width), sampleBytes};
    const HostPlane chroma{size_t(height), HalfRoundedUp(height), HalfRoundedUp(width),
                           2 * sampleBytes};
    return Check({size_t(step), 2, {luma, chroma}}, sampleBytes);
}

std::optional<HostFrame> DescribeY210Frame(int step, int width, int height) {
    if (step < 1 || width < 1 || height < 1)
        return std::nullopt;
    constexpr size_t kSampleBytes = 2;
    const HostPlane pixels{0, size_t(height), HalfRoundedUp(width), 4 * kSampleBytes};
    return Check({size_t(step), 1, {pixels}}, kSampleBytes);
}

} // namespace Wendrix::IntelVPL
