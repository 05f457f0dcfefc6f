/*
 * Picks how a decoded frame reaches the host's pixel format and holds the conversions for what the
 * decoder library doesn't write itself. FindOutputRoad looks the format up in kRoads, then swaps
 * the road if the frame's chroma sampling is not the one that the entry expects. The road names
 * the coding and depth to decode with, the buffer between and the conversion to run afterwards.
 * The conversions share one signature, so that a road can hold a plain pointer to one, and they
 * answer false on failure.
 */
#include "ProRes/ProResOutput.h"

#include <Plexar/Convert.h>

#include <algorithm>
#include <cstring>
#include <iterator>
#include <vector>

namespace Wendrix::ProRes {

using namespace quonmediatypes;
using Framework::PixelRows;
using enum ProResDecoderInterface::ColorCoding;

namespace {

// The decoded rows are ignored because they already lie in the host's buffer: source and target
// are the same, and each four-byte pixel is turned round where it stands.
bool ReverseSamples(const DecodedRows&, const PixelRows& to, const PixelFormat&, int width,
                    int rows) {
    return ReverseSamplesIn4444Pixel8u(to.top, int32_t(to.step), to.top, int32_t(to.step), width,
                                       rows) == kPlexar_Success;
}

// Also works in place. The first of the four words in a pixel is alpha in A Y U V order, so the
// picture becomes opaque whatever the frame held there.
bool FillFirstSample(const DecodedRows&, const PixelRows& to, const PixelFormat&, int width,
                     int rows) {
    constexpr uint16_t kWhite = 0xFFFF;
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < width; ++x)
            std::memcpy(to.Row(y) + size_t(x) * 8, &kWhite, sizeof(kWhite));
    return true;
}

bool ToV210(const DecodedRows& from, const PixelRows& to, const PixelFormat&, int width, int rows) {
    return Plexar_ConvertUYVY_422_10uToV210_422_10u(from.top, from.step, to.top, int32_t(to.step),
                                                    width, rows) == kPlexar_Success;
}

bool PairsToFloat(const DecodedRows& from, const PixelRows& to, const PixelFormat&, int width,
                  int rows) {
    return Plexar_Convert_UYVY_422_16u_To_UYVY_422_32f(
               from.top, from.step, to.top, int32_t(to.step), width, rows) == kPlexar_Success;
}

// The host's format decides whether alpha is carried over, so one road serves formats with alpha
// and without.
bool PixelsToFloat(const DecodedRows& from, const PixelRows& to, const PixelFormat& format,
                   int width, int rows) {
    return Plexar_Convert_AYUV_4444_16u_To_VUYA_4444_32f(from.top, from.step, to.top,
                                                         int32_t(to.step), width, rows,
                                                         format.HasAlpha()) == kPlexar_Success;
}

bool Convert(const DecodedRows& from, const PixelFormat& fromFormat, const PixelRows& to,
             const PixelFormat& format, int width, int rows) {
    constexpr int32_t kQuality = 4;
    return Plexar_Convert(from.top, from.step,
                          Plexar_QUONPixelFormatToPlexarPixelFormat(fromFormat), to.top,
                          int32_t(to.step), Plexar_QUONPixelFormatToPlexarPixelFormat(format),
                          width, rows, kQuality) == kPlexar_Success;
}

// 4:4:4 frames in 4:2:2 formats. Names with the same matrix leave the colours alone.
bool PixelsToPairs(const DecodedRows& from, const PixelRows& to, const PixelFormat& format,
                   int width, int rows) {
    const bool isBT601 = format.Matrix() == YCbCrMatrix::BT601;
    return Convert(from, isBT601 ? kPixelFormat_y416 : kPixelFormat_y417, to, format, width, rows);
}

// 4:2:2 frames in 4:4:4 formats. The host has no name for words in pairs, but one for floats.
bool PairsToPixels(const DecodedRows& from, const PixelRows& to, const PixelFormat& format,
                   int width, int rows) {
    const bool isBT601 = format.Matrix() == YCbCrMatrix::BT601;
    // The words become floats in pairs first, because that layout has a name that the general
    // conversion below can take as its source.
    const PixelFormat between = isBT601 ? kPixelFormat_UYvy : kPixelFormat_UYv7;
    const int32_t step = UncompressedPixelFormatRowBytes(between, width);
    std::vector<uint8_t> floats; // a single row stays in the nearest cache
    floats.resize(size_t(step));
    // The buffer holds one row, so both steps run with a height of 1 before the next row
    // overwrites it. A failure stops at once and leaves the rows above it already written.
    for (int y = 0; y < rows; ++y)
        if (!PairsToFloat({from.top + ptrdiff_t(y) * from.step, from.step}, {floats.data(), step},
                          between, width, 1) ||
            !Convert({floats.data(), step}, between, {to.Row(y), to.step}, format, width, 1))
            return false;
    return true;
}

bool BytePairsToPixels(const DecodedRows& from, const PixelRows& to, const PixelFormat&, int width,
                       int rows) {
    return Plexar_Convert_UYVY_422_8u_To_VUYA_4444_8u(from.top, from.step, to.top, int32_t(to.step),
                                                      width, rows) == kPlexar_Success;
}

// The frame sampling for which an entry's road holds. Any marks roads that serve both kinds of
// frame.
enum class Sampling : uint8_t { Any, Half422, Full444 };

struct FormatRoad {
    PixelFormat format;
    Sampling frame;
    OutputRoad road;
};

constexpr OutputRoad kBytesInPlace{YCbCr, 8};
constexpr OutputRoad kReversedBytes{YCbCr, 8, 0, ReverseSamples, "Reverse AYUV_4444_8u"};
// Four bytes per pixel between: samples in pairs come to two for each pixel, and ten bits take a
// whole word. The 4:4:4 roads with words need 8, for four samples.
constexpr OutputRoad kTenBits{YCbCr, 10, 4, ToV210, "Convert UYVY_422_10u to V210"};
constexpr OutputRoad kWordsInPlace{YCbCr, 16};
constexpr OutputRoad kOpaqueWords{YCbCr, 16, 0, FillFirstSample,
                                  "Convert AYUV_4444_16u to AYUV/XYUV_4444_16u"};
constexpr OutputRoad kPairsToFloat{YCbCr, 16, 4, PairsToFloat, "Convert UYVY_422_16u to 32f"};
constexpr OutputRoad kPixelsToFloat{YCbCr, 16, 8, PixelsToFloat,
                                    "Convert AYUV_4444_16u to VUYA_4444_32f"};
constexpr OutputRoad kPixelsToPairs{YCbCr, 16, 8, PixelsToPairs, "Convert AYUV_4444_16u to 4:2:2"};
constexpr OutputRoad kBytePairsToPixels{YCbCr, 8, 2, BytePairsToPixels,
                                        "Convert UYVY_422_8u to 4:4:4"};
constexpr OutputRoad kPairsToPixels{YCbCr, 16, 4, PairsToPixels, "Convert UYVY_422_16u to 4:4:4"};

// A format that is not listed has no output. The search takes the first match, so a second entry
// for the same format would never be reached.
constexpr FormatRoad kRoads[] = {
    {kPixelFormat_argb, Sampling::Any, {RGB, 8}},
    {kPixelFormat_xrgb, Sampling::Any, {RGB, 8}},
    {kPixelFormat_Argb, Sampling::Any, {RGB, 15}},
    {kPixelFormat_Xrgb, Sampling::Any, {RGB, 15}},
    {kPixelFormat_v210, Sampling::Any, kTenBits},
    {kPixelFormat_v211, Sampling::Any, kTenBits},
    {kPixelFormat_uyvy, Sampling::Half422, kBytesInPlace},
    {kPixelFormat_uyv7, Sampling::Half422, kBytesInPlace},
    {kPixelFormat_UYvy, Sampling::Half422, kPairsToFloat},
    {kPixelFormat_UYv7, Sampling::Half422, kPairsToFloat},
    {kPixelFormat_vuya, Sampling::Full444, kReversedBytes},
    {kPixelFormat_VUYA, Sampling::Full444, kReversedBytes},
    {kPixelFormat_vuyx, Sampling::Full444, kReversedBytes},
    {kPixelFormat_vux7, Sampling::Full444, kReversedBytes},
    {kPixelFormat_VUya, Sampling::Full444, kPixelsToFloat},
    {kPixelFormat_vUYa, Sampling::Full444, kPixelsToFloat},
    {kPixelFormat_VUyx, Sampling::Full444, kPixelsToFloat},
    {kPixelFormat_VUx7, Sampling::Full444, kPixelsToFloat},
    {kPixelFormat_y416, Sampling::Full444, kWordsInPlace},
    {kPixelFormat_y417, Sampling::Full444, kWordsInPlace},
    {kPixelFormat_x416, Sampling::Full444, kOpaqueWords},
    {kPixelFormat_x417, Sampling::Full444, kOpaqueWords},
};

} // namespace

// An unknown format gives an empty road, whose bitDepth of 0 the caller has to check. For example,
// y416 with a 4:4:4 frame decodes in place, but with a 4:2:2 frame it takes kPairsToPixels.
OutputRoad FindOutputRoad(const PixelFormat& format, bool isFrame422) {
    const auto* const found = std::ranges::find(kRoads, format, &FormatRoad::format);
    if (found == std::end(kRoads))
        return {};
    // Formats of 8 bits take this road too: uyvy from a 4:4:4 frame is decoded to 16-bit words and
    // reduced by the conversion.
    if (found->frame == Sampling::Half422 && !isFrame422)
        return kPixelsToPairs;
    // The entry's own depth picks the substitute: vuya has 8 and stays in bytes, while VUya has 16
    // and goes through words and floats.
    if (found->frame == Sampling::Full444 && isFrame422)
        return found->road.bitDepth == 8 ? kBytePairsToPixels : kPairsToPixels;
    return found->road;
}

} // namespace Wendrix::ProRes
