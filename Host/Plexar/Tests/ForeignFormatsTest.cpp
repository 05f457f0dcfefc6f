// The host's formats beside FFmpeg's of the same memory layout: a foreign eye on the order of
// samples, on matrices and on ranges.
#include "Plexar/Convert.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <vector>

extern "C" {
#include <libswscale/swscale.h>
}

using namespace quonmediatypes;

namespace {

// Flat fields, so that no filter matters.
constexpr int kField = 32;
constexpr std::array<std::array<uint8_t, 4>, 6> kColors{{{0, 0, 255, 255},
                                                         {0, 200, 0, 255},
                                                         {220, 30, 10, 255},
                                                         {128, 128, 128, 255},
                                                         {250, 240, 20, 255},
                                                         {30, 90, 160, 255}}}; // B G R A
// Six fields of 32 pixels stand side by side, 192 pixels in all.
constexpr int kWidth = kField * int(kColors.size());
constexpr int kHeight = kField;

// Each row repeats the same fields: the remainder by the width gives the column, and dividing it
// by 32 gives the color. Pixel 40 has the second one.
std::vector<uint8_t> MakeBGRA() {
    std::vector<uint8_t> pixels;
    for (int i = 0; i < kWidth * kHeight; ++i)
        for (const uint8_t sample : kColors[size_t(i % kWidth / kField)])
            pixels.push_back(sample);
    return pixels;
}

// AVPixelFormat names only a layout here, so formats that differ in matrix may share one, as uyvy
// and uyv7 do. The matrix and range are taken from the format itself.
struct Case {
    PixelFormat format;
    AVPixelFormat foreign;
};

TEST(ForeignFormats, HaveTheSamePixels) {
    constexpr Case kCases[] = {
        {kPixelFormat_argb, AV_PIX_FMT_ARGB},    {kPixelFormat_BgrA, AV_PIX_FMT_BGRA64LE},
        {kPixelFormat_uyvy, AV_PIX_FMT_UYVY422}, {kPixelFormat_uyv7, AV_PIX_FMT_UYVY422},
        {kPixelFormat_yuy3, AV_PIX_FMT_YUYV422}, {kPixelFormat_nv12, AV_PIX_FMT_NV12},
        {kPixelFormat_nv11, AV_PIX_FMT_NV12},    {kPixelFormat_p010, AV_PIX_FMT_P010LE},
        {kPixelFormat_sv22, AV_PIX_FMT_P216LE},  {kPixelFormat_y417, AV_PIX_FMT_AYUV64LE},
    };
    std::vector<uint8_t> source = MakeBGRA();
    for (const auto& [format, foreign] : kCases) {
        std::vector<uint8_t> picture(PixelFormatSize(format, kWidth, kHeight));
        const int rowBytes = UncompressedPixelFormatRowBytes(format, kWidth);
        // Only the way from BGRA is Plexar's; FFmpeg does the way back. A mistake that Plexar made
        // in both directions alike therefore can't cancel itself out.
        ASSERT_EQ(Plexar_Convert(source.data(), kWidth * 4,
                                 Plexar_QUONPixelFormatToPlexarPixelFormat(kPixelFormat_bgra),
                                 picture.data(), rowBytes,
                                 Plexar_QUONPixelFormatToPlexarPixelFormat(format), kWidth, kHeight,
                                 4),
                  0);

        SwsContext* context =
            sws_getContext(kWidth, kHeight, foreign, kWidth, kHeight, AV_PIX_FMT_BGRA,
                           SWS_BILINEAR | SWS_ACCURATE_RND, nullptr, nullptr, nullptr);
        ASSERT_TRUE(context) << format;
        // The index is the number of the format's matrix, so the order here must follow that
        // enumeration. Its values 2 and 3 both use the BT.2020 coefficients.
        constexpr int kMatrices[] = {SWS_CS_ITU601, SWS_CS_ITU709, SWS_CS_BT2020, SWS_CS_BT2020};
        const int* matrix = sws_getCoefficients(kMatrices[int(format.Matrix())]);
        // The source counts as full range if it is RGB or YCbCr outside video range, and the BGRA
        // target always does. Brightness 0 with contrast and saturation of 1 << 16, which is 1.0,
        // changes nothing.
        sws_setColorspaceDetails(context, matrix, !format.IsYCbCr() || !format.IsVideoRange(),
                                 matrix, 1, 0, 1 << 16, 1 << 16);
        // The second plane follows the first without a gap and has the same row size. It matters
        // only to the formats with two planes.
        const uint8_t* planes[4] = {picture.data(), picture.data() + rowBytes * kHeight};
        const int steps[4] = {rowBytes, rowBytes};
        std::vector<uint8_t> seen(source.size());
        uint8_t* const to[4] = {seen.data()};
        const int toSteps[4] = {kWidth * 4};
        sws_scale(context, planes, steps, 0, kHeight, to, toSteps);
        sws_freeContext(context);

        for (size_t field = 0; field < kColors.size(); ++field)
            for (size_t i = 0; i < 4; ++i) {
                // This is the centre of the field in row 16, far from the edges where chroma
                // blends with the neighbour. Field 1 gives 3072 + 32 + 16 = 3120. The tolerance of
                // 3 leaves room for rounding in both conversions.
                const size_t middle = kWidth * kHeight / 2 + field * kField + kField / 2;
                EXPECT_NEAR(seen[middle * 4 + i], kColors[field][i], 3)
                    << format << " field " << field << " sample " << i;
            }
    }
}

} // namespace
