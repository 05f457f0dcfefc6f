// Pixel buffers as codecs and plug-ins see them.
#pragma once

#include "quoncore/Export.h"
#include "quonmediatypes/MediaTypes.h"

#include <cstddef>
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

// The display on which an HDR film was graded, and how bright the film gets, as H.264 and HEVC
// streams tell it.
struct krMasteringDisplayRec {
    struct Chromaticity { // steps of 0.00002
        uint32_t x = 0;
        uint32_t y = 0;
    };
    Chromaticity green, blue, red, white;
    uint32_t maxLuminance = 0; // steps of 0.0001 cd/m2
    uint32_t minLuminance = 0;
    uint32_t maxContentLight = 0; // cd/m2; 0: unknown
    uint32_t maxFrameAverageLight = 0;
    uint32_t reserved[2] = {};
};

// Codecs read it by the places of its members.
struct colorimetry_t {
    uint32_t reserved[14] = {}; // the host's own
    krMasteringDisplayRec masteringDisplay;
    bool reserved70 = false;
    bool hasMasteringDisplay = false;
    uint8_t reserved72[6] = {};
};
static_assert(offsetof(colorimetry_t, masteringDisplay) == 0x38);
static_assert(offsetof(colorimetry_t, hasMasteringDisplay) == 0x71);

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

// Copies a part of the picture. The rectangles, never null, count from the top left, whatever the
// order of the rows, and are clipped to both frames. Converts between formats, never scales. 0 or
// more is success; an empty part is one. The last argument is 0.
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
