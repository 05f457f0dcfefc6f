// Frames of FFmpeg's encoder in every pixel format and size.
#include "ProRes/ProResDirectDecompressor.h"
#include "CodecTest.h"

#include <Calls/Calls.h>
#include <OwnProcess.h>
#include <quoncore/debug.h>
#include <Samples/FFmpegCodec.h>
#include <Samples/MovingPicture.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

constexpr int kWidth = 366, kHeight = 198; // with odd halves
constexpr PixelFormat kFormats[] = {
    kPixelFormat_argb, kPixelFormat_xrgb, kPixelFormat_Argb, kPixelFormat_Xrgb, kPixelFormat_uyvy,
    kPixelFormat_uyv7, kPixelFormat_vuya, kPixelFormat_VUYA, kPixelFormat_vuyx, kPixelFormat_vux7,
    kPixelFormat_v210, kPixelFormat_v211, kPixelFormat_UYvy, kPixelFormat_UYv7, kPixelFormat_VUya,
    kPixelFormat_vUYa, kPixelFormat_VUyx, kPixelFormat_VUx7, kPixelFormat_y416, kPixelFormat_y417,
    kPixelFormat_x416, kPixelFormat_x417,
};

struct Coding {
    const char* name;
    CodecType type;
    const char* pixelFormat;
    const char* flags = "0";
};
constexpr Coding kCodings[] = {
    {"ProRes422", CodecType::ProRes422, "yuv422p10le"},
    {"ProRes4444", CodecType::ProRes4444, "yuva444p10le"},
    {"ProRes422, interlaced", CodecType::ProRes422, "yuv422p10le", "+ildct"},
    {"ProRes4444, interlaced", CodecType::ProRes4444, "yuva444p10le", "+ildct"}};

// The encoder codes BT.709, but leaves the matrix open.
Bytes MakeFrame(const Coding& coding, uint8_t alpha = 255) {
    std::vector<Picture> film = Samples::DrawFilm(1, kWidth, kHeight);
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            film[0].Row(y)[4 * x + 3] = alpha;
    Bytes frame =
        Samples::EncodeFilm(film, "prores_ks", coding.pixelFormat, {{"flags", coding.flags}})
            .front();
    frame[24] = 1;
    return frame;
}

// FFmpeg codes BT.709. The same samples under the name that says so.
Picture NamedBT709(const Picture& picture) {
    const PixelFormat format = picture.Format();
    if (!format.IsYCbCr() || format.Matrix() == YCbCrMatrix::BT709)
        return picture.ConvertedTo(format);
    const PixelFormatProperties properties = format.properties | 0x20;
    Picture named({GuessNameForProperties(properties), properties}, picture.Width(),
                  picture.Height());
    for (int y = 0; y < picture.Height(); ++y)
        std::memcpy(named.Row(y), picture.Row(y), size_t(std::abs(named.RowStep())));
    return named;
}

class ProResDecoding : public CodecTest {
protected:
    static std::shared_ptr<DecompressorBase> Begin(bool isRotated = false, int width = kWidth,
                                                   int height = kHeight) {
        const auto decompressor = MakeDecompressor(CodecType::ProRes422);
        quoncore::proplist::PropList properties;
        if (isRotated)
            properties.SetValue("kDecoderParameter_RotateFrame180Degrees", true);
        EXPECT_EQ(
            decompressor->BeginDecompression(width, height, kPixelFormat_v210, {}, properties),
            CodecErrorType::None);
        return decompressor;
    }

    const Bytes mFrame = MakeFrame(kCodings[0]);
};

} // namespace

TEST(ProResWithoutRegistration, NothingIsDecoded) {
    RunInOwnProcess([] {
        const Bytes frame = MakeFrame(kCodings[0]);
        ProResDirectDecompressor decompressor;
        decompressor.BeginDecompression(kWidth, kHeight, kPixelFormat_uyvy, {}, {});
        const Picture pixels(kPixelFormat_uyvy, kWidth, kHeight);
        const Bytes untouched = pixels.Contents();
        KPixHand handle = pixels.Handle();
        EXPECT_EQ(decompressor.DecompressPixels(frame.data(), frame.size(), kWidth, kHeight,
                                                kPixelFormat_uyvy, handle, {}),
                  CodecErrorType::Failed);
        EXPECT_EQ(pixels.Contents(), untouched);
    });
}

TEST_F(ProResDecoding, AnyFrameInEveryFormatAndSize) {
    for (const Coding& coding : kCodings) {
        const Bytes frame = MakeFrame(coding);
        const auto decompressor = Begin();
        for (const PixelFormat& format : kFormats)
            for (const int factor : {1, 2, 4, 8}) {
                SCOPED_TRACE(testing::Message()
                             << coding.name << " to " << format << " / " << factor);
                const int width = kWidth / factor, height = kHeight / factor;
                const Picture pixels(format, width, height);
                ASSERT_EQ(Decompress(*decompressor, frame, width, height, format, pixels),
                          CodecErrorType::None);
                const Picture shown = NamedBT709(pixels).ConvertedTo(kPixelFormat_bgra);
                EXPECT_GT(Samples::PSNR(shown, Samples::Reduced(
                                                   Samples::DrawFrame(0, kWidth, kHeight), factor)),
                          factor < 8 ? 33 : 31);
                EXPECT_EQ(shown.Row(3)[7], 255) << "alpha";
            }
    }
}

TEST_F(ProResDecoding, RotationTurnsTheRowsButForFloats) {
    for (const PixelFormat& format : kFormats) {
        SCOPED_TRACE(testing::Message() << format);
        const Picture upright(format, kWidth, kHeight), turned(format, kWidth, kHeight);
        Decompress(*Begin(), mFrame, kWidth, kHeight, format, upright);
        Decompress(*Begin(true), mFrame, kWidth, kHeight, format, turned);
        const auto rowBytes = size_t(UncompressedPixelFormatRowBytes(format, kWidth));
        for (int y = 0; y < kHeight; ++y)
            ASSERT_EQ(std::memcmp(upright.Row(y),
                                  turned.Row(format.IsFloat() ? y : kHeight - 1 - y), rowBytes),
                      0)
                << y;
    }
}

TEST_F(ProResDecoding, WhatIsRefused) {
    const Bytes frame = mFrame;
    const auto with = [&](size_t position, uint8_t value) {
        Bytes changed = frame;
        changed[position] = value;
        return changed;
    };
    const auto behind = [&](uint32_t count, size_t bytes) {
        Bytes changed = frame;
        changed.insert(changed.begin(), bytes, 0);
        std::memcpy(changed.data(), &count, sizeof(count));
        return changed;
    };
    const struct {
        const char* name;
        Bytes data;
        int width = kWidth, height = kHeight;
        PixelFormat format = kPixelFormat_uyvy;
        CodecErrorType answer = CodecErrorType::Failed;
    } cases[] = {
        {"whole", frame, kWidth, kHeight, kPixelFormat_uyvy, CodecErrorType::None},
        {"behind 8 bytes", behind(8, 8), kWidth, kHeight, kPixelFormat_uyvy, CodecErrorType::None},
        {"behind 256 bytes", behind(256, 256)},
        {"three bytes", Bytes(3), kWidth, kHeight, kPixelFormat_uyvy,
         CodecErrorType::FrameTooShort},
        {"header alone", Bytes(frame.begin(), frame.begin() + 100), kWidth, kHeight,
         kPixelFormat_uyvy, CodecErrorType::FrameTooShort},
        {"endless", with(0, 0x80), kWidth, kHeight, kPixelFormat_uyvy,
         CodecErrorType::FrameTooShort},
        {"another identifier", with(4, 'x')},
        {"a larger frame", with(16, 0x10)},
        {"a taller frame", with(18, 0x10)},
        {"another size", frame, 240, 180, kPixelFormat_uyvy, CodecErrorType::InvalidArgument},
        {"another format", frame, kWidth, kHeight, kPixelFormat_bgra,
         CodecErrorType::InvalidArgument},
    };
    const auto decompressor = Begin();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Picture pixels(c.format, kWidth, kHeight);
        const Bytes untouched = pixels.Contents();
        EXPECT_EQ(Decompress(*decompressor, c.data, c.width, c.height, c.format, pixels), c.answer);
        EXPECT_EQ(pixels.Contents() == untouched, c.answer != CodecErrorType::None);
    }
    KPixHand none = nullptr;
    EXPECT_EQ(decompressor->DecompressPixels(frame.data(), frame.size(), kWidth, kHeight,
                                             kPixelFormat_uyvy, none, {}),
              CodecErrorType::InvalidArgument);
}

// Width and height stand two bytes before those of other headers.
TEST_F(ProResDecoding, AShortHeaderNamesItsOwnSize) {
    const auto encode = [](int height) {
        return Samples::EncodeFilm(Samples::DrawFilm(1, kWidth, height), "prores_ks", "yuv422p10le",
                                   {{"quant_mat", "default"}})
            .front();
    };
    const auto withShortHeader = [](const Bytes& full) {
        constexpr ptrdiff_t kStart = 8, kHeader = 24;
        Bytes frame(kStart + kHeader);
        frame.insert(frame.end(), full.begin() + kStart + (full[8] << 8 | full[9]), full.end());
        const auto writeTwo = [&](size_t position, size_t value) {
            frame[position] = uint8_t(value >> 8);
            frame[position + 1] = uint8_t(value);
        };
        writeTwo(2, frame.size());
        std::copy_n(full.begin() + 4, 4, frame.begin() + 4);
        writeTwo(8, kHeader);
        writeTwo(12, 1 << 8 | 18);
        std::copy_n(full.begin() + 16, 4, frame.begin() + 14);
        writeTwo(18, kHeight); // where others have their height
        frame[25] = 2 << 6;
        return frame;
    };
    const Bytes frame = encode(kHeight), taller = encode(kHeight + 160);
    for (const PixelFormat& format : {kPixelFormat_uyvy, kPixelFormat_v210}) {
        const Picture expected(format, kWidth, kHeight), pixels(format, kWidth, kHeight);
        const Bytes untouched = pixels.Contents();
        const auto decompress = [&](const Bytes& data, const Picture& to) {
            return Decompress(*Begin(), data, kWidth, kHeight, format, to);
        };
        EXPECT_EQ(decompress(withShortHeader(taller), pixels), CodecErrorType::Failed);
        EXPECT_EQ(pixels.Contents(), untouched);
        EXPECT_EQ(decompress(frame, expected), CodecErrorType::None);
        EXPECT_EQ(decompress(withShortHeader(frame), pixels), CodecErrorType::None);
        EXPECT_TRUE(pixels.Contents() == expected.Contents());
    }
}

TEST_F(ProResDecoding, ALibraryWithoutAPictureLeavesThePixels) {
    for (const PixelFormat& format : {kPixelFormat_uyvy, kPixelFormat_VUYA, kPixelFormat_x416}) {
        const Picture pixels(format, kWidth, kHeight);
        const Bytes untouched = pixels.Contents();
        Calls::Fail("DecompressFrameFromBits", {.count = Calls::kEvery});
        EXPECT_EQ(Decompress(*Begin(), mFrame, kWidth, kHeight, format, pixels),
                  CodecErrorType::Failed);
        EXPECT_EQ(pixels.Contents(), untouched);
        Calls::Reset();
    }
}

TEST_F(ProResDecoding, APartThatFailsOnceIsDecodedAgain) {
    const Picture expected(kPixelFormat_v210, kWidth, kHeight);
    ASSERT_EQ(Decompress(*Begin(), mFrame, kWidth, kHeight, kPixelFormat_v210, expected),
              CodecErrorType::None);
    const Picture pixels(kPixelFormat_v210, kWidth, kHeight);
    Calls::Fail("DecompressFrameFromBits", {.call = 3});
    EXPECT_EQ(Decompress(*Begin(), mFrame, kWidth, kHeight, kPixelFormat_v210, pixels),
              CodecErrorType::None);
    EXPECT_EQ(pixels.Contents(), expected.Contents());
    Calls::Reset();
}

TEST_F(ProResDecoding, TheDebugSwitchHoldsBackAVX2) {
    constexpr char kSwitch[] = "ProResDirectDecompressor.disableAVX2";
    constexpr char kDecodersWithoutAVX2[] = "ProRes decoder, SSE2";
    const auto decompress = [&] {
        const Picture pixels(kPixelFormat_argb, kWidth, kHeight);
        EXPECT_EQ(Decompress(*Begin(), mFrame, kWidth, kHeight, kPixelFormat_argb, pixels),
                  CodecErrorType::None);
        return pixels.Contents();
    };
    const Bytes expected = decompress();
    EXPECT_EQ(Calls::AliveCount(kDecodersWithoutAVX2), 0);
    quoncore::debug::DebugDatabase::Instance().SetEntry(kSwitch, "true");
    EXPECT_EQ(decompress(), expected);
    EXPECT_EQ(Calls::AliveCount(kDecodersWithoutAVX2), 1);
    quoncore::debug::DebugDatabase::Instance().ClearEntry(kSwitch);
}

TEST_F(ProResDecoding, OpaqueWordsStayWithinTheRows) {
    constexpr int kPadding = 10;
    const auto decode = [](const Bytes& frame, const PixelFormat& format) {
        Picture pixels(format, kWidth + kPadding, kHeight);
        EXPECT_EQ(Decompress(*Begin(), frame, kWidth, kHeight, format, pixels),
                  CodecErrorType::None);
        return pixels;
    };
    const auto firstSample = [](const Picture& pixels, int x, int y) {
        uint16_t first;
        std::memcpy(&first, pixels.Row(y) + 8 * x, sizeof(first));
        return first;
    };
    const Bytes translucent = MakeFrame(kCodings[1], 128);
    EXPECT_NEAR(firstSample(decode(translucent, kPixelFormat_y416), 3, 5), 0x8080, 0x80);
    for (const Bytes& frame : {mFrame, translucent}) {
        const Picture pixels = decode(frame, kPixelFormat_x416);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth + kPadding; ++x)
                ASSERT_EQ(firstSample(pixels, x, y), x < kWidth ? 0xFFFF : 0xCDCD)
                    << x << ", " << y;
    }
}
