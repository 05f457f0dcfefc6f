// What importers need of the Cineform codec besides the factory.
#pragma once

#include "Wendrix/Export.h"

#include <KrSDK/KrSDK.h>

#include <cstdint>
#include <vector>

namespace Wendrix {

// Reads the beginning of a sample. Appends the pixel formats to decode its stream into, the best
// one first; last comes '@CFY' or '@CFH', the codes of Y'CbCr and RGB samples as they are, where
// the stream can be handed on without decoding. The field type is 0 progressive, 1 upper, 2 lower
// field first, 3 unknown. The flag is cleared when pictures depend on each other, and else stays as
// it is. Bytes that aren't a sample count as small Y'CbCr pictures.
WENDRIX_API void FillCineformHeaderInfo(const void* sample, int32_t sampleBytes,
                                        std::vector<KrPixelFormat>& formats, char& fieldType,
                                        bool& arePicturesIndependent);

} // namespace Wendrix
