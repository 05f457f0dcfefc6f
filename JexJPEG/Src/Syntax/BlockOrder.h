#pragma once

#include "Syntax/Headers.h"

#include <cstddef>

namespace JexJPEG::Impl {

// Whole-image areas keep each component's blocks MCU by MCU, whatever scan they came in: MCU m, row
// by row, holds H x V blocks from m * H * V on. Row and column count the component's own blocks.
inline size_t BlockIndex(const FrameHeader& frame, const FrameComponent& component, uint32_t row,
                         uint32_t column) {
    const size_t mcu =
        size_t{row / component.vertical} * frame.McusPerRow() + column / component.horizontal;
    return (mcu * component.vertical + row % component.vertical) * component.horizontal +
           column % component.horizontal;
}

} // namespace JexJPEG::Impl
