// How the host's pixels reach the DNx SDK and come back.
#pragma once

#include <DNxSDK/DNxSDK.h>
#include <quonmediatypes/PixelFormat.h>

#include <cstdint>

namespace Wendrix {

namespace DNxHD {

// The SDK's name for the order of samples in memory; 0 and 0 where it has none.
struct PixelLayout {
    int32_t compType = 0;  // DNX_ComponentType
    int32_t compOrder = 0; // DNX_ComponentOrder

    friend bool operator==(const PixelLayout&, const PixelLayout&) = default;
};

// Same arguments and answers as Plexar's conversions.
using RowConversion = int32_t(const void* from, int32_t fromRowBytes, void* to, int32_t toRowBytes,
                              int32_t width, int32_t height);

// Conversions are null where the SDK has the host's own samples.
struct HostFormat {
    quonmediatypes::PixelFormat format;
    PixelLayout layout;
    RowConversion* toSDK = nullptr;
    RowConversion* fromSDK = nullptr;
};

// Null for formats without a way to the SDK or back.
const HostFormat* FindHostFormat(const quonmediatypes::PixelFormat& format);

// Of a picture that the SDK delivers on the way to a format. At a reduced size it knows neither
// alpha nor deep RGB.
struct Delivery {
    bool isReduced = false;
    bool hasAlpha = true; // the frame may carry some
};
// The nearest one; null when nothing leads to the format.
const HostFormat* FindDeliveredFormat(const quonmediatypes::PixelFormat& format,
                                      const Delivery& delivery);

// Pictures of full chroma are coded with an even width. The last column stands there twice.
int CodedWidth(DNX_CompressionID_t id, int width);
// Columns in the SDK's rows: those with alpha hold whole pairs of pixels.
int CountColumns(const PixelLayout& layout, int codedWidth);

} // namespace DNxHD

DNxHD::PixelLayout GetDNxPixelLayout(const quonmediatypes::PixelFormat& format);

// 0 for combinations that don't exist.
int32_t GetDNxUncompressedRowBytes(int width, int height, int32_t compType, int32_t compOrder);

} // namespace Wendrix
