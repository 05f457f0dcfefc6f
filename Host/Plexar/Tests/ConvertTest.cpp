/*
 * Checks conversions between the pixel formats, of whole pictures and of parts, against slow and
 * plain arithmetic. MakePicture stores the formula of MakePixel in a source, Convert calls the
 * library, and ExpectPixels evaluates the formula again and compares within a tolerance that
 * follows from the steps of both formats. HaveOneSpace leaves out pairs that this arithmetic can't
 * predict. Other tests compare samples after a way there and back, or raw codes with known
 * numbers. The rest covers limits, refused arguments, copied groups and turned pictures.
 */
#include "Plexar/Convert.h"
#include "Plexar/Copy.h"

#include <quonmediatypes/ChromaRows.h>
#include <TestSupport/ReferencePicture.h>

#include <gtest/gtest.h>

#include <random>

using namespace quonmediatypes;

namespace {

constexpr auto GetCode = Plexar_QUONPixelFormatToPlexarPixelFormat;

// Formats without a known layout are left out. The tests loop over this list, so a format that
// gets a layout is tested without further changes.
std::vector<PixelFormat> ListConvertible() {
    std::vector<PixelFormat> formats;
    for (const PixelFormatEntry& entry : ListPixelFormats())
        if (entry.layout != SampleLayout::Unknown)
            formats.push_back(entry.format);
    return formats;
}

// The plain pictures know matrices, but neither primaries nor PQ's curve.
bool IsRec2020(const PixelFormat& format) {
    // Relies on the order of the enumeration: the matrix Rec2020 and those listed after it count,
    // those before it don't.
    return format.IsYCbCr() && format.Matrix() >= YCbCrMatrix::Rec2020;
}

// Two formats of the Rec. 2020 kind must also share the matrix. For the others different matrices
// are fine, since the reference pictures handle those.
bool HaveOneSpace(const PixelFormat& a, const PixelFormat& b) {
    return IsRec2020(a) == IsRec2020(b) && (!IsRec2020(a) || a.Matrix() == b.Matrix());
}

// No symmetry, and chroma that is the same within two columns and four rows, as all kinds of
// subsampling keep it: there only the brightness differs from pixel to pixel.
Pixel MakePixel(int x, int y) {
    // The divisions are of integers, so x = 2 and 3 share a column and y = 4 to 7 a row. At (3, 5)
    // both are 1, and light is 0.06 + 0.03 = 0.09.
    const double column = x / 2, row = y / 4;
    const double light = 0.06 * (x % 2) + 0.03 * (y % 4);
    const auto wave = [&](double a, double b) {
        // The same light is added to R, G and B, which moves luma and leaves the colour
        // differences alone. Values stay between 0.2 and 0.85, so nothing is clipped; alpha stays
        // between 0.4 and 0.9.
        return 0.45 + 0.25 * std::sin(a * column + b * row + a) + light;
    };
    return {wave(0.7, 0.2), wave(0.3, 1.1), wave(1.3, 0.5),
            0.4 + 0.5 * std::abs(std::sin(x + 2 * y))};
}

ReferencePicture MakePicture(const PixelFormat& format, int width, int height) {
    ReferencePicture picture(format, width, height);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            picture.Set(x, y, MakePixel(x, y));
    return picture;
}

// Pictures of either row order, turned round by a negative step where the orders differ.
int32_t Convert(ReferencePicture& from, const PixelFormat& fromFormat, ReferencePicture& to,
                const PixelFormat& toFormat, int width, int height) {
    // Turning is needed when just one of the formats starts with the bottom row. At most one side
    // is turned, as turning both would cancel out.
    const bool turn = fromFormat.IsBottomRowFirst() != toFormat.IsBottomRowFirst();
    // Planes can't be turned round: the packed side is.
    const bool turnTarget = turn && !toFormat.IsPlanar();
    const bool turnSource = turn && !turnTarget;
    // With a negative step the picture begins at its last row in memory, (height - 1) rows after
    // the data.
    const auto last = [&](ReferencePicture& picture, bool turned) {
        return picture.Data() + (turned ? (height - 1) * picture.RowBytes() : 0);
    };
    return Plexar_Convert(last(from, turnSource), turnSource ? -from.RowBytes() : from.RowBytes(),
                          GetCode(fromFormat), last(to, turnTarget),
                          turnTarget ? -to.RowBytes() : to.RowBytes(), GetCode(toFormat), width,
                          height, 4);
}

// The expected pixels come from MakePixel, so the picture must have been converted from one that
// MakePicture filled. The assertions leave this function alone on failure; callers that loop have
// to ask HasFatalFailure.
void ExpectPixels(const ReferencePicture& picture, const PixelFormat& from, const PixelFormat& to,
                  int width, int height) {
    // A rounding in Y'CbCr costs up to twice as much in RGB; premultiplied values lose by alpha.
    const bool premultiplied = (from.HasAlpha() && from.Alpha() == AlphaType::Premultiplied) ||
                               (to.HasAlpha() && to.Alpha() == AlphaType::Premultiplied);
    // Both the source and the target have rounded once, so their steps add up.
    const double tolerance = (GetStep(from) + GetStep(to)) * (premultiplied ? 6 : 2.2);
    const bool composited =
        from.HasAlpha() && from.Alpha() == AlphaType::Premultiplied && !to.HasAlpha(); // over black
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            Pixel expected = MakePixel(x, y);
            // Without alpha in the target, a premultiplied colour stays multiplied: 0.6 with alpha
            // 0.5 is expected as 0.3.
            if (composited)
                for (int i = 0; i < 3; ++i)
                    expected[i] *= expected[3];
            // Alpha that either side can't hold reads as opaque.
            if (!from.HasAlpha() || !to.HasAlpha())
                expected[3] = 1;
            const Pixel pixel = picture.Get(x, y);
            const int channels = from == to && !to.HasAlpha() ? 3 : 4; // copies keep the filler
            for (int i = 0; i < channels; ++i)
                ASSERT_NEAR(pixel[i], expected[i], tolerance)
                    << from << " to " << to << ", channel " << i << " at " << x << ", " << y
                    << " of " << width << " x " << height;
        }
}

TEST(Convert, AgreesWithPlainArithmeticForEveryPair) {
    constexpr int kWidth = 45, kHeight = 7; // part of a block, a pair and a group of four rows
    const std::vector<PixelFormat> formats = ListConvertible();
    for (const PixelFormat& from : formats) {
        ReferencePicture source = MakePicture(from, kWidth, kHeight);
        for (const PixelFormat& to : formats) {
            // Leaves out pairs that are both linear light and those whose primaries or curves
            // differ.
            if ((from.IsLinearLight() && to.IsLinearLight()) || !HaveOneSpace(from, to))
                continue;
            const bool composited =
                from.HasAlpha() && !to.HasAlpha() && from.Alpha() == AlphaType::Premultiplied;
            if (composited && (to.IsLinearLight() || to.Chroma() != ChromaSampling::Full))
                continue; // alpha differs from pixel to pixel, so chroma does
            ReferencePicture target(to, kWidth, kHeight);
            ASSERT_EQ(Convert(source, from, target, to, kWidth, kHeight), 0) << from << to;
            ExpectPixels(target, from, to, kWidth, kHeight);
            // A failure inside ExpectPixels doesn't end this test by itself; without this the
            // loops would go on and report each further pair.
            if (HasFatalFailure())
                return;
        }
    }
}

// Each with a colour of its own, from every format that has a chroma row for each row or field.
TEST(Convert, KeepsFieldsApart) {
    constexpr int kWidth = 18, kHeight = 8;
    // Even rows get the first colour, odd rows the second. If chroma were averaged across fields,
    // red would come out near 0.5 instead of 0.7 and 0.3.
    constexpr Pixel kFields[] = {{0.7, 0.5, 0.2, 1}, {0.3, 0.4, 0.8, 1}};
    for (const PixelFormat& from : ListConvertible()) {
        // In such a source one chroma row serves rows of both fields, so the colours are already
        // mixed before the conversion.
        if (from.Chroma() == ChromaSampling::Quarter420 && !HasInterlacedChroma(from))
            continue;
        ReferencePicture source(from, kWidth, kHeight);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x)
                source.Set(x, y, kFields[y % 2]);
        for (const PixelFormat& to : ListConvertible()) {
            // Targets need chroma rows of their own for each field, or they couldn't keep the
            // colours apart.
            if (!HasInterlacedChroma(to) || !HaveOneSpace(from, to))
                continue;
            ReferencePicture target(to, kWidth, kHeight);
            ASSERT_EQ(Convert(source, from, target, to, kWidth, kHeight), 0) << from << to;
            for (int y = 0; y < kHeight; ++y)
                for (size_t channel = 0; channel < 3; ++channel)
                    ASSERT_NEAR(target.Get(5, y)[channel], kFields[y % 2][channel],
                                2.2 * (GetStep(from) + GetStep(to)))
                        << from << " to " << to << ", row " << y;
        }
    }
}

TEST(Convert, TouchesOnlyThePictureWhateverItsSize) {
    for (const PixelFormat& format : ListConvertible())
        for (const int width : {1, 2, 3, 5, 6, 7, 16, 17, 769, 1537})
            for (const int height : {1, 2, 6}) {
                ReferencePicture source = MakePicture(kPixelFormat_bgra, width, height);
                ReferencePicture target(format, width, height);
                ReferencePicture back(kPixelFormat_bgra, width, height);
                // Goes to the format and back, so that each size is both written and read in it.
                ASSERT_EQ(Convert(source, kPixelFormat_bgra, target, format, width, height), 0);
                ASSERT_EQ(Convert(target, format, back, kPixelFormat_bgra, width, height), 0);
                // A failed comparison ends the test below, before the next size.
                if (format.HasAlpha())
                    ExpectPixels(target, kPixelFormat_bgra, format, width, height);
                if (HasFatalFailure())
                    return;
            }
}

// The deeper format has to hold each sample closely enough that rounding back finds the same one.
// The comparison is therefore exact, with no tolerance.
TEST(Convert, KeepsEverySampleOnTheWayThroughADeeperFormat) {
    struct Way {
        PixelFormat format, deeper;
    };
    constexpr Way kWays[] = {
        {kPixelFormat_bgra, kPixelFormat_BGra}, {kPixelFormat_Argb, kPixelFormat_BGra},
        {kPixelFormat_BgrA, kPixelFormat_BGra}, {kPixelFormat_RGB1, kPixelFormat_BGrx},
        {kPixelFormat_bgra, kPixelFormat_Bgra}, {kPixelFormat_VUYA, kPixelFormat_y417},
        {kPixelFormat_y417, kPixelFormat_vUYa}, {kPixelFormat_uyv7, kPixelFormat_VUYA},
        {kPixelFormat_uyv7, kPixelFormat_v211}, {kPixelFormat_yuy2, kPixelFormat_UYvy},
        {kPixelFormat_Y210, kPixelFormat_UYv7}, {kPixelFormat_nv12, kPixelFormat_p010},
        {kPixelFormat_sv22, kPixelFormat_UYv7}, {kPixelFormat_Yvi7, kPixelFormat_VUYA},
        {kPixelFormat_Yvi7, kPixelFormat_nv12},
    };
    // The fixed seed gives the same samples in each run of the same build.
    std::mt19937 random(1);
    for (const auto& [format, deeper] : kWays) {
        constexpr int kWidth = 50, kHeight = 6;
        ReferencePicture source(format, kWidth, kHeight);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                // Stays away from 0 and 1, so that no sample is clipped on the way.
                std::uniform_real_distribution<double> value(0.2, 0.8);
                // Within braces the four calls run from left to right, so the order of the random
                // numbers is fixed.
                source.Set(x, y, {value(random), value(random), value(random), value(random)});
            }
        ReferencePicture middle(deeper, kWidth, kHeight);
        ReferencePicture back(format, kWidth, kHeight);
        ASSERT_EQ(Convert(source, format, middle, deeper, kWidth, kHeight), 0);
        ASSERT_EQ(Convert(middle, deeper, back, format, kWidth, kHeight), 0);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x)
                ASSERT_EQ(source.Get(x, y), back.Get(x, y)) << format << ' ' << deeper << x << y;
    }
}

TEST(Convert, KeepsGreyGrey) {
    for (const PixelFormat& format : ListConvertible()) {
        ReferencePicture source(kPixelFormat_bgra, 32, 4);
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 32; ++x) {
                // The 128 pixels cover the even levels from 0 to 254: the last one is (3 * 32 +
                // 31) * 2.
                const double grey = (y * 32 + x) * 2 / 255.0;
                source.Set(x, y, {grey, grey, grey, 1});
            }
        ReferencePicture middle(format, 32, 4);
        ReferencePicture back(kPixelFormat_bgra, 32, 4);
        ASSERT_EQ(Convert(source, kPixelFormat_bgra, middle, format, 32, 4), 0);
        ASSERT_EQ(Convert(middle, format, back, kPixelFormat_bgra, 32, 4), 0);
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 32; ++x) {
                const Pixel pixel = back.Get(x, y);
                // The three colours must be equal to the bit, since even a small tint shows in
                // grey. The level itself may be off by one step; 1.01 leaves room for the error of
                // the division.
                ASSERT_EQ(pixel[0], pixel[1]) << format;
                ASSERT_EQ(pixel[1], pixel[2]) << format;
                ASSERT_NEAR(pixel[0], (y * 32 + x) * 2 / 255.0, 1.01 / 255) << format;
            }
    }
}

// Numbers of ITU-R BT.2087 and SMPTE ST 2084, with white at 100 cd/m2. In one of the primaries a
// matrix alone gives other ones.
TEST(Convert, FollowsPrimariesAndCurveOfRec2020) {
    // The expected values are ten-bit codes of the same colour in two formats, one with the curve
    // of Rec. 2020 and one with PQ.
    struct Case {
        std::array<uint8_t, 4> color; // B G R A
        std::array<int, 3> rec2020;   // Y U V
        std::array<int, 3> pq;
    };
    // White is 64 + 876 = 940 with the first curve. In PQ 100 cd/m2 encodes to about 0.508, and 64
    // + 876 * 0.508 is 509. Chroma of white is 512, the middle, in both.
    constexpr Case kCases[] = {{{255, 255, 255, 255}, {940, 512, 512}, {509, 512, 512}},
                               {{0, 0, 255, 255}, {387, 371, 769}, {341, 446, 601}},
                               {{0, 200, 0, 255}, {621, 303, 391}, {428, 435, 477}},
                               {{160, 90, 30, 255}, {359, 639, 461}, {342, 557, 490}}};
    constexpr int kWidth = 4, kHeight = 2, kRowBytes = 128;
    for (const auto& [color, rec2020, pq] : kCases) {
        std::vector<uint8_t> source, back(4 * kWidth * kHeight);
        // All pixels are the same, so averaging chroma changes nothing and looking at the first
        // samples is enough.
        for (int i = 0; i < kWidth * kHeight; ++i)
            source.insert(source.end(), color.begin(), color.end());
        for (const auto& [format, expected] :
             {std::pair{kPixelFormat_P010, rec2020}, std::pair{kPixelFormat_PO10, pq}}) {
            std::vector<uint16_t> picture(PixelFormatSize(format, kWidth, kHeight) / 2);
            ASSERT_EQ(Plexar_Convert(source.data(), 4 * kWidth, GetCode(kPixelFormat_bgra),
                                     picture.data(), kRowBytes, GetCode(format), kWidth, kHeight,
                                     4),
                      0);
            // Counts words, not bytes: two luma rows of 64 words put the first U at index 128,
            // with V right after it.
            const size_t chroma = kRowBytes / 2 * kHeight;
            // The ten bits are at the top of each word, so the shift gives the code.
            EXPECT_NEAR(picture[0] >> 6, expected[0], 1) << format;
            EXPECT_NEAR(picture[chroma] >> 6, expected[1], 1) << format;
            EXPECT_NEAR(picture[chroma + 1] >> 6, expected[2], 1) << format;

            ASSERT_EQ(Plexar_Convert(picture.data(), kRowBytes, GetCode(format), back.data(),
                                     4 * kWidth, GetCode(kPixelFormat_bgra), kWidth, kHeight, 4),
                      0);
            // Allows 4 of 255 levels, as the way back adds to the rounding of the ten-bit codes
            // and of halved chroma.
            for (size_t i = 0; i < 4; ++i)
                EXPECT_NEAR(back[i], color[i], 4) << format << " sample " << i;
        }
    }
}

TEST(Convert, StoresLimitsForWhatIsOutOfRange) {
    const float nan = std::nanf("");
    // Three pixels of B, G, R, A, 48 bytes in one row. They hold values below and above the range,
    // NaN as colour and as alpha, and both infinities.
    const float source[12] = {-1, 2, 0.5f, nan, nan, 1e30f, -1e30f, 0, INFINITY, -INFINITY, 0, 3};
    uint8_t bytes[12];
    ASSERT_EQ(Plexar_Convert(source, 48, GetCode(kPixelFormat_BGra), bytes, 12,
                             GetCode(kPixelFormat_bgra), 3, 1, 4),
              0);
    // NaN becomes 0 in colours and in alpha. 0.5 is 127.5 and rounds up to 128.
    const uint8_t expected[12] = {0, 255, 128, 0, 0, 255, 0, 0, 255, 0, 0, 255};
    EXPECT_EQ(std::vector(bytes, bytes + 12), std::vector(expected, expected + 12));
    // A filler may hold anything.
    ASSERT_EQ(Plexar_Convert(source, 48, GetCode(kPixelFormat_BGrx), bytes, 12,
                             GetCode(kPixelFormat_bgra), 3, 1, 4),
              0);
    // The source has NaN in this place, but as a filler it isn't read as alpha: the target becomes
    // opaque.
    EXPECT_EQ(bytes[3], 255);
}

TEST(Convert, RefusesWhatIsNoPicture) {
    uint8_t memory[64] = {};
    const auto bgra = GetCode(kPixelFormat_bgra);
    EXPECT_NE(Plexar_Convert(nullptr, 16, bgra, memory, 16, bgra, 4, 1, 4), 0);
    // A step of 0 would put all rows in the same place.
    EXPECT_NE(Plexar_Convert(memory, 0, bgra, memory, 16, bgra, 4, 1, 4), 0);
    EXPECT_NE(Plexar_Convert(memory, 16, bgra, memory, 16, bgra, 0, 1, 4), 0);
    EXPECT_NE(Plexar_Convert(memory, 16, bgra, memory, 16, bgra, 4, -1, 4), 0);
    // 0 is no code of a format.
    EXPECT_NE(Plexar_Convert(memory, 16, 0, memory, 16, bgra, 4, 1, 4), 0);
    // Four pixels need 16 bytes, but the rows are 8 apart.
    EXPECT_NE(Plexar_Convert(memory, 8, bgra, memory, 16, bgra, 4, 2, 4), 0); // rows overlap
}

TEST(ConvertPart, ChangesOnlyThePart) {
    constexpr int kWidth = 53, kHeight = 11;
    // The seed is fixed, so a failing part comes up again in the next run; its place and size are
    // in the message.
    std::mt19937 random(7);
    for (const PixelFormat& from :
         {kPixelFormat_bgra, kPixelFormat_v210, kPixelFormat_nv12, kPixelFormat_BGxL})
        for (const PixelFormat& to : ListConvertible()) {
            if (!HaveOneSpace(from, to))
                continue;
            ReferencePicture source = MakePicture(from, kWidth, kHeight);
            ReferencePicture target(to, kWidth, kHeight);
            const Pixel background{0.3, 0.5, 0.6, 1};
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x)
                    target.Set(x, y, background);
            // The largest part ends at column 19 + 30 = 49 and row 3 + 7 = 10, so it lies within
            // 53 by 11 in both pictures. Larger limits would need a larger picture, or calls that
            // must succeed would be refused.
            const int width = 1 + int(random() % 30), height = 1 + int(random() % 7);
            const int fromX = int(random() % 20), fromY = int(random() % 4);
            const int toX = int(random() % 20), toY = int(random() % 4);
            const Plexar_Picture sourcePicture{source.Data(), source.RowBytes(), GetCode(from),
                                               kWidth, kHeight};
            const Plexar_Picture targetPicture{target.Data(), target.RowBytes(), GetCode(to),
                                               kWidth, kHeight};
            ASSERT_EQ(Plexar_ConvertPart(sourcePicture, fromX, fromY, targetPicture, toX, toY,
                                         width, height),
                      0);
            const bool subsampled = to.Chroma() != ChromaSampling::Full;
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x) {
                    // The position within the part; adding fromX and fromY gives the source pixel
                    // it came from.
                    const int inX = x - toX, inY = y - toY;
                    const bool inside = inX >= 0 && inY >= 0 && inX < width && inY < height;
                    // A pixel that shares chroma with the other side keeps its luma.
                    const auto getLuma = [](const Pixel& pixel) {
                        // The weights add up to 1 and follow the order R, G, B of a Pixel.
                        return 0.2126 * pixel[0] + 0.7152 * pixel[1] + 0.0722 * pixel[2];
                    };
                    const Pixel expected =
                        inside ? MakePixel(fromX + inX, fromY + inY) : background;
                    const Pixel pixel = target.Get(x, y);
                    // Chroma shared across the edge of the part can still shift luma a little
                    // through rounding and clipping in RGB, so subsampled targets get a wider
                    // limit.
                    const double tolerance = subsampled ? 0.09 : 3.0 / 255;
                    ASSERT_NEAR(getLuma(pixel), getLuma(expected), tolerance)
                        << from << to << x << ' ' << y << " part " << toX << ' ' << toY << ' '
                        << width << ' ' << height;
                }
            // Columns 50 to 53 reach one past the last column, which is 52, and the next call
            // starts above the picture. Both have to be refused as a whole.
            EXPECT_NE(Plexar_ConvertPart(sourcePicture, 0, 0, targetPicture, 50, 0, 4, 1), 0);
            EXPECT_NE(Plexar_ConvertPart(sourcePicture, 0, -1, targetPicture, 0, 0, 4, 1), 0);
        }
}

// Whole groups of pixels of the same format aren't converted but copied, chroma rows included.
TEST(ConvertPart, CopiesWholeGroups) {
    // The place and the size of 24 by 4 are multiples of six pixels and of four rows, so the part
    // covers whole groups and whole chroma rows in these formats.
    constexpr int kWidth = 48, kHeight = 12, kX = 12, kY = 4;
    for (const PixelFormat& format : ListConvertible()) {
        const Pixel background{0.3, 0.5, 0.6, 1};
        ReferencePicture source = MakePicture(format, kWidth, kHeight);
        ReferencePicture target(format, kWidth, kHeight);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x)
                target.Set(x, y, background);
        const Plexar_Picture from{source.Data(), source.RowBytes(), GetCode(format), kWidth,
                                  kHeight};
        const Plexar_Picture to{target.Data(), target.RowBytes(), GetCode(format), kWidth, kHeight};
        ASSERT_EQ(Plexar_ConvertPart(from, 0, 0, to, kX, kY, 24, 4), 0);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const bool inside = x >= kX && x < kX + 24 && y >= kY && y < kY + 4;
                // Compares with the stored source, so the rounding of the format itself doesn't
                // count as an error.
                const Pixel expected = inside ? source.Get(x - kX, y - kY) : background;
                const Pixel pixel = target.Get(x, y);
                for (size_t i = 0; i < 3; ++i)
                    ASSERT_NEAR(pixel[i], expected[i], 0.02) << format << x << ' ' << y;
            }
    }
}

TEST(Copy, TurnsPicturesRound) {
    // A picture one pixel wide and three rows high, where each row is a single number that tells
    // where it went.
    const uint32_t rows[3] = {1, 2, 3};
    uint32_t turned[3] = {};
    const auto bgra = GetCode(kPixelFormat_bgra);
    // No rotation, but a flip: the rows come out as 3, 2, 1.
    ASSERT_EQ(Plexar_RotateImageAndFlip(rows, 4, turned, 4, 1, 3, bgra, 0, true), 0);
    EXPECT_EQ(turned[0], 3u);
    EXPECT_EQ(turned[2], 1u);
    // Flipping once more has to restore the original order, with the middle row staying where it
    // is.
    ASSERT_EQ(Plexar_FlipInPlace(turned, 4, 1, 3, bgra), 0);
    EXPECT_EQ(std::vector(turned, turned + 3), std::vector(rows, rows + 3));
    // Starts at the last row and steps back by 4 bytes, which turns the plane round without a
    // function of its own.
    ASSERT_EQ(Plexar_CopyPlane(rows + 2, -4, turned, 4, 4, 3), 0);
    EXPECT_EQ(turned[0], 3u);
    EXPECT_NE(Plexar_CopyPlane(rows, 4, turned, 4, 0, 3), 0);
    // A format with a separate chroma plane can't be flipped in place as one run of rows and is
    // refused.
    EXPECT_NE(Plexar_FlipInPlace(turned, 4, 1, 3, GetCode(kPixelFormat_nv12)), 0);
}

} // namespace
