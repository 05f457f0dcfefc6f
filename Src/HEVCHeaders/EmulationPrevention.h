// Copies finished units into a stream. A byte 3 goes between two zeros and a byte up to 3, so that
// nothing behind the start code looks like one.
#pragma once

#include "HEVCHeaders/Status.h"

#include <cstdint>

namespace Wendrix::MfxHwH265Encode {

// Answers how many bytes it wrote, or the destination's size when the copy doesn't fit. To tell
// that from a copy that fills it, give one byte more than the stream may have.
uint32_t CopyWithEmulationPrevention(const uint8_t* source, uint32_t size, uint8_t* destination,
                                     uint8_t* destinationEnd, bool insert);

// `destinationSize` has the room before and the number of written bytes afterwards; NotEnoughBuffer
// leaves it as it was. Where bytes are inserted, one byte of room stays free.
Status InsertEmulationPrevention(uint8_t* destination, const uint8_t* source,
                                 uint32_t* destinationSize, uint32_t size);

} // namespace Wendrix::MfxHwH265Encode
