// A decompressor may have to write a larger frame than the SDK that it is compared with.
#pragma once

#include "Framework/ParallelFor.h"

#include <Samples/Picture.h>

#include <cstring>

// The least that such a frame costs: the SDK's rows are copied, and what is left of the frame's
// rows is filled.
inline void FillFrame(const void* rows, size_t rowStep, size_t rowBytes,
                      const Samples::Picture& frame) {
    const size_t frameRowBytes = frame.Size() / size_t(frame.Height());
    Wendrix::Framework::ParallelFor(size_t(frame.Height()), [&](size_t y) {
        uint8_t* const row = frame.Row(int(y));
        std::memcpy(row, static_cast<const uint8_t*>(rows) + y * rowStep, rowBytes);
        std::memset(row + rowBytes, 0, frameRowBytes - rowBytes);
    });
}
