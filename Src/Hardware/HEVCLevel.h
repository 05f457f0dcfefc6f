#pragma once

#include <cstdint>
#include <optional>

namespace Wendrix::Hardware {

// Ten times HEVC's level for ten times a level that H.264 may have, too: its 3.2 and 4.2 become the
// ones below. Empty for all others that HEVC doesn't have.
std::optional<int32_t> FindHEVCLevel(int32_t level);

} // namespace Wendrix::Hardware
