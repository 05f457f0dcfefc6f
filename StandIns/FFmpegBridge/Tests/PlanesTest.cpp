/*
 * Tests the copying, colour conversion, reduction and scaling of pictures in buffers with guard
 * bytes around their rows. A test fills a Canvas, hands its picture to CopyPlanes, ConvertPlanes
 * or a Scaler, and compares the samples of the target Canvas with numbers worked out in the test
 * or with those of FFmpeg's scaler, which ScaleByFFmpeg fetches. The table of layouts drives the
 * parameterised tests, and the table of codings the comparison of colours.
 */
#include "FFmpegBridge/Planes.h"
#include "FFmpegBridge/Scaler.h"

extern "C" {
#include <libavutil/frame.h>
#include <libswscale/swscale.h>
}

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <random>
#include <vector>

using namespace FFmpegBridge;

namespace {

using Bytes = std::vector<uint8_t>;
constexpr uint8_t kGuard = 0xA5;
constexpr ChromaSampling kNone = ChromaSampling::None, k420 = ChromaSampling::Quarter420,
                         k422 = ChromaSampling::Half422, k444 = ChromaSampling::Full444;

// A picture whose rows have room behind them, with guards there and around it.
class Canvas {
public:
    // By default rows are aligned to their words alone.
    Canvas(const PictureFormat& format, int width, int height, size_t margin = 34)
        : mMargin(margin) {
        mPicture.format = format;
        mPicture.width = width;
        mPicture.height = height;
        // The buffer is one margin, then row after row with a margin behind each. For I420 at 4 x
        // 2 and a margin of 34, luma starts at 34 with a step of 38, the chroma planes start at
        // 110 and 146 with a step of 36, and the total is 182.
        size_t total = mMargin;
        std::array<size_t, 4> starts{};
        for (int plane = 0; plane < 4; ++plane) {
            const PlaneSize size = SizeOfPlane(format, width, height, plane);
            starts[size_t(plane)] = total;
            mPicture.rowSteps[size_t(plane)] = size.rows ? ptrdiff_t(size.rowBytes + mMargin) : 0;
            total += size_t(size.rows) * (size.rowBytes + mMargin);
        }
        mBytes.assign(total, kGuard);
        // Addresses are taken only after the buffer has its final size, since assigning may
        // allocate; until then the starts are kept as offsets.
        for (size_t plane = 0; plane < 4; ++plane)
            if (mPicture.rowSteps[plane])
                mPicture.planes[plane] = mBytes.data() + starts[plane];
    }

    // The picture points into this object's own bytes, so a copy would write into the first
    // canvas. A canvas can still be passed by value when it is made in the call itself, as for
    // ScaleByFFmpeg.
    Canvas(const Canvas&) = delete;

    PictureTarget& Picture() { return mPicture; }
    const PictureTarget& Picture() const { return mPicture; }

    // Calls work(plane, x, y) for the places of a plane in row order and stores what it returns.
    // Here x counts samples, not pixels: in the second plane of NV12, even x is Cb and odd x is
    // Cr. Bytes behind a row are never written, so the guards stay.
    template<class Work>
    void EachSample(Work work) {
        const int shift = mPicture.format.isHighEnd ? 16 - mPicture.format.bits : 0;
        for (int plane = 0; plane < 4; ++plane) {
            const PlaneSize size =
                SizeOfPlane(mPicture.format, mPicture.width, mPicture.height, plane);
            for (int y = 0; y < size.rows; ++y) {
                uint8_t* const row =
                    mPicture.planes[size_t(plane)] + mPicture.rowSteps[size_t(plane)] * y;
                if (mPicture.format.bits == 8)
                    for (size_t at = 0; at < size.rowBytes; ++at)
                        row[at] = uint8_t(work(plane, int(at), y));
                else
                    for (size_t at = 0; at < size.rowBytes; at += 2) {
                        // Formats with their bits at the high end get the value shifted up: in
                        // P010 the shift is 6, and 64 is stored as 4096. Sample shifts it down
                        // again, so that tests can speak of plain values in both kinds.
                        const auto word = uint16_t(work(plane, int(at / 2), y) << shift);
                        std::memcpy(row + at, &word, 2);
                    }
            }
        }
    }

    Canvas& Randomize(uint32_t seed) {
        // This generator gives the same numbers for a seed on all platforms, so a failure can be
        // repeated. The mask keeps to the depth: 0 to 1023 for 10 bits.
        std::mt19937 random(seed);
        EachSample(
            [&](int, int, int) { return int(random() & ((1u << mPicture.format.bits) - 1)); });
        return *this;
    }

    // In packed layouts x counts through the components as well: the green of pixel 3 in BGRA is
    // at x = 4 * 3 + 1 = 13.
    int Sample(int plane, int x, int y) const {
        const uint8_t* const row =
            mPicture.planes[size_t(plane)] + mPicture.rowSteps[size_t(plane)] * y;
        if (mPicture.format.bits == 8)
            return row[x];
        uint16_t word;
        std::memcpy(&word, row + 2 * x, 2);
        return word >> (mPicture.format.isHighEnd ? 16 - mPicture.format.bits : 0);
    }

    // The samples alone, and whether the rest is as it was.
    Bytes Samples() const {
        Bytes bytes;
        for (int plane = 0; plane < 4; ++plane) {
            const PlaneSize size =
                SizeOfPlane(mPicture.format, mPicture.width, mPicture.height, plane);
            for (int y = 0; y < size.rows; ++y) {
                const uint8_t* const row =
                    mPicture.planes[size_t(plane)] + mPicture.rowSteps[size_t(plane)] * y;
                bytes.insert(bytes.end(), row, row + size.rowBytes);
            }
        }
        return bytes;
    }
    bool IsGuardWhole() const {
        // Counts the guard bytes in front and behind each row, and expects as many as the buffer
        // has beyond its samples. In the I420 example of 4 x 2 there are 12 bytes of samples in 4
        // rows, so 34 + 4 * 34 = 170 guards must be left of 182 bytes. Samples that happen to
        // equal the guard don't disturb the count, as their places aren't looked at.
        const size_t samples = PictureBytes(mPicture.format, mPicture.width, mPicture.height);
        size_t guards =
            size_t(std::count(mBytes.begin(), mBytes.begin() + ptrdiff_t(mMargin), kGuard));
        for (int plane = 0; plane < 4; ++plane) {
            const PlaneSize size =
                SizeOfPlane(mPicture.format, mPicture.width, mPicture.height, plane);
            for (int y = 0; y < size.rows; ++y) {
                const uint8_t* const end = mPicture.planes[size_t(plane)] +
                                           mPicture.rowSteps[size_t(plane)] * y + size.rowBytes;
                guards += size_t(std::count(end, end + mMargin, kGuard));
            }
        }
        return guards == mBytes.size() - samples;
    }

private:
    // Declared before the others because the constructor needs it to lay out the buffer; the
    // picture's pointers stay valid as long as mBytes isn't resized.
    const size_t mMargin;
    PictureTarget mPicture;
    Bytes mBytes;
};

using Frame = std::unique_ptr<AVFrame, decltype([](AVFrame* frame) { av_frame_free(&frame); })>;

// FFmpeg's scaler as the witness, in frames of its own: it writes behind the rows.
Bytes ScaleByFFmpeg(const Canvas& source, AVPixelFormat from, Canvas target, AVPixelFormat to,
                    int matrix, bool fromFull, bool toFull) {
    auto makeFrame = [](const PictureTarget& picture, AVPixelFormat format) {
        Frame frame(av_frame_alloc());
        frame->format = format;
        frame->width = picture.width;
        frame->height = picture.height;
        EXPECT_EQ(av_frame_get_buffer(frame.get(), 0), 0);
        return frame;
    };
    // Walks the rows of a picture and of a frame side by side, each with its own step. It serves
    // both ways: the work given to it copies into the frame before scaling and out of the frame
    // afterwards.
    auto eachRow = [](const PictureTarget& picture, AVFrame& frame, auto work) {
        const bool isPlanarRGB =
            picture.format.isRGB && picture.format.order == SampleOrder::Planar; // G, B, R there
        // The index is our plane and the value is FFmpeg's: for planar RGB, red goes to data[2],
        // green to data[0] and blue to data[1].
        const int order[4] = {isPlanarRGB ? 2 : 0, isPlanarRGB ? 0 : 1, isPlanarRGB ? 1 : 2, 3};
        for (int plane = 0; plane < 4; ++plane) {
            const PlaneSize size =
                SizeOfPlane(picture.format, picture.width, picture.height, plane);
            for (int y = 0; y < size.rows; ++y)
                work(picture.planes[size_t(plane)] + picture.rowSteps[size_t(plane)] * y,
                     frame.data[order[plane]] + frame.linesize[order[plane]] * y, size.rowBytes);
        }
    };
    const PictureTarget &input = source.Picture(), &output = target.Picture();
    const Frame first = makeFrame(input, from), second = makeFrame(output, to);
    eachRow(input, *first, [](const uint8_t* ours, uint8_t* theirs, size_t bytes) {
        std::memcpy(theirs, ours, bytes);
    });
    // Source and target have the same size in these tests, so this changes the layout or the
    // colours alone. Accurate rounding and full chroma in both directions keep the witness's own
    // error small enough for the narrow tolerances.
    SwsContext* const scaler =
        sws_getContext(input.width, input.height, from, output.width, output.height, to,
                       SWS_BILINEAR | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT | SWS_FULL_CHR_H_INP,
                       nullptr, nullptr, nullptr);
    const int* const coefficients = sws_getCoefficients(matrix);
    // Both sides get the same matrix, and the two flags tell whether each has full range.
    // Brightness stays at 0; contrast and saturation are 1.0 in 16.16 fixed point, which is 1 <<
    // 16.
    sws_setColorspaceDetails(scaler, coefficients, fromFull, coefficients, toFull, 0, 1 << 16,
                             1 << 16);
    sws_scale(scaler, first->data, first->linesize, 0, input.height, second->data,
              second->linesize);
    sws_freeContext(scaler);
    eachRow(output, *second, [](uint8_t* ours, const uint8_t* theirs, size_t bytes) {
        std::memcpy(ours, theirs, bytes);
    });
    // The target came by value and serves just as a place for the result, so its samples leave
    // without margins and can be compared with another canvas's.
    return target.Samples();
}

// A layout with its planar counterpart of equal chroma and depth, which makes a copy between the
// two lossless. Where the witnesses are left at NONE, FFmpeg's scaler isn't asked.
struct Layout {
    const char* name;
    PictureFormat format;
    PictureFormat planar; // the same samples
    AVPixelFormat witness = AV_PIX_FMT_NONE;
    AVPixelFormat planarWitness = AV_PIX_FMT_NONE;
};

constexpr PictureFormat Planar(ChromaSampling chroma, int bits, bool isRGB = false,
                               bool hasAlpha = false) {
    return {SampleOrder::Planar, chroma, uint8_t(bits), isRGB, hasAlpha};
}

const Layout kLayouts[] = {
    {"NV12", kNV12, kI420, AV_PIX_FMT_NV12, AV_PIX_FMT_YUV420P},
    {"P010", kP010, Planar(k420, 10), AV_PIX_FMT_P010, AV_PIX_FMT_YUV420P10},
    {"P016", kP016, Planar(k420, 16), AV_PIX_FMT_P016, AV_PIX_FMT_YUV420P16},
    {"P216", kP216, Planar(k422, 16), AV_PIX_FMT_P216, AV_PIX_FMT_YUV422P16},
    {"UYVY", kUYVY, Planar(k422, 8), AV_PIX_FMT_UYVY422, AV_PIX_FMT_YUV422P},
    {"YUYV", kYUYV, Planar(k422, 8), AV_PIX_FMT_YUYV422, AV_PIX_FMT_YUV422P},
    {"Y210", kY210, Planar(k422, 10), AV_PIX_FMT_Y210, AV_PIX_FMT_YUV422P10},
    {"V210", kV210, Planar(k422, 10)},
    {"UYAVYA", {SampleOrder::UYAVYA, k422, 8, false, true}, Planar(k422, 8, false, true)},
    {"UYAVYA16", {SampleOrder::UYAVYA, k422, 16, false, true}, Planar(k422, 16, false, true)},
    {"VUYA", {SampleOrder::VUYA, k444, 8, false, true}, Planar(k444, 8, false, true)},
    {"AYUV16",
     {SampleOrder::AYUV, k444, 16, false, true},
     Planar(k444, 16, false, true),
     AV_PIX_FMT_AYUV64,
     AV_PIX_FMT_YUVA444P16},
    {"BGRA", kBGRA, Planar(k444, 8, true, true), AV_PIX_FMT_BGRA, AV_PIX_FMT_GBRAP},
    {"ARGB", kARGB, Planar(k444, 8, true, true), AV_PIX_FMT_ARGB, AV_PIX_FMT_GBRAP},
    {"BGRA16", kBGRA16, Planar(k444, 16, true, true), AV_PIX_FMT_BGRA64, AV_PIX_FMT_GBRAP16},
    {"ARGB16", kARGB16, Planar(k444, 16, true, true)},
    {"RGB",
     {SampleOrder::RGB, k444, 8, true},
     Planar(k444, 8, true),
     AV_PIX_FMT_RGB24,
     AV_PIX_FMT_GBRP},
};

// GoogleTest finds this by its name and uses it in messages; without it, a failing parameter would
// be shown as raw bytes.
void PrintTo(const Layout& layout, std::ostream* output) {
    *output << layout.name;
}

class LayoutTest : public testing::TestWithParam<Layout> {};

// All widths, so that the ends of vectors and of packed groups are met.
TEST_P(LayoutTest, SamplesTravelUnchangedThereAndBack) {
    const Layout& layout = GetParam();
    for (int width = 1; width < 70; ++width) {
        // Heights run from 1 to 5 along with the widths, so that 4:2:0 also meets a last row
        // without a partner: width 7 gives height 3, width 8 gives 4.
        const int height = 1 + width % 5;
        Canvas source(layout.planar, width, height), packed(layout.format, width, height),
            back(layout.planar, width, height);
        source.Randomize(uint32_t(width));
        ASSERT_TRUE(CopyPlanes(source.Picture(), packed.Picture()));
        ASSERT_TRUE(CopyPlanes(packed.Picture(), back.Picture()));
        // Comparing inside ASSERT_TRUE keeps the message to the width; ASSERT_EQ would print the
        // contents of both vectors.
        ASSERT_TRUE(source.Samples() == back.Samples()) << width;
        ASSERT_TRUE(packed.IsGuardWhole() && back.IsGuardWhole()) << width;
    }
}

TEST_P(LayoutTest, LiesInMemoryAsFFmpegHasIt) {
    const Layout& layout = GetParam();
    // This is also true for NONE. The list of names makes sure that a layout isn't skipped
    // unnoticed: one that should have a witness but can't be read by the scaler fails here.
    if (!sws_isSupportedInput(layout.witness)) {
        // The places as the name of the layout has them
        EXPECT_NE(std::string("V210 UYAVYA UYAVYA16 VUYA ARGB16").find(layout.name),
                  std::string::npos);
        return;
    }
    constexpr int kWidth = 64, kHeight = 6;
    Canvas packed(layout.format, kWidth, kHeight), planar(layout.planar, kWidth, kHeight);
    packed.Randomize(1);
    ASSERT_TRUE(CopyPlanes(packed.Picture(), planar.Picture()));
    const Bytes ours = planar.Samples();
    // Both unpack the same random picture into the planar layout, we by CopyPlanes and FFmpeg by
    // its scaler. A component in a wrong place would give large differences.
    const Bytes theirs =
        ScaleByFFmpeg(packed, layout.witness, Canvas(layout.planar, kWidth, kHeight),
                      layout.planarWitness, SWS_CS_ITU709, false, false);
    ASSERT_EQ(ours.size(), theirs.size());
    int largest = 0;
    // Deeper samples are two bytes, low byte first, and are compared as whole words; byte by byte,
    // 255 against 256 would look like a large difference.
    for (size_t at = 0; at<ours.size(); at += layout.format.bits> 8 ? 2 : 1) {
        auto sample = [&](const Bytes& bytes) {
            return layout.format.bits > 8 ? bytes[at] | bytes[at + 1] << 8 : bytes[at];
        };
        largest = std::max(largest, std::abs(sample(ours) - sample(theirs)));
    }
    // P010 with its 10 bits must agree exactly, while P016 and the RGB layouts may differ by 4.
    EXPECT_LE(largest, layout.format.isRGB || layout.format.bits > 14 ? 4 : 0); // it rounds
}

INSTANTIATE_TEST_SUITE_P(Layouts, LayoutTest, testing::ValuesIn(kLayouts),
                         [](const auto& layout) { return std::string(layout.param.name); });

// A name for the samples that no program here can judge.
TEST(PlanesTest, PacksInTheOrderOfTheName) {
    Canvas planar(Planar(k422, 8, false, true), 2, 1);
    // The tens name the plane and the ones the column, so 31 is the alpha of the second pixel. The
    // two pixels share one Cb (10) and one Cr (20), which gives six bytes for the pair.
    planar.EachSample([](int plane, int x, int) { return plane * 10 + x; });
    Canvas packed({SampleOrder::UYAVYA, k422, 8, false, true}, 2, 1);
    ASSERT_TRUE(CopyPlanes(planar.Picture(), packed.Picture()));
    EXPECT_EQ(packed.Samples(), (Bytes{10, 0, 30, 20, 1, 31}));

    Canvas deep(Planar(k422, 10), 6, 1);
    // Luma becomes 0 to 5, Cb 256 to 258 and Cr 512 to 514, so each number tells its plane and
    // column. Six pixels have twelve samples, and three of ten bits fit a word, the first in the
    // lowest bits: four words in all.
    deep.EachSample([](int plane, int x, int) { return plane * 256 + x; });
    Canvas v210(kV210, 6, 1);
    ASSERT_TRUE(CopyPlanes(deep.Picture(), v210.Picture()));
    auto word = [](uint32_t low, uint32_t middle, uint32_t high) {
        return low | middle << 10 | high << 20;
    };
    const uint32_t expected[] = {word(256, 0, 512), word(1, 257, 2), word(513, 3, 258),
                                 word(4, 514, 5)};
    // Compares the sixteen bytes of the four words and leaves out what the row may have behind
    // them.
    EXPECT_EQ(std::memcmp(v210.Samples().data(), expected, sizeof(expected)), 0);
}

TEST(PlanesTest, DepthMovesVideoLevelsAndStretchesRGB) {
    struct Case {
        PictureFormat from, to;
        std::vector<std::pair<int, int>> samples;
    };
    // Video levels move by whole bits: 235 * 4 = 940 upwards, and downwards with rounding, so 65
    // gives 16, 66 gives 17, and 1023 would give 256 and is cut to 255. RGB is stretched so that
    // the largest values meet: 1 becomes 257 and 255 becomes 65535, while 2048 * 255 / 4095 =
    // 127.5 and a little gives 128.
    const Case cases[] = {
        {kI420, kP010, {{0, 0}, {16, 64}, {235, 940}, {255, 1020}}},
        {Planar(k420, 10), kNV12, {{64, 16}, {65, 16}, {66, 17}, {940, 235}, {1023, 255}}},
        {kI420, kP016, {{16, 4096}, {235, 60160}}},
        {Planar(k422, 10), kP216, {{64, 4096}, {940, 60160}}},
        {Planar(k422, 10), kUYVY, {{64, 16}, {940, 235}, {1023, 255}}},
        {Planar(k444, 8, true), Planar(k444, 16, true), {{0, 0}, {1, 257}, {255, 65535}}},
        {Planar(k444, 12, true), Planar(k444, 8, true), {{0, 0}, {2048, 128}, {4095, 255}}},
    };
    for (const Case& each : cases)
        for (const auto& [from, to] : each.samples) {
            Canvas source(each.from, 20, 2), target(each.to, 20, 2);
            // All planes get the same value, so it doesn't matter which component a packed target
            // has at the places looked at. These are the start, the middle and the end of a row of
            // 20, where vector code and the rest of a row may take turns.
            source.EachSample([sample = from](int, int, int) { return sample; });
            ASSERT_TRUE(CopyPlanes(source.Picture(), target.Picture()));
            for (const int x : {0, 9, 19})
                EXPECT_EQ(target.Sample(0, x, 1), to) << from;
        }
}

struct Coding {
    ColorMatrix matrix;
    int witness;
    bool isFullRange;
};

// BT601 and BT470BG have the same coefficients and therefore share a witness.
const Coding kCodings[] = {
    {ColorMatrix::BT601, SWS_CS_ITU601, false},        {ColorMatrix::BT601, SWS_CS_ITU601, true},
    {ColorMatrix::BT470BG, SWS_CS_ITU601, false},      {ColorMatrix::BT709, SWS_CS_ITU709, false},
    {ColorMatrix::BT709, SWS_CS_ITU709, true},         {ColorMatrix::BT2020, SWS_CS_BT2020, false},
    {ColorMatrix::SMPTE240M, SWS_CS_SMPTE240M, false},
};

int LargestDifference(const Bytes& first, const Bytes& second) {
    // Different sizes count as 255, the most that two bytes can differ, so that no tolerance lets
    // them pass.
    int largest = first.size() == second.size() ? 0 : 255;
    for (size_t at = 0; at < std::min(first.size(), second.size()); ++at)
        largest = std::max(largest, std::abs(first[at] - second[at]));
    return largest;
}

TEST(PlanesTest, ColorsAgreeWithFFmpeg) {
    constexpr int kWidth = 64, kHeight = 16;
    for (const Coding& coding : kCodings) {
        const YCbCrCoding own{coding.matrix, coding.isFullRange};
        Canvas video(Planar(k444, 8), kWidth, kHeight), colors(kBGRA, kWidth, kHeight);
        // Colours that exist: beyond them, FFmpeg's numbers overflow.
        std::mt19937 random(3);
        // Luma runs from 60 to 179 and chroma from 98 to 157, near enough to the neutral 128.
        video.EachSample([&](int plane, int, int) {
            return plane == 0 ? 60 + int(random() % 120) : 98 + int(random() % 60);
        });
        // The RGB side takes an empty coding. On a YCbCr side the same empty coding is refused, as
        // RefusedPicturesStayUntouched expects.
        ASSERT_TRUE(ConvertPlanes(video.Picture(), own, colors.Picture(), {}));
        EXPECT_LE(LargestDifference(colors.Samples(),
                                    ScaleByFFmpeg(video, AV_PIX_FMT_YUV444P,
                                                  Canvas(kBGRA, kWidth, kHeight), AV_PIX_FMT_BGRA,
                                                  coding.witness, coding.isFullRange, true)),
                  2)
            << int(coding.matrix);

        // The way back starts from the colours just made, and FFmpeg gets the very same ones, so
        // the error of the first step doesn't count in the second. The canvas video is overwritten
        // here; its old samples are no longer needed.
        ASSERT_TRUE(ConvertPlanes(colors.Picture(), {}, video.Picture(), own));
        EXPECT_LE(LargestDifference(video.Samples(),
                                    ScaleByFFmpeg(colors, AV_PIX_FMT_BGRA,
                                                  Canvas(Planar(k444, 8), kWidth, kHeight),
                                                  AV_PIX_FMT_YUV444P, coding.witness, true,
                                                  coding.isFullRange)),
                  2)
            << int(coding.matrix);
    }
}

TEST(PlanesTest, KnownColorsAndRanges) {
    struct Case {
        std::array<int, 3> from;
        YCbCrCoding coding;
        std::array<int, 3> colors; // blue, green, red
    };
    const YCbCrCoding hd{ColorMatrix::BT709}, sd{ColorMatrix::BT601};
    // For the third case, luma is (63 - 16) / 219 = 0.215 and Cr is (240 - 128) / 224 = 0.5. Red
    // is then 0.215 + 1.5748 * 0.5 = 1.002, which is cut to 255, and green and blue come out near
    // 0.
    const Case cases[] = {
        {{235, 128, 128}, hd, {255, 255, 255}},
        {{16, 128, 128}, hd, {0, 0, 0}},
        {{63, 102, 240}, hd, {0, 0, 255}},
        {{173, 42, 26}, hd, {0, 255, 0}},
        {{81, 90, 240}, sd, {0, 0, 255}},
        {{255, 128, 128}, {ColorMatrix::BT709, true}, {255, 255, 255}},
    };
    for (const Case& each : cases) {
        Canvas source(kI420, 9, 3), target(kBGRA, 9, 3);
        source.EachSample([&](int plane, int, int) { return each.from[size_t(plane)]; });
        ASSERT_TRUE(ConvertPlanes(source.Picture(), each.coding, target.Picture(), {}));
        // The first and the last pixel of the last row: with 9 x 3 pixels, that column and that
        // row have chroma which they share with no neighbour.
        for (const int x : {0, 8})
            for (int component = 0; component < 3; ++component)
                EXPECT_NEAR(target.Sample(0, 4 * x + component, 2), each.colors[size_t(component)],
                            1);
        EXPECT_EQ(target.Sample(0, 3, 0), 255); // opaque
    }

    // The matrix stays and the range alone changes, together with the depth: luma (235 - 16) / 219
    // * 1023 gives exactly 1023.
    Canvas video(kNV12, 4, 4), full(Planar(k420, 10), 4, 4);
    video.EachSample([](int plane, int, int) { return plane ? 240 : 235; });
    ASSERT_TRUE(ConvertPlanes(video.Picture(), hd, full.Picture(), {ColorMatrix::BT709, true}));
    EXPECT_EQ(full.Sample(0, 3, 3), 1023);
    EXPECT_EQ(full.Sample(1, 1, 1), 1023); // 511.5 above the middle, cut at the end
}

// Vector code and what is left at the end of a row must not differ.
TEST(PlanesTest, APixelsColorDoesntDependOnItsPlace) {
    // 37 is no multiple of 2, 4, 8, 16 or 32, so vectors of these lengths leave pixels over at the
    // end.
    constexpr int kWidth = 37;
    Canvas row(Planar(k444, 10), kWidth, 1), colors(kBGRA16, kWidth, 1);
    row.Randomize(5);
    const YCbCrCoding coding{ColorMatrix::BT2020};
    ASSERT_TRUE(ConvertPlanes(row.Picture(), coding, colors.Picture(), {}));
    for (int x = 0; x < kWidth; ++x) {
        // A picture of a single pixel has no room for a vector. Its result must equal the one from
        // the long row exactly, also for random values outside the video levels, which have to be
        // cut alike.
        Canvas pixel(Planar(k444, 10), 1, 1), color(kBGRA16, 1, 1);
        pixel.EachSample([&](int plane, int, int) { return row.Sample(plane, x, 0); });
        ASSERT_TRUE(ConvertPlanes(pixel.Picture(), coding, color.Picture(), {}));
        for (int component = 0; component < 4; ++component)
            EXPECT_EQ(color.Sample(0, component, 0), colors.Sample(0, 4 * x + component, 0)) << x;
    }
}

TEST(PlanesTest, ReducesByAveraging) {
    for (const int divisor : {2, 4, 8})
        for (const int width : {64, 61}) {
            const int height = width - 8;
            Canvas source(Planar(k422, 10), width, height);
            source.Randomize(uint32_t(width));
            for (const bool roundsUp : {true, false}) {
                // A side that doesn't divide evenly may be rounded either way: 61 columns reduced
                // by 4 may become 16 or 15. For 64 both give the same size.
                const int rest = roundsUp ? divisor - 1 : 0;
                const int smallWidth = (width + rest) / divisor;
                const int smallHeight = (height + rest) / divisor;
                Canvas target(kP216, smallWidth, smallHeight);
                ASSERT_TRUE(CopyPlanes(source.Picture(), target.Picture()));
                EXPECT_TRUE(target.IsGuardWhole());
                // Works out the expected sample from a block of divisor rows and as many columns.
                // Places beyond the edge repeat the last row or column: with 61 columns and 16
                // results, the last block takes column 60 four times.
                auto average = [&](int plane, int x, int y, int columns) {
                    const int lastColumn = (plane == 0 ? width : (width + 1) / 2) - 1;
                    int sum = 0;
                    for (int row = 0; row < divisor; ++row)
                        for (int column = 0; column < columns; ++column)
                            sum += source.Sample(plane, std::min(x * columns + column, lastColumn),
                                                 std::min(y * divisor + row, height - 1));
                    // Half the count is added so that the division rounds, then 10 bits are lifted
                    // to 16. For 100, 101, 101 and 101 this is (403 + 2) / 4 = 101, stored as
                    // 6464.
                    return (sum + divisor * columns / 2) / (divisor * columns) << 6;
                };
                for (int y = 0; y < smallHeight; ++y)
                    for (int x = 0; x < smallWidth; ++x) {
                        ASSERT_EQ(target.Sample(0, x, y), average(0, x, y, divisor));
                        // P216 alternates Cb and Cr in its second plane, so even x is checked
                        // against plane 1 and odd x against plane 2, both at column x / 2.
                        ASSERT_EQ(target.Sample(1, x, y), average(1 + x % 2, x / 2, y, divisor));
                    }
            }
        }
}

// Narrow pictures, and those with an odd side, take another road than the rest.
TEST(PlanesTest, PackedPixelsShareTheirChroma) {
    for (const SampleOrder order : {SampleOrder::VUYA, SampleOrder::AYUV})
        for (const PictureFormat& planes : {kNV12, kI420})
            for (const int width : {14, 16, 31, 32, 50})
                for (const int height : {5, 6, 7, 8}) {
                    Canvas source({order, k444, 8, false, true}, width, height);
                    Canvas target(planes, width, height);
                    source.Randomize(uint32_t(width));
                    // Width 50 alone runs as interlaced, with all the heights, so both ways of
                    // pairing rows are met.
                    source.Picture().isInterlaced = width == 50;
                    ASSERT_TRUE(CopyPlanes(source.Picture(), target.Picture()));
                    EXPECT_TRUE(target.IsGuardWhole());
                    // Places of Y, Cb and Cr within the four components of a pixel, in this order.
                    const std::array places =
                        order == SampleOrder::VUYA ? std::array{2, 1, 0} : std::array{1, 2, 3};
                    // At an odd width or height the last column or row stands in for the missing
                    // one: with 31 columns, column 31 reads column 30.
                    const auto sample = [&](int component, int x, int y) {
                        return source.Sample(0,
                                             4 * std::min(x, width - 1) + places[size_t(component)],
                                             std::min(y, height - 1));
                    };
                    for (int y = 0; y < height; ++y)
                        for (int x = 0; x < width; ++x)
                            ASSERT_EQ(target.Sample(0, x, y), sample(0, x, y));
                    for (int y = 0; y < (height + 1) / 2; ++y)
                        for (int x = 0; x < (width + 1) / 2; ++x)
                            for (const int component : {1, 2}) {
                                // A row that is alone below the last four.
                                const bool isShared = height == 6 && y == 2;
                                const bool hasFields = source.Picture().isInterlaced && !isShared;
                                // With fields, chroma rows 0, 1, 2, 3 start at luma rows 0, 1, 4,
                                // 5 and take the row two below, which is of the same field. At
                                // height 6 the third chroma row would lack such a partner, so it
                                // averages rows 4 and 5 as in a progressive picture.
                                const int upper = hasFields ? y / 2 * 4 + y % 2 : 2 * y;
                                const int lower = upper + (hasFields ? 2 : 1);
                                // Starts at 2 so that the division of four samples by 4 rounds to
                                // the nearest.
                                int sum = 2;
                                // A partner below the picture is replaced by the upper row: at
                                // height 5, chroma row 2 counts row 4 twice.
                                for (const int row : {upper, lower < height ? lower : upper})
                                    sum += sample(component, 2 * x, row) +
                                           sample(component, 2 * x + 1, row);
                                const int found = planes == kNV12
                                                      ? target.Sample(1, 2 * x + component - 1, y)
                                                      : target.Sample(component, x, y);
                                ASSERT_EQ(found, sum / 4) << width << " x " << height;
                            }
                }
}

// Chroma rows of interlaced 4:2:0 belong to one field each.
TEST(PlanesTest, FieldsKeepTheirChroma) {
    Canvas source(kI420, 4, 8), target(kUYVY, 4, 8);
    // Chroma carries its own row number plus 100, so the target's first Cb of each row tells which
    // source row it came from.
    source.EachSample([](int plane, int, int y) { return plane == 0 ? y : 100 + y; });
    auto chromaRows = [&] {
        std::vector<int> rows;
        for (int y = 0; y < 8; ++y)
            rows.push_back(target.Sample(0, 0, y) - 100);
        return rows;
    };
    ASSERT_TRUE(CopyPlanes(source.Picture(), target.Picture()));
    EXPECT_EQ(chromaRows(), (std::vector<int>{0, 0, 1, 1, 2, 2, 3, 3}));
    // Now source rows 0 and 1 serve luma rows 0, 2 and 1, 3; taken as progressive, each would mix
    // the two fields.
    source.Picture().isInterlaced = true;
    ASSERT_TRUE(CopyPlanes(source.Picture(), target.Picture()));
    EXPECT_EQ(chromaRows(), (std::vector<int>{0, 1, 0, 1, 2, 3, 2, 3}));
    for (int y = 0; y < 8; ++y)
        EXPECT_EQ(target.Sample(0, 1, y), y);

    // Another matrix takes a part of each row's luma from its chroma.
    Canvas other(kI420, 4, 8);
    // The source is still interlaced. Even chroma rows hold 200 and belong to even luma rows, and
    // odd ones hold the neutral 128. So luma must change in even rows and stay 128 in odd ones,
    // while a progressive reading would change rows 0 and 1 together.
    source.EachSample([](int plane, int, int y) { return plane == 0 || y % 2 ? 128 : 200; });
    ASSERT_TRUE(ConvertPlanes(source.Picture(), {ColorMatrix::BT601}, other.Picture(),
                              {ColorMatrix::BT709}));
    for (int y = 0; y < 8; ++y)
        EXPECT_EQ(other.Sample(0, 0, y) == 128, y % 2 == 1) << y;
}

TEST(PlanesTest, RowsMayRunUpwards) {
    Canvas source(kI420, 9, 5), upright(kBGRA, 9, 5), turned(kBGRA, 9, 5);
    source.Randomize(9);
    const YCbCrCoding coding{ColorMatrix::BT709};
    ASSERT_TRUE(ConvertPlanes(source.Picture(), coding, upright.Picture(), {}));
    // This copies the description, not the pixels: it starts at the last row, 4, and steps
    // backwards through the memory of turned. Row y there must then equal row 4 - y of the upright
    // picture.
    PictureTarget bottomFirst = turned.Picture();
    bottomFirst.planes[0] += 4 * bottomFirst.rowSteps[0];
    bottomFirst.rowSteps[0] *= -1;
    ASSERT_TRUE(ConvertPlanes(source.Picture(), coding, bottomFirst, {}));
    for (int y = 0; y < 5; ++y)
        for (int at = 0; at < 36; ++at)
            ASSERT_EQ(turned.Sample(0, at, y), upright.Sample(0, at, 4 - y));
}

TEST(PlanesTest, RefusedPicturesStayUntouched) {
    const YCbCrCoding hd{ColorMatrix::BT709}, unknown{};
    // The change spoils only the description given to ConvertPlanes; the canvas keeps the right
    // one, so its samples can still be read. A refusal counts only if they all still hold the
    // guard value, which shows that the check comes before the first write.
    auto isRefused = [](const PictureTarget& source, const PictureFormat& format, int width,
                        int height, const YCbCrCoding& from, const YCbCrCoding& to, auto change) {
        Canvas target(format, width, height);
        PictureTarget changed = target.Picture();
        change(changed);
        const bool answer = ConvertPlanes(source, from, changed, to);
        const Bytes samples = target.Samples();
        return !answer &&
               std::count(samples.begin(), samples.end(), kGuard) == ptrdiff_t(samples.size());
    };
    auto keep = [](PictureTarget&) {};
    Canvas source(kI420, 16, 16);
    const PictureTarget& picture = source.Picture();
    EXPECT_TRUE(isRefused(picture, kBGRA, 16, 16, unknown, hd, keep));
    EXPECT_TRUE(isRefused(picture, kNV12, 16, 16, hd, unknown, keep));
    // Sizes that are neither equal nor reduced alike on both sides: one column too many, half the
    // width at full height, and 5 of 16, which isn't a half, a quarter or an eighth.
    EXPECT_TRUE(isRefused(picture, kNV12, 17, 16, hd, hd, keep));
    EXPECT_TRUE(isRefused(picture, kNV12, 8, 16, hd, hd, keep));
    EXPECT_TRUE(isRefused(picture, kNV12, 5, 5, hd, hd, keep));
    EXPECT_TRUE(isRefused(picture, kNV12, 16, 16, hd, hd,
                          [](PictureTarget& target) { target.planes[1] = nullptr; }));
    // A row of 16 luma bytes doesn't fit a step of 15; rows would overlap.
    EXPECT_TRUE(isRefused(picture, kNV12, 16, 16, hd, hd,
                          [](PictureTarget& target) { target.rowSteps[0] = 15; }));
    EXPECT_TRUE(isRefused(picture, kNV12, 16, 16, hd, hd,
                          [](PictureTarget& target) { target.format.chroma = kNone; }));
    EXPECT_TRUE(isRefused(picture, kNV12, 16, 16, hd, hd,
                          [](PictureTarget& target) { target.height = 0; }));
    Canvas colors(kBGRA, 16, 16);
    // CopyPlanes has no coding to go by, so it doesn't turn YCbCr into RGB.
    EXPECT_FALSE(CopyPlanes(source.Picture(), colors.Picture()));
}

// A smooth picture at any size, in layouts that FFmpeg's scaler has and hasn't.
TEST(ScalerTest, AnySizeAndLayout) {
    struct Case {
        PictureFormat from, to;
        int width, height;
    };
    const Case cases[] = {{kNV12, kNV12, 160, 90},  {kNV12, kP010, 240, 135},
                          {kP010, kNV12, 641, 359}, {kI420, kV210, 426, 240},
                          {kV210, kV210, 240, 180}, {Planar(k422, 10), kUYVY, 427, 180},
                          {kBGRA, kARGB16, 100, 50}};
    constexpr int kWidth = 320, kHeight = 180;
    // Lies between 20 and 180, clear of the ends of the range, and changes slowly, so that
    // different filters give nearly the same picture.
    auto value = [](double x, double y) {
        return 100 + 80 * std::sin(3 * x) * std::cos(2 * y + 1);
    };
    // One scaler goes through all the cases, so it must cope with formats and sizes that change
    // from call to call.
    Scaler scaler;
    for (const Case& each : cases) {
        // Through the planes, where samples have plain places.
        const PictureFormat planes = Planar(each.from.isRGB ? k444 : k422, 16, each.from.isRGB);
        // The target 160 wide gets a margin of 32, which makes its luma step 192, a multiple of
        // 32. The other widths keep 34 and so have steps that aren't.
        Canvas smooth(planes, kWidth, kHeight), source(each.from, kWidth, kHeight),
            target(each.to, each.width, each.height, each.width % 32 ? 34 : 32),
            result(planes, each.width, each.height);
        smooth.EachSample([&](int plane, int x, int y) {
            // Positions are taken at sample centres and as parts of the plane's own width, so
            // half-width chroma spans the same picture. Adding the plane's number to y gives each
            // plane a pattern of its own, and exchanged planes show up.
            const double width = plane && !each.from.isRGB ? kWidth / 2 : kWidth;
            return int(256 * value((x + 0.5) / width, (y + 0.5) / kHeight + plane));
        });
        ASSERT_TRUE(CopyPlanes(smooth.Picture(), source.Picture()));
        ASSERT_TRUE(scaler.Scale(source.Picture(), target.Picture()));
        EXPECT_TRUE(target.IsGuardWhole());
        ASSERT_TRUE(CopyPlanes(target.Picture(), result.Picture()));
        double largest = 0;
        for (int plane = 0; plane < 3; ++plane) {
            // Chroma rounds up at odd widths: 427 columns have 214.
            const int width = plane && !each.from.isRGB ? (each.width + 1) / 2 : each.width;
            // Four samples at each edge are left out, since there the result depends on how a
            // filter continues the picture beyond its border.
            for (int y = 4; y < each.height - 4; ++y)
                for (int x = 4; x < width - 4; ++x)
                    largest = std::max(largest, std::abs(result.Sample(plane, x, y) / 256.0 -
                                                         value((x + 0.5) / width,
                                                               (y + 0.5) / each.height + plane)));
        }
        // The difference is in steps of 8 bits, as the samples of 16 bits were divided by 256.
        EXPECT_LT(largest, 2.5) << each.width;
    }
    Canvas source(kNV12, 16, 16), target(kBGRA, 20, 20);
    // The scaler changes size and layout but refuses to go from YCbCr to RGB.
    EXPECT_FALSE(scaler.Scale(source.Picture(), target.Picture()));
}

} // namespace
