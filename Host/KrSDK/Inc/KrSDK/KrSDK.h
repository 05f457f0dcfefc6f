// Pixel buffers as codecs and plug-ins see them.
#pragma once

#include "quoncore/Export.h"
#include "quonmediatypes/MediaTypes.h"

#include <cstdint>

// A pixel format's code without its properties.
using KrPixelFormat = uint32_t;

using Rect = quonmediatypes::Rect;

// Colour description of an H.264 or HEVC stream, in code points of ITU-T H.273.
struct krSEIColorCodesRec {
    int32_t primaries = 1;
    int32_t transfer = 1;
    int32_t matrix = 1;
    int32_t bitDepth = 8;
    int32_t fullRange = 0;
    int32_t rgb = 0;
    int32_t reserved = 0;

    friend bool operator==(const krSEIColorCodesRec&, const krSEIColorCodesRec&) = default;
};

// Holds one reference to a video frame.
struct KPix;
using KPixHand = KPix**;

// The first byte in memory, whatever the order of the rows. Null, and row bytes 0, for a null
// handle or a frame without host memory. Planar frames answer the row bytes of their luma plane
// when they have two planes, and 0 when they have three.
QUON_API char* kpixGetPixels(KPixHand pixels);
QUON_API int32_t kpixGetRowbytes(KPixHand pixels);

// Empty for a null handle.
QUON_API void kpixGetBounds(KPixHand pixels, Rect* bounds);

// Copies a part of the picture. Rectangles count from the top left, whatever the order of the rows,
// and are clipped to both frames. Converts between formats, never scales. 0 or more is success; an
// empty part is one. The last argument is 0.
QUON_API int32_t kpixCopy(KPixHand from, KPixHand to, const Rect* fromRect, const Rect* toRect,
                          int32_t flags);

inline constexpr int32_t kKPixAccess_ReadWrite = 2;

// How a codec gets pixel buffers from the host. Whoever creates one disposes of it. 0 or more is
// success; after a failure the handle is null.
struct KrSDKKPixCreatorSuite {
    int32_t (*CreateKPix)(KPixHand* out, int32_t access, KrPixelFormat format, int32_t width,
                          int32_t height, bool interlaced, int32_t fieldType,
                          int32_t pixelAspectNumerator, int32_t pixelAspectDenominator);
};
