// What happens to the rows of a macroblock row before they are fetched: layouts that can't be
// fetched as they are become "v216", and 4:4:4 chroma that is coded 4:2:2 is low-pass filtered.
#pragma once

#include "Common/AlignedBuffer.h"
#include "ProResEngine/ProResEncoder.h"

#include <cstdint>

namespace ProResEncoder {

// The layout in which PrepareRows leaves the rows: the one to select the fetch for.
uint32_t PreparedPixelFormat(uint32_t pixelFormat, uint32_t chromaFormat);

// `rows` is the part of the picture that one macroblock row covers (height 1 to 16). The answer is
// `rows` itself when it can be fetched as it is, otherwise it describes the converted rows in
// `strip`, which belongs to the calling worker. Throws std::bad_alloc when the strip can't grow.
ProResSourceFrame PrepareRows(const ProResSourceFrame& rows, uint32_t chromaFormat,
                              uint32_t matrixCoefficients, AlignedBuffer<uint8_t>& strip);

} // namespace ProResEncoder
