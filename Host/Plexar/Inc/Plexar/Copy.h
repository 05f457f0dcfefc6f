// Copies, and turning pictures round. 0 is success; null addresses, row bytes of 0 and sizes below
// 1 fail. Row bytes are signed and an address is that of the first row to read or write: a negative
// step from the last row turns a picture round on the way.
#pragma once

#include "Plexar/Format.h"
#include "quoncore/Export.h"

#include <cstddef>
#include <cstdint>

QUON_API int32_t Plexar_CopyMemory(void* to, const void* from, size_t bytes);
QUON_API int32_t Plexar_CopyPlane(const void* from, int32_t fromRowBytes, void* to,
                                  int32_t toRowBytes, int32_t bytesPerRow, int32_t height);

// The first row becomes the last. Packed formats only.
QUON_API int32_t Plexar_FlipInPlace(void* pixels, int32_t rowBytes, int32_t width, int32_t height,
                                    Plexar_PixelFormat format);

// Copies, with the order of the rows reversed when `flip` is set. The only rotation is 0.
QUON_API int32_t Plexar_RotateImageAndFlip(const void* from, int32_t fromRowBytes, void* to,
                                           int32_t toRowBytes, int32_t width, int32_t height,
                                           Plexar_PixelFormat format, int32_t rotation, bool flip);
