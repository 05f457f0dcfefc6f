#pragma once

#include <cstdint>

namespace quonmediatypes::color {

// Code points of ITU-T H.273. The default is Rec. 709 RGB.
struct ColorSpace {
    int32_t primaries = 1;
    int32_t transfer = 1;
    int32_t matrix = 0;
    bool fullRange = true;

    friend constexpr bool operator==(const ColorSpace&, const ColorSpace&) = default;
};

} // namespace quonmediatypes::color
