#pragma once

#include "JexJPEG/Records.h"

#include <algorithm>
#include <cstdint>

namespace JexJPEG::Impl {

// Whether the caller gave the first so many planes.
inline bool HasPlanes(const JexJPEGPlaneLayout& layout, uint32_t count) {
    return std::find(layout.planes, layout.planes + count, nullptr) == layout.planes + count;
}

inline JexJPEGPlaneLayout MovedDown(JexJPEGPlaneLayout layout, uint32_t rowCount) {
    for (uint8_t*& plane : layout.planes)
        plane += plane ? int64_t{rowCount} * layout.rowStep : 0;
    return layout;
}

} // namespace JexJPEG::Impl
