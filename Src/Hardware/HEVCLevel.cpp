#include "Hardware/HEVCLevel.h"

#include <algorithm>

namespace Wendrix::Hardware {

std::optional<int32_t> FindHEVCLevel(int32_t level) {
    constexpr int32_t kLevels[] = {10, 20, 21, 30, 31, 40, 41, 50, 51, 52, 60, 61, 62};
    if (level == 32 || level == 42)
        --level;
    if (std::ranges::count(kLevels, level) == 0)
        return std::nullopt;
    return level;
}

} // namespace Wendrix::Hardware
