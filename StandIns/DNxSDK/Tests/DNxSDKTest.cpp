// Frames of every compression id: sizes, pictures in every layout, and what is refused.
#include <Calls/Calls.h>
#include <DNxSDK/DNxSDK.h>
#include <FFmpegBridge/Decoder.h>
#include <FFmpegBridge/Planes.h>
#include <TestFilms/MovingPicture.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>
#include <vector>

using namespace FFmpegBridge;
using namespace TestFilms;
using Bytes = std::vector<uint8_t>;

namespace {

constexpr YCbCrCoding kVideo{ColorMatrix::BT709, false};

struct Layout {
    DNX_ComponentType type;
    DNX_ComponentOrder order;
    PictureFormat format;
};
// The last two values are isRGB and hasAlpha.
constexpr PictureFormat Pairs(uint8_t bits) {
    return {SampleOrder::UYAVYA, ChromaSampling::Half422, bits, false, true};
}
// The order counts, as tests pick entries by index: 0 and 1 by the parity of an id, 4 for 16-bit
// BGRA.
constexpr Layout kLayouts[] = {
    {DNX_8_BITS, DNX_YUV, kUYVY},
    {DNX_10_BITS_PACKED, DNX_YUV, kV210},
    {DNX_8_BITS, DNX_BGRA, kBGRA},
    {DNX_8_BITS, DNX_ARGB, kARGB},
    {DNX_16_BITS, DNX_BGRA, kBGRA16},
    {DNX_8_BITS, DNX_YUVA_4224_INTERLEAVED, Pairs(8)},
    {DNX_16_BITS, DNX_YUVA_4224_INTERLEAVED, Pairs(16)},
};

// A picture in memory of its own.
struct Canvas {
    Canvas(const PictureFormat& format, int width, int height)
        : bytes(PictureBytes(format, width, height)),
          view(LayOutPicture(format, width, height, bytes.data())) {}

    // Must stay declared before view, whose planes point into it. Moving a canvas keeps the heap
    // block and so the view; a copy's view would still point at the source, so canvases are not to
    // be copied.
    Bytes bytes;
    PictureTarget view;
};

Canvas Draw(const PictureFormat& format, int width, int height) {
    // The film is drawn in one format and then converted, so all layouts show the same picture and
    // their likenesses can be compared.
    const Picture film = DrawMovingPicture(
        {.format = PlanarYCbCr(ChromaSampling::Half422, 10), .width = width, .height = height}, 3);
    Canvas canvas(format, width, height);
    EXPECT_TRUE(ConvertPlanes(film.view, kVideo, canvas.view, kVideo));
    return canvas;
}

// In dB, of 8-bit 4:4:4 samples, without alpha.
double Likeness(const PictureView& a, const PictureView& b) {
    const PictureFormat planes = PlanarYCbCr(ChromaSampling::Full444, 8);
    // Both canvases take b's size, so an original passed as a is brought down to the size of a
    // reduced picture before they are compared.
    Canvas first(planes, b.width, b.height), second(planes, b.width, b.height);
    EXPECT_TRUE(ConvertPlanes(a, kVideo, first.view, kVideo));
    EXPECT_TRUE(ConvertPlanes(b, kVideo, second.view, kVideo));
    double sum = 0;
    for (size_t i = 0; i < first.bytes.size(); ++i)
        sum += std::pow(first.bytes[i] - second.bytes[i], 2);
    // The peak is 255, so 50 dB allow a mean squared error of about 0.65 and 36 dB one of about
    // 16. The floor of 1e-9 keeps equal pictures from dividing by zero.
    return 10 * std::log10(255 * 255 * double(first.bytes.size()) / std::max(sum, 1e-9));
}

DNX_CompressedFormat FormatOf(DNX_CompressionID_t id, int width, int height) {
    DNX_CompressedFormat format;
    format.compressionID = id;
    format.width = width;
    format.height = height;
    return format;
}

// The levels keep their defaults, the ones FindRawLayout accepts. The row length must agree with
// that of a Canvas, whose bytes go to the library as they are.
DNX_RawFormat RawOf(const Layout& layout, int width) {
    DNX_RawFormat raw;
    raw.compType = layout.type;
    raw.compOrder = layout.order;
    raw.rowBytes = int32_t(SizeOfPlane(layout.format, width, 1, 0).rowBytes);
    return raw;
}

Bytes Encode(const DNX_CompressedFormat& format, const Layout& layout, const Canvas& picture) {
    const DNX_RawFormat raw = RawOf(layout, format.width);
    DNX_EncodeOptions options;
    options.threadCount = 2;
    DNX_Encoder* encoder = nullptr;
    EXPECT_EQ(DNX_CreateEncoder(&format, &raw, &options, &encoder), DNX_NO_ERROR);
    // Sized for the largest frame, then cut to the bytes written, since coded alpha varies in
    // length.
    Bytes frame(DNX_GetCompressedBufferSize(&format));
    uint32_t size = 0;
    EXPECT_EQ(DNX_EncodeFrame(encoder, picture.bytes.data(), frame.data(),
                              uint32_t(picture.bytes.size()), uint32_t(frame.size()), &size),
              DNX_NO_ERROR);
    DNX_DeleteEncoder(encoder);
    frame.resize(size);
    return frame;
}

Canvas Decode(const DNX_CompressedFormat& format, const Layout& layout, const Bytes& frame,
              int resolution = 1, bool decodesAlpha = false) {
    // The compressed format keeps the full size while the raw rows and the canvas take the reduced
    // one, rounded down: 730 by 489 at resolution 4 gives 182 by 122.
    const int width = format.width / resolution, height = format.height / resolution;
    const DNX_RawFormat raw = RawOf(layout, width);
    DNX_DecodeOptions options;
    options.decodeResolution = resolution;
    options.decodeAlpha = decodesAlpha;
    DNX_Decoder* decoder = nullptr;
    EXPECT_EQ(DNX_CreateDecoder(&format, &raw, &options, &decoder), DNX_NO_ERROR);
    Canvas picture(layout.format, width, height);
    EXPECT_EQ(DNX_DecodeFrame(decoder, frame.data(), picture.bytes.data(), uint32_t(frame.size()),
                              uint32_t(picture.bytes.size())),
              DNX_NO_ERROR);
    DNX_DeleteDecoder(decoder);
    return picture;
}

struct IdCase {
    DNX_CompressionID_t id;
    // The width found in the frame itself. Thin ids store three quarters of the raster, 1440 for
    // 1920 or 960 for 1280, and have to reach 45 dB instead of 50.
    int width, height, codedWidth;
    uint32_t frameBytes;
    double likeness; // at least
};
constexpr IdCase kIds[] = {
    {1235, 1920, 1080, 1920, 917504, 50},  {1237, 1920, 1080, 1920, 606208, 50},
    {1238, 1920, 1080, 1920, 917504, 50},  {1241, 1920, 1080, 1920, 917504, 50},
    {1242, 1920, 1080, 1920, 606208, 50},  {1243, 1920, 1080, 1920, 917504, 50},
    {1244, 1920, 1080, 1440, 606208, 45},  {1250, 1280, 720, 1280, 458752, 50},
    {1251, 1280, 720, 1280, 458752, 50},   {1252, 1280, 720, 1280, 303104, 50},
    {1253, 1920, 1080, 1920, 188416, 40},  {1258, 1280, 720, 960, 212992, 45},
    {1259, 1920, 1080, 1440, 417792, 45},  {1260, 1920, 1080, 1440, 835584, 45},
    {1270, 1914, 1077, 1914, 1835008, 50}, {1271, 1914, 1077, 1914, 917504, 50},
    {1272, 1915, 1077, 1915, 917504, 50},  {1273, 257, 121, 257, 8192, 40},
    {1274, 256, 120, 256, 8192, 40},       {1272, 256, 2160, 256, 241664, 50}, // a longer header
};

class DNxSDK : public testing::Test {
protected:
    DNxSDK() { DNX_Initialize(); }
    // Runs after the test's own objects are gone, so an encoder that was never deleted still
    // counts as alive here and fails the test.
    ~DNxSDK() override {
        DNX_Finalize();
        EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
    }
};

} // namespace

TEST_F(DNxSDK, EveryIdHasItsSizeAndPicture) {
    for (const IdCase& c : kIds) {
        SCOPED_TRACE(c.id);
        const DNX_CompressedFormat format = FormatOf(c.id, c.width, c.height);
        EXPECT_EQ(DNX_GetCompressedBufferSize(&format), c.frameBytes);
        // Even ids get 8-bit UYVY and odd ones 10-bit V210, which covers both depths without
        // trying each pair.
        const Layout& layout = kLayouts[c.id % 2];
        const Canvas picture = Draw(layout.format, c.width, c.height);
        const Bytes frame = Encode(format, layout, picture);
        ASSERT_EQ(frame.size(), c.frameBytes);

        // A second opinion from FFmpeg's decoder, so that an error shared by the library's encoder
        // and decoder can't cancel itself out. With one thread there is no frame delay, and the
        // picture is there right after Send.
        const auto witness = Decoder::Open({.codec = "dnxhd", .threads = 1});
        ASSERT_TRUE(witness->Send(frame));
        const auto seen = witness->Receive();
        ASSERT_TRUE(seen);
        EXPECT_EQ(seen->view.width, c.codedWidth);
        EXPECT_EQ(seen->view.height, c.height);
        const double ours = Likeness(picture.view, Decode(format, layout, frame).view);
        EXPECT_GT(ours, c.likeness);
        // The witness shows a thin frame at its coded width, so just frames of full width are
        // compared with the original here.
        if (c.codedWidth == c.width) {
            EXPECT_GT(Likeness(picture.view, seen->view), c.likeness);
        }
    }
}

TEST_F(DNxSDK, EveryLayoutAtEverySize) {
    for (const DNX_CompressionID_t id : {1270, 1271, 1272}) {
        // Neither side is a multiple of 16, so the last macroblocks are partly outside the
        // picture.
        const DNX_CompressedFormat format = FormatOf(id, 730, 489);
        for (const Layout& layout : kLayouts) {
            SCOPED_TRACE(testing::Message() << id << ": " << layout.type << ", " << layout.order);
            const Canvas picture = Draw(layout.format, format.width, format.height);
            const Bytes frame = Encode(format, layout, picture);
            // Colours are sharper than the chroma of 4:2:2.
            EXPECT_GT(Likeness(picture.view, Decode(format, layout, frame).view), 36);
            // True for UYVY, V210 and the two 8-bit RGB layouts. BGRA16 fails by its depth, both
            // UYAVYA layouts by having alpha without being RGB.
            const bool isReducible =
                layout.format.bits <= 10 && !(layout.format.hasAlpha && !layout.format.isRGB);
            for (const int resolution : {2, 4}) {
                if (!isReducible)
                    continue;
                const Canvas reduced = Decode(format, layout, frame, resolution);
                EXPECT_GT(Likeness(picture.view, reduced.view), 36) << resolution;
            }
        }
    }
}

// libavcodec's encoder doesn't write id 1256, whose frames are those of 1270 but for the header.
TEST_F(DNxSDK, ReadsFullChromaHD) {
    const Layout& layout = kLayouts[4];
    const Canvas picture = Draw(layout.format, 1920, 1080);
    Bytes frame = Encode(FormatOf(1270, 1920, 1080), layout, picture);
    constexpr uint8_t kOlderHeader = 2;
    frame[4] = kOlderHeader;
    // The id is big-endian at 0x28 to 0x2B and its upper half is zero already. 1256 is 0x04E8, so
    // these two bytes become 0x04 and 0xE8.
    frame[0x2A] = 1256 >> 8;
    frame[0x2B] = 1256 & 0xFF;
    EXPECT_GT(Likeness(picture.view, Decode(FormatOf(1256, 1920, 1080), layout, frame).view), 50);
}

TEST_F(DNxSDK, AlphaTravelsExactly) {
    constexpr int kWidth = 301, kHeight = 121, kSamples = kWidth * kHeight;
    std::mt19937 random(3);
    // The first pair fixes the type of the list, and the other lambdas convert to its
    // std::function.
    const auto kinds = {
        std::pair{"opaque", std::function([&](int) { return 0xFFFF; })},
        {"noise", [&](int) { return int(random() & 0xFFFF); }},
        {"runs", [&](int i) { return i / 7 % 3 == 0 ? i : i / 50 * 777; }},
    };
    for (const Layout& layout : kLayouts) {
        if (!layout.format.hasAlpha)
            continue;
        DNX_CompressedFormat format = FormatOf(1271, kWidth, kHeight);
        // Asked before alphaPresence is set, so this is the colour part alone; what a frame has
        // beyond it is alpha.
        const size_t colorBytes = DNX_GetCompressedBufferSize(&format);
        format.alphaPresence = 1;
        for (const auto& [name, sample] : kinds) {
            SCOPED_TRACE(testing::Message() << layout.type << ", " << layout.order << ": " << name);
            // Shares isRGB with the layout, because CopyPlanes is given no colour coding to
            // convert by.
            Canvas alpha(
                {SampleOrder::Planar, ChromaSampling::Full444, 16, layout.format.isRGB, true},
                kWidth, kHeight);
            auto* const samples = reinterpret_cast<uint16_t*>(alpha.view.planes[3]);
            for (int i = 0; i < kSamples; ++i)
                samples[i] = uint16_t(sample(i));
            Canvas picture(layout.format, kWidth, kHeight);
            ASSERT_TRUE(CopyPlanes(alpha.view, picture.view));

            const Bytes frame = Encode(format, layout, picture);
            const auto alphaOf = [&](const Canvas& from) {
                Canvas planes(alpha.view.format, kWidth, kHeight);
                EXPECT_TRUE(CopyPlanes(from.view, planes.view));
                // Read as one run of two bytes a sample, 72842 in all, so the rows of this plane
                // must follow each other without gaps.
                const uint8_t* const first = planes.view.planes[3];
                return Bytes(first, first + 2 * kSamples);
            };
            // Compared with the alpha read back from the picture, not with the samples drawn,
            // since 8-bit layouts have already dropped their lower bits.
            EXPECT_EQ(alphaOf(Decode(format, layout, frame, 1, true)), alphaOf(picture));
            // A decoder not asked for alpha leaves the picture opaque, even when the frame carries
            // some.
            EXPECT_EQ(alphaOf(Decode(format, layout, frame)), Bytes(2 * kSamples, 0xFF));
            // Full opacity costs no bytes: the frame is as long as one without alpha.
            if (std::string_view(name) == "opaque") {
                EXPECT_EQ(frame.size(), colorBytes);
            }
            // The lengths by which readers know the alpha of older files.
            for (const size_t older : {colorBytes, size_t(kSamples), size_t(kSamples * 10 / 8)}) {
                // Besides the colour size these are one byte a sample, 36421, and ten bits a
                // sample, 45526 after rounding down.
                EXPECT_NE(frame.size() - colorBytes, older);
                EXPECT_NE(frame.size() - colorBytes, older + 4);
            }
        }
    }
}

TEST_F(DNxSDK, RefusesWhatItCannotServe) {
    const Layout& layout = kLayouts[0];
    const DNX_CompressedFormat format = FormatOf(1274, 300, 130);
    const Canvas picture = Draw(layout.format, format.width, format.height);
    const Bytes frame = Encode(format, layout, picture);
    const DNX_RawFormat raw = RawOf(layout, format.width);
    const DNX_EncodeOptions encodeOptions;
    const DNX_DecodeOptions options;

    DNX_Encoder* encoder = nullptr;
    // 1256 can be read but not written, 1238 gets a raster that isn't its own, and 1274 a width of
    // 255.
    for (const auto& unknown : {FormatOf(1256, 1920, 1080), FormatOf(1236, 1920, 1080),
                                FormatOf(1238, 1280, 720), FormatOf(1274, 255, 130)})
        EXPECT_EQ(DNX_CreateEncoder(&unknown, &raw, &encodeOptions, &encoder), DNX_UNSUPPORTED);

    DNX_Decoder* decoder = nullptr;
    ASSERT_EQ(DNX_CreateDecoder(&format, &raw, &options, &decoder), DNX_NO_ERROR);
    DNX_DecodeOptions odd;
    odd.decodeResolution = 3;
    // The refusal must leave the decoder as it was, since the calls below go on using it.
    EXPECT_EQ(DNX_ConfigureDecoder(&format, &raw, &odd, decoder), DNX_UNSUPPORTED);

    // A fill that shows whether a refused call wrote anything into the picture.
    Bytes output(picture.bytes.size(), 0xCD);
    const Bytes untouched = output;
    const auto decode = [&](const Bytes& bytes, size_t room) {
        return DNX_DecodeFrame(decoder, bytes.data(), output.data(), uint32_t(bytes.size()),
                               uint32_t(room));
    };
    EXPECT_EQ(decode(frame, output.size() - 1), DNX_BUFFER_TOO_SMALL);
    struct Damage {
        const char* name;
        size_t position;
        uint8_t value;
    };
    // A zero at 2 leaves a header length of at most 255, under the 640 required. 0x7F turns the
    // width 300, 0x012C, into 32556, and 0xF9 turns id 1274 into 1273.
    for (const auto& [name, position, value] : {Damage{"no frame", 2, 0},
                                                {"a larger picture", 0x1A, 0x7F},
                                                {"another id", 0x2B, 0xF9},
                                                {"scan index", 0x171, 0xFF}}) {
        // A fresh copy each time, so that one damage is tested at a time.
        Bytes damaged = frame;
        damaged[position] = value;
        EXPECT_EQ(decode(damaged, output.size()), DNX_DAMAGED_FRAME) << name;
    }
    // 43 bytes end just before the last byte of the id, 639 miss the least header by one, and 640
    // hold no more than that header.
    for (const size_t size : {0, 43, 639, 640, 8191})
        EXPECT_EQ(decode({frame.begin(), frame.begin() + long(size)}, output.size()),
                  size == 0 ? DNX_INVALID_ARGUMENT : DNX_DAMAGED_FRAME)
            << size;
    // Has to come before the last decode, which does write the picture and shows that the decoder
    // survived the refusals.
    EXPECT_EQ(output, untouched);
    EXPECT_EQ(decode(frame, output.size()), DNX_NO_ERROR);
    DNX_DeleteDecoder(decoder);
}
