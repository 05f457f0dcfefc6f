#pragma once

#include <KrSDK/KrSDK.h>

#include <array>
#include <cstdint>
#include <optional>

namespace Wendrix::Framework {

// From the first row of each in memory: Y, U and V, whatever their order there; Y and UV; or the
// one of a packed format, which may be the picture's bottom row.
struct FramePlanes {
    std::array<uint8_t*, 3> planes{};
    std::array<int32_t, 3> rowBytes{};
};

// Of a host's frame in its own format. A picture smaller than the frame takes the first rows and
// columns of each plane. Empty without memory or a known format, and when the picture is larger.
std::optional<FramePlanes> FindFramePlanes(KPixHand pixels, int width, int height);

} // namespace Wendrix::Framework
