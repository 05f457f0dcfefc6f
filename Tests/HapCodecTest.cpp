/*
 * Checks the Hap decoder with frames written by FFmpeg, frames built by hand and frames damaged at
 * random. The helpers build a frame from the inside out: blocks of one colour or alpha are joined
 * by operator+ and wrapped by Section, which can be nested. The tests share one rule: decoding
 * either fills the whole picture and touches nothing beside it, or fails and leaves the buffer as
 * it was. FFmpeg has to be installed.
 */
#include "CodecTest.h"

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <random>

using namespace Wendrix;
using quonmediatypes::kPixelFormat_bgra;

namespace {

class HapCodec : public CodecTest {
protected:
    CodecErrorType Decode(const Bytes& frame, int width, int height, const HostPixels& pixels) {
        return Decompress(*mDecompressor, frame, width, height, kPixelFormat_bgra, pixels);
    }

    std::shared_ptr<DecompressorBase> mDecompressor = MakeDecompressor(CodecType::Hap);
};

Bytes operator+(const Bytes& first, const Bytes& second) {
    Bytes all(first.size() + second.size());
    std::copy(second.begin(), second.end(), std::copy(first.begin(), first.end(), all.begin()));
    return all;
}

// The header is the payload's size in three bytes, lowest first, then the type. Four DXT1 blocks
// are 32 bytes, so 32, 0, 0 and the type precede them. A payload has to stay below 16 MiB to fit.
Bytes Section(uint8_t type, const Bytes& payload) {
    const auto size = uint32_t(payload.size());
    return Bytes{uint8_t(size), uint8_t(size >> 8), uint8_t(size >> 16), type} + payload;
}

// One colour for all pixels of a block, in 5, 6 and 5 bits.
Bytes PlainDXT1(uint16_t color, uint8_t indices = 0) {
    // Both end colours are the same, which makes it a three-colour block: index 0 is the colour
    // itself and index 3 is black. Indices of 0xFF therefore give black, whatever the colour.
    return {uint8_t(color), uint8_t(color >> 8),
            uint8_t(color), uint8_t(color >> 8),
            indices,        indices,
            indices,        indices};
}

// Neither is a multiple of 4, so there are two by two blocks, and those at the right and bottom
// are cut: 4 + 2 columns, 4 + 1 rows.
constexpr int kWidth = 6, kHeight = 5;

// Red, green, blue and the black of a three-colour block.
Bytes FourColors() {
    return PlainDXT1(0xF800) + PlainDXT1(0x07E0) + PlainDXT1(0x001F) + PlainDXT1(0xFFFF, 0xFF);
}
// Alpha 0, 255, 16 and 32.
Bytes FourAlphas() {
    // With equal end values, here 9 and 9, DXT5 alpha also offers 0 and 255, which the first two
    // blocks use. The other two use their first end value.
    return Bytes{9, 9, 0xB6, 0x6D, 0xDB, 0xB6, 0x6D, 0xDB} +
           Bytes{9, 9, 255, 255, 255, 255, 255, 255} + Bytes{16, 0, 0, 0, 0, 0, 0, 0} +
           Bytes{32, 0, 0, 0, 0, 0, 0, 0};
}

} // namespace

TEST_F(HapCodec, OffersOnlyBGRA) {
    ASSERT_TRUE(mDecompressor);
    EXPECT_EQ(mDecompressor->GetCodecVendor(), CodecVendor::Software);
    EXPECT_FALSE(CodecFactory::IsCompressorAvailable(CodecType::Hap));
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
    // mean and maximum are the differences allowed per byte, on average and at worst.
    const struct {
        const char* options;
        double mean;
        int maximum;
    } cases[] = {
        {"-format hap", 0.5, 1},
        {"-format hap -compressor none", 0.5, 1},
        {"-format hap_alpha -chunks 4", 0.5, 1},
        {"-format hap_alpha", 0.5, 1},
        // Between two colours FFmpeg takes thirds where we take quarters, and it fills their low
        // bits.
        {"-format hap_q -chunks 4", 3, 28},
        {"-format hap_q -compressor none", 3, 28},
    };
    constexpr int width = 320, height = 240;
    std::string folder = (std::filesystem::temp_directory_path() / "HapCodecTestXXXXXX").string();
    // mkdtemp replaces the six X in place, so the file's path is put together after it.
    ASSERT_TRUE(mkdtemp(folder.data()));
    const std::string file = folder + "/frame.mov";
    for (const auto& [options, mean, maximum] : cases) {
        SCOPED_TRACE(options);
        // The echo follows only when ffmpeg succeeded; the film itself goes to the file and not to
        // standard output.
        RunTool(
            "ffmpeg -v error -y -f lavfi -i testsrc2=s=320x240:alpha=100,format=rgba -frames:v 1 "
            "-c:v hap " +
            std::string(options) + " " + file + " && echo done");
        // Takes the compressed frame out of its container unchanged. FFmpeg then decodes the same
        // file for comparison.
        const Bytes frame = RunTool("ffmpeg -v error -i " + file + " -c copy -f rawvideo -");
        const Bytes expected =
            RunTool("ffmpeg -v error -i " + file + " -pix_fmt bgra -f rawvideo -");
        ASSERT_EQ(expected.size(), 4u * width * height);

        const HostPixels pixels(kPixelFormat_bgra, width, height);
        ASSERT_EQ(Decode(frame, width, height, pixels), CodecErrorType::None);
        double sum = 0;
        int largest = 0;
        for (int y = 0; y < height; ++y)
            for (int i = 0; i < 4 * width; ++i) {
                const int difference =
                    std::abs(pixels.Row(y)[i] - expected[size_t(4 * width * y + i)]);
                sum += difference;
                largest = std::max(largest, difference);
            }
        EXPECT_LE(sum / double(expected.size()), mean);
        EXPECT_LE(largest, maximum);
    }
    std::filesystem::remove_all(folder);
}

TEST_F(HapCodec, WritesThePictureAndNothingElse) {
    const Bytes colors = Section(0xAB, FourColors());
    // In the last case the second texture isn't alpha. Its single byte is no whole block, yet the
    // frame has to succeed and stay opaque, so that texture must be passed over.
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
    // Blue, green, red, as BGRA has them in memory.
    constexpr uint8_t kColors[4][3] = {{0, 0, 255}, {0, 255, 0}, {255, 0, 0}, {0, 0, 0}};
    for (const auto& [name, frame, alpha] : cases) {
        SCOPED_TRACE(name);
        // Larger than the picture by 3 columns and 2 rows, which have to keep their 0xCD.
        const HostPixels pixels(kPixelFormat_bgra, kWidth + 3, kHeight + 2);
        ASSERT_EQ(Decode(frame, kWidth, kHeight, pixels), CodecErrorType::None);
        for (int y = 0; y < kHeight + 2; ++y)
            for (int x = 0; x < kWidth + 3; ++x) {
                uint8_t expected[4] = {0xCD, 0xCD, 0xCD, 0xCD};
                if (x < kWidth && y < kHeight) {
                    // Two blocks in a row: the pixel at x 5, y 4 is in block 1 * 2 + 1 = 3, the
                    // black one.
                    const int block = y / 4 * 2 + x / 4;
                    std::copy_n(kColors[block], 3, expected);
                    expected[3] = uint8_t(alpha[block]);
                }
                EXPECT_EQ(std::memcmp((pixels.Row(y) + 4 * x), expected, 4), 0) << x << ", " << y;
            }
    }

    // The smallest picture still has a whole block.
    const HostPixels one(kPixelFormat_bgra, 1, 1);
    // 8 bytes of alpha come before 8 of colour. Of the block's 16 pixels one is wanted, blue with
    // alpha 77.
    EXPECT_EQ(Decode(Section(0xAE, Bytes{77, 0, 0, 0, 0, 0, 0, 0} + PlainDXT1(0x001F)), 1, 1, one),
              CodecErrorType::None);
    EXPECT_EQ(one.Contents(), (Bytes{255, 0, 0, 77}));
}

TEST_F(HapCodec, AFailureLeavesThePixelsAlone) {
    const Bytes colors = FourColors(), alphas = FourAlphas();
    const Bytes fewColors(colors.begin(), colors.end() - 1),
        fewAlphas(alphas.begin(), alphas.end() - 1);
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
        {"picture larger than the buffer", Section(0xAB, Bytes(1000)), kWidth + 1},
        {"no width", Section(0xAB, colors), 0},
        {"negative height", Section(0xAB, colors), kWidth, -kHeight},
        {"huge", Section(0xAB, colors), 0x7FFFFFFF, 0x7FFFFFFF},
    };
    // One buffer serves all cases and is compared after each, so a stray write is reported with
    // the name of its case.
    const HostPixels pixels(kPixelFormat_bgra, kWidth, kHeight);
    const Bytes before = pixels.Contents();
    for (const auto& [name, frame, width, height] : cases) {
        EXPECT_EQ(Decode(frame, width, height, pixels), CodecErrorType::Failed) << name;
        EXPECT_EQ(pixels.Contents(), before) << name;
    }

    const Bytes frame = Section(0xAB, colors);
    KPixHand handle = pixels.Handle(), none = nullptr;
    // Each call below spoils one argument and leaves the others good: no data, no output, or a
    // format that isn't offered.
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
    // A fixed seed, so that a failure comes again with the same damage.
    std::mt19937 random(11);
    for (const char* options : {"-format hap", "-format hap_q -chunks 2", "-format hap_alpha"}) {
        const Bytes frame = RunTool(
            std::string("ffmpeg -v error -f lavfi -i testsrc2=s=32x16,format=rgba -frames:v 1 "
                        "-c:v hap ") +
            options + " -f rawvideo -");
        // 32 by 16 pixels are 8 by 4 blocks of 8 bytes, so the alpha texture has the 256 bytes it
        // needs.
        const Bytes container = Section(0x0D, frame + Section(0xA1, Bytes(8 * 8 * 4, 0x5A)));
        for (int i = 0; i < 3000; ++i) {
            Bytes damaged = i % 2 ? frame : container;
            // One to three bytes change. In two rounds of three they lie within the first 40, near
            // the headers.
            for (int changes = 1 + int(random() % 3); changes > 0; --changes)
                damaged[random() % (i % 3 ? 40 : damaged.size())] = uint8_t(random());
            // Each fifth frame is also cut short, perhaps to nothing.
            if (i % 5 == 0)
                damaged.resize(random() % damaged.size());
            // The same frame goes into a buffer of 0 and one of 255. Equal results show that no
            // byte was kept from before; after a failure the first still has to be all 0.
            const HostPixels first(kPixelFormat_bgra, width, height, 0),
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
