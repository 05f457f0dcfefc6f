// The image renderer's own name for a pixel format, and where the planes of a picture lie.
#pragma once

#include "quoncore/Export.h"
#include "quonmediatypes/PixelFormat.h"

#include <cstddef>
#include <cstdint>

// Results of this library's functions.
inline constexpr int32_t kPlexar_Success = 0;
inline constexpr int32_t kPlexar_Failed = -1;

// Files store this code: the value of a format never changes. Custom and unknown formats are 0.
using Plexar_PixelFormat = uint32_t;

QUON_API Plexar_PixelFormat
Plexar_QUONPixelFormatToPlexarPixelFormat(const quonmediatypes::PixelFormat& format);
QUON_API quonmediatypes::PixelFormat
Plexar_PlexarPixelFormatToQUONPixelFormat(Plexar_PixelFormat format); // 'badf' when unknown

// Whether the bottom row of the picture comes first in memory.
QUON_API bool Plexar_IsOriginBottomLeft(Plexar_PixelFormat format);
QUON_API size_t Plexar_PixelFormatSize(Plexar_PixelFormat format, int32_t width, int32_t height);

// The planes of a picture in one block: Y, U, V (whatever their order in memory) or Y, UV, null. 0,
// or another value for a packed format; then planes are null and row bytes 0. The second function
// is for formats of two planes alone.
QUON_API int32_t Plexar_GetPlanarBuffers(void* pixels, Plexar_PixelFormat format, int32_t width,
                                         int32_t height, uint8_t* planes[3], int32_t rowBytes[3]);
QUON_API int32_t Plexar_GetBiPlanarBuffers(void* pixels, Plexar_PixelFormat format, int32_t width,
                                           int32_t height, uint8_t* planes[2], int32_t rowBytes[2]);
