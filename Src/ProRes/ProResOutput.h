// How the decoder library's samples become the host's.
#pragma once

#include "Framework/PixelRows.h"

#include <ProResOpt/ProResDecoderInterface.h>
#include <quonmediatypes/PixelFormat.h>

#include <cstdint>

namespace Wendrix::ProRes {

struct DecodedRows {
    const uint8_t* top;
    int32_t step;
};

// Converts rows into those of the host. False when there is no conversion.
using RowConversion = bool(const DecodedRows& from, const Framework::PixelRows& to,
                           const quonmediatypes::PixelFormat& format, int width, int rows);

// The library chooses between 4:2:2 and 4:4:4 by the frame, so formats have two roads.
struct OutputRoad {
    ProResDecoderInterface::ColorCoding coding{};
    uint32_t bitDepth = 0;            // 0: no such output
    uint32_t bytesPerPixel = 0;       // of the buffer between, 0 where it decodes into the host's
    RowConversion* convert = nullptr; // in place where there is no buffer
    const char* blockName = nullptr;  // of the conversion, as the trace recorder shows it
};

OutputRoad FindOutputRoad(const quonmediatypes::PixelFormat& format, bool isFrame422);

} // namespace Wendrix::ProRes
