/*
 * Matches the host's pixel formats with the sample layouts of the DNx SDK and holds the
 * conversions for those that differ. One table serves both directions: FindHostFormat wants an
 * exact entry, while FindDeliveredFormat takes the nearest one that the frame and the size allow.
 * The table's order decides between equals, so moving an entry can change what is delivered.
 * CodedWidth and CountColumns round widths for the SDK, and GetDNxUncompressedRowBytes turns a
 * layout into the length of a row.
 */
#include "DNxHD/PixelLayouts.h"

#include "Wendrix/DNxHD.h"

#include <Plexar/Convert.h>
#include <Plexar/Copy.h>

#include <algorithm>
#include <iterator>

namespace Wendrix {

using namespace quonmediatypes;

namespace DNxHD {

namespace {

constexpr PixelLayout kUYVY{DNX_8_BITS, DNX_YUV};
constexpr PixelLayout kV210{DNX_10_BITS_PACKED, DNX_YUV};
constexpr PixelLayout kBGRA{DNX_8_BITS, DNX_BGRA};
constexpr PixelLayout kARGB{DNX_8_BITS, DNX_ARGB};
constexpr PixelLayout kBGRA16{DNX_16_BITS, DNX_BGRA};
constexpr PixelLayout kPairs{DNX_8_BITS, DNX_YUVA_4224_INTERLEAVED};
constexpr PixelLayout kPairs16{DNX_16_BITS, DNX_YUVA_4224_INTERLEAVED};

// The SDK's RGB of 16 bits has no padding between its rows.
int32_t RGB10ToSDK(const void* from, int32_t fromRowBytes, void* to, int32_t, int32_t width,
                   int32_t height) {
    return Plexar_Convert_RGB_444_10u_To_DNxHD16u(from, fromRowBytes, to, width, height);
}

// The source's row bytes go unnamed as the SDK's rows follow each other directly; the parameter
// stays so that the function fits RowConversion.
int32_t RGB10FromSDK(const void* from, int32_t, void* to, int32_t toRowBytes, int32_t width,
                     int32_t height) {
    return Plexar_Convert_DNxHD16u_To_RGB_444_10u(from, to, toRowBytes, width, height);
}

// The host's white of 16-bit RGB is 32768.
int32_t BGRA15ToSDK(const void* from, int32_t fromRowBytes, void* to, int32_t toRowBytes,
                    int32_t width, int32_t height) {
    // The scaling works in place and the host's pixels are const, so they are copied first. A
    // pixel is four samples of 16 bits, hence 8 bytes.
    const int32_t result =
        Plexar_CopyPlane(from, fromRowBytes, to, toRowBytes, int32_t(8 * width), height);
    // After a failed copy the target holds nothing worth scaling, and the caller gets the copy's
    // own error.
    return result != kPlexar_Success
               ? result
               : Plexar_Convert_15u_To_16u_InPlace(to, toRowBytes, width, height);
}

int32_t BGRA15FromSDK(const void* from, int32_t fromRowBytes, void* to, int32_t toRowBytes,
                      int32_t width, int32_t height) {
    return Plexar_Scale16uBufferTo15uSIMD(from, fromRowBytes, to, toRowBytes, width, height, false);
}

// The sample size is a template argument because RowConversion has no parameter for it. It has to
// agree with the layout beside it in the table: 1 with kPairs, 2 with kPairs16.
template<int kBytesPerSample>
int32_t PairsFromSDK(const void* from, int32_t fromRowBytes, void* to, int32_t toRowBytes,
                     int32_t width, int32_t height) {
    return Plexar_DNX_Convert_DNxHR_To_VUYA_4444(from, fromRowBytes, to, toRowBytes, width, height,
                                                 kBytesPerSample);
}

// Where several are equally near to a format, the first one is taken.
constexpr HostFormat kHostFormats[] = {
    {kPixelFormat_uyv7, kUYVY},
    {kPixelFormat_v211, kV210},
    {kPixelFormat_VUYA, kPairs, Plexar_Convert_YUVA_4444_8u_To_DNx8u, PairsFromSDK<1>},
    {kPixelFormat_vup7, kPairs, Plexar_Convert_YUVA_4444_8u_To_DNx8u, PairsFromSDK<1>},
    {kPixelFormat_vUYa, kPairs16, Plexar_Convert_YUVA_4444_32f_To_DNx16u, PairsFromSDK<2>},
    {kPixelFormat_VUp7, kPairs16, Plexar_Convert_YUVA_4444_32f_To_DNx16u, PairsFromSDK<2>},
    {kPixelFormat_bgra, kBGRA},
    {kPixelFormat_bgrp, kBGRA},
    {kPixelFormat_bgrx, kBGRA},
    {kPixelFormat_argb, kARGB},
    {kPixelFormat_xrgb, kARGB},
    {kPixelFormat_Bgra, kBGRA16, BGRA15ToSDK, BGRA15FromSDK},
    {kPixelFormat_Bgrp, kBGRA16, BGRA15ToSDK, BGRA15FromSDK},
    {kPixelFormat_Bgrx, kBGRA16, BGRA15ToSDK, BGRA15FromSDK},
    {kPixelFormat_RGB1, kBGRA16, RGB10ToSDK, RGB10FromSDK},
};

AlphaType AlphaOf(const PixelFormat& format) {
    return format.HasAlpha() ? format.Alpha() : AlphaType::None;
}

} // namespace

const HostFormat* FindHostFormat(const PixelFormat& format) {
    const auto found = std::ranges::find(kHostFormats, format, &HostFormat::format);
    return found == std::end(kHostFormats) ? nullptr : found;
}

const HostFormat* FindDeliveredFormat(const PixelFormat& format, const Delivery& delivery) {
    if (GetSampleLayout(format) == SampleLayout::Unknown || format.IsPlanar())
        return nullptr;
    // Deep Y'CbCr stays deep at any size, while deep RGB falls back to 8 bits when the picture is
    // reduced.
    const bool isDeep =
        format.Depth() != SampleDepth::Bits8 && (format.IsYCbCr() || !delivery.isReduced);
    // Only Y'CbCr gives up its alpha here. 'vUYa' from a frame without alpha thus looks for a deep
    // Y'CbCr entry that has none; RGB keeps its kind of alpha in either case.
    const bool dropsAlpha = format.IsYCbCr() && (delivery.isReduced || !delivery.hasAlpha);
    const AlphaType alpha = dropsAlpha ? AlphaType::None : AlphaOf(format);
    const auto isNear = [&](const HostFormat& host) {
        return host.format.IsYCbCr() == format.IsYCbCr() && AlphaOf(host.format) == alpha &&
               (host.format.Depth() != SampleDepth::Bits8) == isDeep;
    };
    // The format's own entry goes before an earlier one that is equally near, which would cost a
    // conversion nobody needs.
    const HostFormat* const own = FindHostFormat(format);
    if (own && isNear(*own))
        return own;
    return std::ranges::find_if(kHostFormats, isNear);
}

int CodedWidth(DNX_CompressionID_t id, int width) {
    // For RGB ids 1919 becomes 1920; the others keep an odd width.
    return IsRGBFlavor(id) ? width + width % 2 : width;
}

int CountColumns(const PixelLayout& layout, int codedWidth) {
    const bool hasPairs = layout.compOrder == DNX_YUVA_4224_INTERLEAVED;
    return hasPairs ? codedWidth + codedWidth % 2 : codedWidth;
}

} // namespace DNxHD

DNxHD::PixelLayout GetDNxPixelLayout(const PixelFormat& format) {
    // Deep Y'CbCr words have a layout, but no conversion leads there.
    if (format == kPixelFormat_Vuya || format == kPixelFormat_Vuyp)
        return DNxHD::kPairs16;
    // Formats outside the table end up with the zeros of an empty layout.
    const DNxHD::HostFormat* const host = DNxHD::FindHostFormat(format);
    return host ? host->layout : DNxHD::PixelLayout();
}

int32_t GetDNxUncompressedRowBytes(int width, int, int32_t compType, int32_t compOrder) {
    struct Row {
        DNxHD::PixelLayout layout;
        PixelFormat format;
    };
    // Each layout is paired with a host format whose rows are equally long. Only the length is
    // taken from it.
    constexpr Row kRows[] = {
        {DNxHD::kUYVY, kPixelFormat_uyvy},
        {DNxHD::kV210, kPixelFormat_v210},
        {DNxHD::kBGRA, kPixelFormat_bgra},
        {DNxHD::kBGRA16, kPixelFormat_Bgra},
        {{DNX_8_BITS, DNX_YUVA_4444_INTERLEAVED}, kPixelFormat_VUYA},
        {{DNX_16_BITS, DNX_YUVA_4444_INTERLEAVED}, kPixelFormat_Vuya},
    };
    // The order of the four samples doesn't change their size, so both share one row of the table.
    if (compOrder == DNX_ARGB)
        compOrder = DNX_BGRA;
    if (compOrder == 1) // another order of 4:2:2
        compOrder = DNX_YUV;
    const DNxHD::PixelLayout layout{compType, compOrder};
    // Two pixels share one pair of chroma samples and have two Y' and two alphas, six samples in
    // all. That makes 3 bytes per pixel, or 6 at 16 bits: 5760 and 11520 for a width of 1920.
    if (layout == DNxHD::kPairs)
        return width * 3;
    if (layout == DNxHD::kPairs16)
        return width * 6;
    const auto found = std::ranges::find(kRows, layout, &Row::layout);
    return found == std::end(kRows) ? 0 : UncompressedPixelFormatRowBytes(found->format, width);
}

} // namespace Wendrix
