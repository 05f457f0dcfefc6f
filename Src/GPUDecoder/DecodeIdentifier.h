#pragma once

#include "GPUDecoder/DecodeSource.h"

#include <quoncore/guid.h>

#include <cstdint>

namespace Wendrix::GPUDecoder {

// What a caller wants a picture to be.
struct OutputPicture {
    int32_t width;
    int32_t height;
    quonmediatypes::PixelAspectRatio ratio;
    quonmediatypes::FieldType fieldType;
    quonmediatypes::Point origin;
};

// Of a group in this form. Who asks for another size, or reads the group in another way, must not
// get the frames of this one.
quoncore::utility::Guid MakeSourceIdentifier(const DecodeSource& source,
                                             const OutputPicture& output);
// Of one picture.
quoncore::utility::Guid MakeDecodeIdentifier(int64_t frameNumber,
                                             const quoncore::utility::Guid& sourceIdentifier);

// n / d for a positive d; halves go up.
int64_t RoundRationalToInt64(int64_t numerator, int64_t denominator);

} // namespace Wendrix::GPUDecoder
