/*
 * Tests the Hap decompressor as a whole, from the bytes of a frame to BGRA pixels. Where FFmpeg
 * can decode the same frame, its picture is the measure, within limits for rounding. Other frames
 * are put together from small blocks whose pixels are known, which also shows what must stay
 * untouched around the picture. The remaining tests damage frames or arguments and expect either a
 * complete picture or a failure that changes nothing.
 */
#include "CodecTest.h"
#include "FailureTraces.h"

#include <Samples/FFmpegCodec.h>
#include <Samples/MovingPicture.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <map>
#include <random>

using namespace Samples;
using namespace Wendrix;
using quonmediatypes::kPixelFormat_bgra;

namespace {

class HapCodec : public CodecTest {
protected:
    CodecErrorType Decode(const Bytes& frame, int width, int height, const Picture& pixels) {
        return Decompress(*mDecompressor, frame, width, height, kPixelFormat_bgra, pixels);
    }

    // FFmpeg chooses the texture format by the tag.
    void ExpectFFmpegsPicture(const Bytes& frame, uint32_t tag, double mean, int maximum) {
        const Picture pixels(kPixelFormat_bgra, kFilmWidth, kFilmHeight);
        ASSERT_EQ(Decode(frame, kFilmWidth, kFilmHeight, pixels), CodecErrorType::None);
        const Bytes actual = pixels.Contents();
        const Bytes expected =
            FromFFmpeg(
                FFmpegDecoder(
                    {.codec = "hap", .codecTag = tag, .width = kFilmWidth, .height = kFilmHeight})
                    .Decode(frame))
                .Contents();
        int64_t sum = 0;
        int largest = 0;
        for (size_t i = 0; i < expected.size(); ++i) {
            const int difference = std::abs(actual[i] - expected[i]);
            sum += difference;
            largest = std::max(largest, difference);
        }
        // The mean finds a small error spread over the picture, the maximum a large one in a few
        // pixels. Alpha counts like the colours.
        EXPECT_LT(double(sum) / double(expected.size()), mean);
        EXPECT_LE(largest, maximum);
    }

    static constexpr int kFilmWidth = 320, kFilmHeight = 240;
    std::shared_ptr<DecompressorBase> mDecompressor = MakeDecompressor(CodecType::Hap);
};

// The inner copy returns the place behind the first part, where the second one goes.
Bytes operator+(const Bytes& first, const Bytes& second) {
    Bytes all(first.size() + second.size());
    std::copy(second.begin(), second.end(), std::copy(first.begin(), first.end(), all.begin()));
    return all;
}

// Writes the short header, so the payload needs 1 to 0xFFFFFF bytes: a size of 0 would announce a
// long header.
Bytes Section(uint8_t type, const Bytes& payload) {
    const auto size = uint32_t(payload.size());
    return Bytes{uint8_t(size), uint8_t(size >> 8), uint8_t(size >> 16), type} + payload;
}

// One colour for all pixels of a block, in 5, 6 and 5 bits.
Bytes PlainDXT1(uint16_t color, uint8_t indices = 0) {
    return {uint8_t(color), uint8_t(color >> 8),
            uint8_t(color), uint8_t(color >> 8),
            indices,        indices,
            indices,        indices};
}

// Needs 2 x 2 blocks, with those on the right and below cut. Of the last block only 2 x 1 pixels
// show.
constexpr int kWidth = 6, kHeight = 5;

// Red, green, blue and the black of a three-colour block.
Bytes FourColors() {
    // The blocks go from left to right, then down. The last one has white endpoints, so it turns
    // black only if index 3 is understood.
    return PlainDXT1(0xF800) + PlainDXT1(0x07E0) + PlainDXT1(0x001F) + PlainDXT1(0xFFFF, 0xFF);
}
// Alpha 0, 255, 16 and 32.
Bytes FourAlphas() {
    // The endpoints 9 and 9 choose the mode in which index 6 means 0 and index 7 means 255. The
    // bytes B6 6D DB, twice, are the bits 110 sixteen times, so index 6 throughout; six bytes of
    // 255 are index 7. The other two blocks use index 0, their first endpoint.
    return Bytes{9, 9, 0xB6, 0x6D, 0xDB, 0xB6, 0x6D, 0xDB} +
           Bytes{9, 9, 255, 255, 255, 255, 255, 255} + Bytes{16, 0, 0, 0, 0, 0, 0, 0} +
           Bytes{32, 0, 0, 0, 0, 0, 0, 0};
}

} // namespace

TEST_F(HapCodec, RegistersItself) {
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::HapCodec"), 4u);
}

TEST_F(HapCodec, OffersOnlyBGRA) {
    ASSERT_TRUE(mDecompressor);
    EXPECT_EQ(mDecompressor->GetCodecVendor(), CodecVendor::Software);
    EXPECT_FALSE(CodecFactory::IsCompressorAvailable(CodecType::Hap));
    // The one output expected below must have the size given here.
    EXPECT_EQ(mDecompressor->BeginDecompression(kWidth, kHeight, {}, {}, {}), CodecErrorType::None);
    DecompressorOutputs outputs;
    PixelFormats formats;
    EXPECT_EQ(mDecompressor->GetSupportedOutputs(outputs), CodecErrorType::None);
    EXPECT_EQ(mDecompressor->GetSupportedPixelFormats(formats), CodecErrorType::None);
    ASSERT_EQ(outputs.size(), 1u);
    EXPECT_EQ(outputs[0].width, kWidth);
    EXPECT_EQ(outputs[0].height, kHeight);
    EXPECT_EQ(outputs[0].format, kPixelFormat_bgra);
    EXPECT_EQ(formats, PixelFormats{kPixelFormat_bgra});
    mDecompressor->EndDecompression();
}

TEST_F(HapCodec, DecodesWhatFFmpegWrites) {
    const std::vector<Picture> source = DrawFilm(1, kFilmWidth, kFilmHeight);
    // Gives the film an alpha that changes in both directions and wraps at 256, so that the alpha
    // format has more than one value to carry.
    for (int y = 0; y < kFilmHeight; ++y)
        for (int x = 0; x < kFilmWidth; ++x)
            source[0].Row(y)[4 * x + 3] = uint8_t(x + 2 * y);
    // Hap Q has the wider limits: its pixels are converted from YCoCg after the blocks are
    // decoded, which adds rounding.
    const struct {
        std::map<std::string, std::string> options;
        uint32_t tag;
        double mean;
        int maximum;
    } cases[] = {
        {{{"format", "hap"}}, ContainerTag("Hap1"), 0.5, 1},
        {{{"format", "hap"}, {"compressor", "none"}}, ContainerTag("Hap1"), 0.5, 1},
        {{{"format", "hap_alpha"}, {"chunks", "4"}}, ContainerTag("Hap5"), 0.5, 1},
        {{{"format", "hap_q"}, {"chunks", "4"}}, ContainerTag("HapY"), 1, 4},
        {{{"format", "hap_q"}, {"compressor", "none"}}, ContainerTag("HapY"), 1, 4},
    };
    for (const auto& [options, tag, mean, maximum] : cases) {
        SCOPED_TRACE(testing::PrintToString(options));
        ExpectFFmpegsPicture(EncodeFilm(source, "hap", "rgba", options).front(), tag, mean,
                             maximum);
    }
}

// FFmpeg's own frames have scale 1 alone.
TEST_F(HapCodec, ScaledChromaIsFFmpegsToo) {
    std::mt19937 random(13);
    for (const int scale : {1, 2, 4}) {
        SCOPED_TRACE(scale);
        // One byte per pixel is right for this format: 80 x 60 blocks of 16 bytes are 76800, as
        // are 320 x 240 pixels.
        Bytes texture(kFilmWidth * kFilmHeight);
        for (uint8_t& byte : texture)
            byte = uint8_t(random());
        for (auto block = texture.begin(); block != texture.end(); block += 16) {
            // Luma falls, so that it has eight values by every decoder's rules.
            block[0] |= 0x80;
            block[1] &= 0x7F;
            // Bytes 8 and 10 are the low bytes of the two colour endpoints, and their low five
            // bits, the blue field, hold the scale less one: 0, 1 and 3 for 1, 2 and 4. The other
            // bits stay random.
            for (const int endpoint : {8, 10})
                block[endpoint] = uint8_t((block[endpoint] & 0xE0) | (scale - 1));
        }
        ExpectFFmpegsPicture(Section(0xAF, texture), ContainerTag("HapY"), 1, 4);
    }
}

TEST_F(HapCodec, WritesThePictureAndNothingElse) {
    const Bytes colors = Section(0xAB, FourColors());
    // A second texture matters only if it is an alpha texture. The last case has a second one of
    // type 0xAB with a single byte, too short for any block, and the picture must still come out
    // opaque.
    const struct {
        const char* name;
        Bytes frame;
        int alpha[4];
    } cases[] = {
        {"opaque", colors, {255, 255, 255, 255}},
        {"alpha texture", Section(0x0D, colors + Section(0xA1, FourAlphas())), {0, 255, 16, 32}},
        {"another second texture",
         Section(0x0D, colors + Section(0xAB, {1})),
         {255, 255, 255, 255}},
    };
    // In the order of memory, blue first, so red is {0, 0, 255}.
    constexpr uint8_t kColors[4][3] = {{0, 0, 255}, {0, 255, 0}, {255, 0, 0}, {0, 0, 0}};
    for (const auto& [name, frame, alpha] : cases) {
        SCOPED_TRACE(name);
        // The first rows in memory are the lowest ones.
        constexpr int kAbove = 2, kBeside = 3;
        // Larger than the decoded picture by two rows and three columns. The loops visit these as
        // well, from y = -2, and expect the fill 0xCD there.
        const Picture pixels(kPixelFormat_bgra, kWidth + kBeside, kHeight + kAbove);
        ASSERT_EQ(Decode(frame, kWidth, kHeight, pixels), CodecErrorType::None);
        for (int y = -kAbove; y < kHeight; ++y)
            for (int x = 0; x < kWidth + kBeside; ++x) {
                uint8_t expected[4] = {0xCD, 0xCD, 0xCD, 0xCD};
                if (x < kWidth && y >= 0) {
                    // Two blocks make a row: pixel (5, 4) lies in block 4 / 4 * 2 + 5 / 4 = 3, the
                    // black one.
                    const int block = y / 4 * 2 + x / 4;
                    std::copy_n(kColors[block], 3, expected);
                    expected[3] = uint8_t(alpha[block]);
                }
                EXPECT_EQ(std::memcmp(pixels.Row(kAbove + y) + 4 * x, expected, 4), 0)
                    << x << ", " << y;
            }
    }

    // The smallest picture still has a whole block.
    const Picture one(kPixelFormat_bgra, 1, 1);
    // A DXT5 block is 8 bytes of alpha and 8 of colour. With index 0 everywhere the alpha is the
    // first endpoint, 77.
    EXPECT_EQ(Decode(Section(0xAE, Bytes{77, 0, 0, 0, 0, 0, 0, 0} + PlainDXT1(0x001F)), 1, 1, one),
              CodecErrorType::None);
    EXPECT_EQ(one.Contents(), (Bytes{255, 0, 0, 77}));
}

TEST_F(HapCodec, AFailureLeavesThePixelsAlone) {
    const Bytes colors = FourColors(), alphas = FourAlphas();
    const Bytes fewColors(colors.begin(), colors.end() - 1),
        fewAlphas(alphas.begin(), alphas.end() - 1);
    // Most cases keep the size that fits the pixels, so the frame alone is at fault. The damaged
    // second texture has a snappy length that never ends, behind good colours, which must not
    // reach the pixels either. Too much data is refused like too little: 4 x 5 pixels need 2
    // blocks, 16 bytes, but the frame for the wider picture has 32.
    const struct {
        const char* name;
        Bytes frame;
        int width = kWidth, height = kHeight;
    } cases[] = {
        {"no frame", {}},
        {"short texture", Section(0xAB, fewColors)},
        {"short alpha texture", Section(0x0D, Section(0xAB, colors) + Section(0xA1, fewAlphas))},
        {"damaged second texture",
         Section(0x0D, Section(0xAB, colors) + Section(0xBB, {255, 255}))},
        {"alpha alone", Section(0xA1, alphas)},
        {"no texture", Section(0x0D, {0, 0, 0, 0})},
        {"texture larger than the picture", Section(0xAB, Bytes(4 * kWidth * kHeight + 1))},
        {"texture of a wider picture", Section(0xAB, colors), 4, kHeight},
        {"picture larger than the buffer", Section(0xAB, Bytes(1000)), kWidth + 1},
        {"no width", Section(0xAB, colors), 0},
        {"negative height", Section(0xAB, colors), kWidth, -kHeight},
        {"huge", Section(0xAB, colors), 0x7FFFFFFF, 0x7FFFFFFF},
    };
    const Picture pixels(kPixelFormat_bgra, kWidth, kHeight);
    const Bytes before = pixels.Contents();
    FailureTraces traces;
    // Each failure must leave one trace, not one for every function it passes through.
    for (const auto& [name, frame, width, height] : cases) {
        EXPECT_EQ(Decode(frame, width, height, pixels), CodecErrorType::Failed) << name;
        EXPECT_EQ(pixels.Contents(), before) << name;
        EXPECT_THAT(traces.Take(), testing::SizeIs(1)) << name;
    }

    const Bytes frame = Section(0xAB, colors);
    KPixHand handle = pixels.Handle(), none = nullptr;
    // From here the frame is good and one argument at a time is wrong: the data, the output or the
    // pixel format.
    const auto decode = [&](const void* data, quonmediatypes::PixelFormat format,
                            KPixHand& output) {
        return mDecompressor->DecompressPixels(data, frame.size(), kWidth, kHeight, format, output,
                                               {});
    };
    EXPECT_EQ(decode(nullptr, kPixelFormat_bgra, handle), CodecErrorType::Failed);
    EXPECT_EQ(decode(frame.data(), kPixelFormat_bgra, none), CodecErrorType::Failed);
    EXPECT_EQ(decode(frame.data(), quonmediatypes::kPixelFormat_argb, handle),
              CodecErrorType::Failed);
    EXPECT_EQ(decode(frame.data(), quonmediatypes::kPixelFormat_BGra, handle),
              CodecErrorType::Failed);
    EXPECT_EQ(pixels.Contents(), before);
}

// Success means a whole picture from the frame alone, whatever the buffers held before.
TEST_F(HapCodec, DamagedFramesGiveAPictureOrAFailure) {
    constexpr int width = 32, height = 16;
    std::mt19937 random(11);
    for (const char* format : {"hap", "hap_q", "hap_alpha"}) {
        const Bytes frame = EncodeFilm(DrawFilm(1, width, height), "hap", "rgba",
                                       {{"format", format}, {"chunks", "2"}})
                                .front();
        // A frame is a section itself, so it goes into the container as it is. The alpha texture
        // has 8 bytes for each of 8 x 4 blocks.
        const Bytes container = Section(0x0D, frame + Section(0xA1, Bytes(8 * 8 * 4, 0x5A)));
        for (int i = 0; i < 3000; ++i) {
            Bytes damaged = i % 2 ? frame : container;
            // Changes one to three bytes. In two of three rounds they are among the first 40,
            // where headers and tables stand; a place chosen from the whole frame would mostly hit
            // texture data.
            for (int changes = 1 + int(random() % 3); changes > 0; --changes)
                damaged[random() % (i % 3 ? 40 : damaged.size())] = uint8_t(random());
            // Every fifth round cuts the frame as well, perhaps down to nothing.
            if (i % 5 == 0)
                damaged.resize(random() % damaged.size());
            // One buffer starts with zeros, the other with 255, so a pixel that was never written
            // differs between them.
            const Picture first(kPixelFormat_bgra, width, height, 0),
                second(kPixelFormat_bgra, width, height, 255);
            const CodecErrorType answer = Decode(damaged, width, height, first);
            ASSERT_EQ(Decode(damaged, width, height, second), answer);
            if (answer == CodecErrorType::None)
                ASSERT_EQ(first.Contents(), second.Contents());
            else
                ASSERT_EQ(first.Contents(), Bytes(first.Size(), 0));
        }
    }
}
