/*
 * Checks that FrameLoader brings pictures of each known pixel format into the surfaces an encoder
 * reads, and refuses those that don't fit. MakePixel is the one source of truth: MakeFrame draws
 * it into a frame, Load converts the frame into a Surface, and the Expect functions compute from
 * MakePixel what the surface should hold. Where frame and surface share a layout, the bytes
 * themselves are compared. After a refusal the surface must still be filled with kUntouched.
 */
#include "IntelVPL/Encoder/FrameLoading.h"

#include <quoncore/exceptions.h>
#include <Samples/Picture.h>
#include <TestSupport/ReferencePicture.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <sstream>

using namespace quonmediatypes;
using Wendrix::IntelVPL::FrameLoader;

namespace {

// Neither size is a multiple of 16, so rows end before the pitch does. Both are even, as 4:2:0
// chroma needs, and 20 is a multiple of 4, so each field has whole chroma rows too.
constexpr int kWidth = 34, kHeight = 20;
constexpr uint8_t kUntouched = 0xCD;

// Locked, as an allocator hands it out: with longer rows than the picture has, and more of them.
class Surface {
public:
    // The pitches exceed the 34, 68 and 136 bytes that a row takes in NV12, P010 and RGB4. Half as
    // many rows again follow the luma and hold the chroma.
    explicit Surface(uint32_t fourCC, uint16_t structure = MFX_PICSTRUCT_PROGRESSIVE)
        : mPitch(fourCC == MFX_FOURCC_NV12   ? 64
                 : fourCC == MFX_FOURCC_P010 ? 128
                                             : 256),
          mMemory(mPitch * kRows * 3 / 2, kUntouched) {
        record.Info.FourCC = fourCC;
        record.Info.PicStruct = structure;
        record.Info.Width = 48;
        record.Info.Height = kRows;
        record.Info.CropW = kWidth;
        record.Info.CropH = kHeight;
        record.Data.PitchLow = mfxU16(mPitch);
        record.Data.Y = mMemory.data(); // also where RGB4 begins
        record.Data.UV = mMemory.data() + mPitch * kRows;
        if (fourCC == MFX_FOURCC_RGB4)
            record.Data.B = mMemory.data();
    }

    const uint8_t* Luma(int y) const { return &mMemory[mPitch * size_t(y)]; }
    // Chroma begins after all kRows rows of the surface and not after the kHeight rows of the
    // picture. A loader that mixes up the two writes into the padding.
    const uint8_t* Chroma(int y) const { return &mMemory[mPitch * size_t(kRows + y)]; }
    // Looks at the padding as well, so a single stray byte anywhere is noticed.
    bool IsUntouched() const {
        return std::ranges::all_of(mMemory, [](uint8_t byte) { return byte == kUntouched; });
    }

    // Points into mMemory, so it must not be used after the Surface is gone.
    mfxFrameSurface1 record{};

private:
    static constexpr int kRows = 32;

    // Must stay before mMemory, whose size is computed from it: members are initialized in the
    // order of declaration.
    size_t mPitch;
    std::vector<uint8_t> mMemory;
};

// No symmetry, and chroma that subsampling keeps. With fields, each has its own.
Pixel MakePixel(int x, int y, bool hasFields) {
    // The integer divisions are meant: two columns and four rows share a color, so averaging
    // chroma over a block changes nothing. With fields, odd rows are shifted by 2.5, so row 5
    // gives 5 / 4 + 2.5 = 3.5 and row 4 gives 1. A loader that mixes the fields gets visibly wrong
    // chroma.
    const double column = x / 2, row = y / 4 + (hasFields ? y % 2 : 0) * 2.5;
    // Added equally to red, green and blue, it changes the luma of each pixel but not the
    // differences that make up chroma. The sum stays between 0.2 and 0.85, so nothing is clipped.
    const double light = 0.06 * (x % 2) + 0.03 * (y % 4);
    const auto wave = [&](double a, double b) {
        return 0.45 + 0.25 * std::sin(a * column + b * row + a) + light;
    };
    return {wave(0.7, 0.2), wave(0.3, 1.1), wave(1.3, 0.5), 1};
}

ReferencePicture Draw(const PixelFormat& format, bool hasFields) {
    ReferencePicture picture(format, kWidth, kHeight);
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            picture.Set(x, y, MakePixel(x, y, hasFields));
    return picture;
}

Samples::Picture MakeFrame(const PixelFormat& format, bool hasFields = false) {
    Samples::Picture frame(format, kWidth, kHeight);
    ReferencePicture drawn = Draw(format, hasFields);
    // The copy below takes the length of the drawn picture, so both have to lay out their rows and
    // planes alike.
    EXPECT_EQ(frame.Size(), drawn.Size());
    std::memcpy(kpixGetPixels(frame.Handle()), drawn.Data(), drawn.Size());
    return frame;
}

// Samples from 0 to 1, and chroma from -0.5 to 0.5.
struct Color {
    double luma, blue, red;
};

Color FindColor(const Pixel& pixel, YCbCrMatrix matrix) {
    // The weights of red and blue, indexed by the value of YCbCrMatrix: BT.601, BT.709, and
    // BT.2020 for the last two. Green has what is left to 1.
    constexpr std::pair<double, double> kWeights[] = {
        {0.299, 0.114}, {0.2126, 0.0722}, {0.2627, 0.0593}, {0.2627, 0.0593}};
    const auto [red, blue] = kWeights[int(matrix)];
    const double luma = red * pixel[0] + (1 - red - blue) * pixel[1] + blue * pixel[2];
    // The divisors bring the differences to the range of 0.5 either way. For pure blue in BT.601
    // the luma is 0.114, and 0.886 / 1.772 is 0.5.
    return {luma, (pixel[2] - luma) / (2 - 2 * blue), (pixel[0] - luma) / (2 - 2 * red)};
}

// Eight or ten bits of video range.
void ExpectPlanes(const Surface& surface, YCbCrMatrix matrix, double tolerance) {
    const bool is10Bit = surface.record.Info.FourCC == MFX_FOURCC_P010;
    const bool hasFields = surface.record.Info.PicStruct != MFX_PICSTRUCT_PROGRESSIVE;
    // P010 keeps its ten bits at the top of a little-endian 16-bit word, so dividing by 256 brings
    // it to the scale of eight bits. Black is 64 << 6 = 4096, which gives 16 as in NV12, and the
    // same formulas serve both.
    const auto read = [&](const uint8_t* row, int x) {
        return is10Bit ? (row[2 * x] | row[2 * x + 1] << 8) / 256.0 : double(row[x]);
    };
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const Color color = FindColor(MakePixel(x, y, hasFields), matrix);
            // Video range puts luma at 16 to 235, a span of 219. Chroma below is centered on 128
            // with a span of 224.
            ASSERT_NEAR((read(surface.Luma(y), x) - 16) / 219, color.luma, tolerance)
                << x << ", " << y;
            // Rows of a pair, or of every other row.
            const int row = hasFields ? y / 4 * 2 + y % 2 : y / 2;
            // The light inside of a block doesn't change its chroma.
            const uint8_t* const chroma = surface.Chroma(row);
            // Blue and red alternate, so columns 4 and 5 both read samples 4 and 5. In fields, row
            // 5 takes its chroma from row 5 / 4 * 2 + 1 = 3, which belongs to the odd field; in a
            // progressive picture it would be row 2.
            ASSERT_NEAR((read(chroma, x / 2 * 2) - 128) / 224, color.blue, tolerance);
            ASSERT_NEAR((read(chroma, x / 2 * 2 + 1) - 128) / 224, color.red, tolerance);
        }
}

void ExpectRGB(const Surface& surface, double tolerance) {
    // RGB4 stores blue, green, red and a fourth byte, while a Pixel starts with red, hence 2 -
    // channel. The fourth byte isn't compared.
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            for (int channel = 0; channel < 3; ++channel)
                ASSERT_NEAR(surface.Luma(y)[4 * x + channel] / 255.0,
                            MakePixel(x, y, false)[size_t(2 - channel)], tolerance)
                    << x << ", " << y << ", channel " << channel;
}

// Rows of the frame's own bytes.
void ExpectCopy(const Surface& surface, const Samples::Picture& frame) {
    const bool isPacked = surface.record.Info.FourCC == MFX_FOURCC_RGB4;
    // Chroma rows are as long as luma rows, because half as many columns have two samples each: 17
    // pairs make 34 again.
    const size_t rowLength = kWidth * (isPacked                                        ? 4
                                       : surface.record.Info.FourCC == MFX_FOURCC_P010 ? 2
                                                                                       : 1);
    for (int y = 0; y < kHeight; ++y)
        EXPECT_EQ(std::memcmp(surface.Luma(y), frame.Row(y), rowLength), 0) << y;
    // The frame's chroma follows its kHeight rows directly, unlike the surface's. Packed RGB has
    // no second plane.
    for (int y = 0; y < (isPacked ? 0 : kHeight / 2); ++y)
        EXPECT_EQ(std::memcmp(surface.Chroma(y), frame.Row(kHeight + y), rowLength), 0) << y;
}

struct Target {
    const char* name;
    uint32_t fourCC;
    uint16_t structure;
    // The layout whose bytes can be copied into this surface unchanged.
    SampleLayout layout;
};
constexpr Target kTargets[] = {
    {"NV12", MFX_FOURCC_NV12, MFX_PICSTRUCT_PROGRESSIVE, SampleLayout::NV12},
    {"NV12 in fields", MFX_FOURCC_NV12, MFX_PICSTRUCT_FIELD_TFF, SampleLayout::NV12},
    {"P010", MFX_FOURCC_P010, MFX_PICSTRUCT_PROGRESSIVE, SampleLayout::P010},
    {"RGB4", MFX_FOURCC_RGB4, MFX_PICSTRUCT_PROGRESSIVE, SampleLayout::BGRA8},
};

mfxStatus ExpectedStatus(const PixelFormatEntry& source, const Target& target) {
    // Comes first because it holds for each target, RGB4 included.
    if (source.layout == SampleLayout::YV12) // buffers of three planes have no rows
        return MFX_ERR_UNSUPPORTED;
    // Between NV12 and P010 there is no conversion of planar sources, but both can become RGB4,
    // and packed sources go into every target.
    const bool isOtherDepth = source.format.IsPlanar() && source.layout != target.layout &&
                              target.layout != SampleLayout::BGRA8;
    return isOtherDepth ? MFX_ERR_UNKNOWN : MFX_ERR_NONE;
}

} // namespace

TEST(FrameLoading, BringsEveryFormatIntoEverySurface) {
    // One loader serves all pairs, so whatever it keeps from one format must not disturb the next.
    FrameLoader loader;
    for (const Target& target : kTargets)
        for (const PixelFormatEntry& source : ListPixelFormats()) {
            if (source.layout == SampleLayout::Unknown)
                continue;
            std::ostringstream name;
            name << source.format << " into " << target.name;
            SCOPED_TRACE(name.str());
            const Samples::Picture frame =
                MakeFrame(source.format, target.structure != MFX_PICSTRUCT_PROGRESSIVE);
            Surface surface(target.fourCC, target.structure);
            const mfxStatus expected = ExpectedStatus(source, target);
            ASSERT_EQ(loader.Load(&surface.record, frame.Handle()), expected);
            // Allows about two steps of rounding in the source and two in eight-bit video range.
            // For a source step of 1/255 this is 2.2 * (0.0039 + 0.0046), roughly 0.019.
            const double tolerance = 2.2 * (GetStep(source.format) + 1 / 219.0);
            if (expected != MFX_ERR_NONE)
                EXPECT_TRUE(surface.IsUntouched());
            else if (source.layout == target.layout)
                ExpectCopy(surface, frame);
            else if (target.layout == SampleLayout::BGRA8) {
                // The drawn pixels have Rec. 709's primaries, whatever the format.
                if (source.format.Matrix() <= YCbCrMatrix::BT709)
                    ExpectRGB(surface, tolerance);
            } else // small pictures in RGB are BT.601
                ExpectPlanes(surface,
                             source.format.IsYCbCr() ? source.format.Matrix() : YCbCrMatrix::BT601,
                             tolerance);
        }
}

TEST(FrameLoading, RefusesWhatDoesNotFit) {
    const Samples::Picture frame = MakeFrame(kPixelFormat_nv12);
    // The larger crops, 36 columns or 22 rows, would still fit into the surface of 48x32. They are
    // refused because they differ from the frame's size, not for lack of room.
    const std::pair<const char*, void (*)(mfxFrameInfo&)> changes[] = {
        {"wider", [](mfxFrameInfo& info) { info.CropW += 2; }},
        {"narrower", [](mfxFrameInfo& info) { info.CropW -= 2; }},
        {"higher", [](mfxFrameInfo& info) { info.CropH += 2; }},
        {"lower", [](mfxFrameInfo& info) { info.CropH -= 2; }},
        {"a part", [](mfxFrameInfo& info) { info.CropX = 2; }},
        {"another surface", [](mfxFrameInfo& info) { info.FourCC = MFX_FOURCC_YUY2; }},
    };
    FrameLoader loader;
    for (const auto& [name, change] : changes) {
        Surface surface(MFX_FOURCC_NV12);
        change(surface.record.Info);
        EXPECT_EQ(loader.Load(&surface.record, frame.Handle()), MFX_ERR_UNSUPPORTED) << name;
        EXPECT_TRUE(surface.IsUntouched()) << name;
        // The check for the GPU has to agree with the loader, or a frame refused here could be
        // taken there.
        EXPECT_FALSE(Wendrix::IntelVPL::CanLoadByGPU(surface.record.Info, frame.Handle())) << name;
    }
    Surface surface(MFX_FOURCC_NV12);
    EXPECT_EQ(loader.Load(nullptr, frame.Handle()), MFX_ERR_NULL_PTR);
    EXPECT_EQ(loader.Load(&surface.record, nullptr), MFX_ERR_NULL_PTR);
    // Unlike Load, which answers a null frame with a status, this throws, so callers have to check
    // the frame or catch the exception.
    EXPECT_THROW(Wendrix::IntelVPL::CanLoadByGPU(surface.record.Info, nullptr),
                 quoncore::config::NullPtrException);
    // The size fits, but NV12 doesn't go into a P010 surface.
    EXPECT_FALSE(
        Wendrix::IntelVPL::CanLoadByGPU(Surface(MFX_FOURCC_P010).record.Info, frame.Handle()));
    // The refusals before must leave the loader and the surface fit for use.
    EXPECT_EQ(loader.Load(&surface.record, frame.Handle()), MFX_ERR_NONE);
}
