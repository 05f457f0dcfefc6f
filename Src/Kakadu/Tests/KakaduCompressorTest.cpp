/*
 * Checks the compressor from outside: pictures are encoded through the fixture and read back by
 * FFmpeg or the project's own decoder, and the codestream's header is searched for what the
 * parameters ask for. Lossless frames have to match byte for byte, others only by PSNR. Further
 * tests call the compressor directly to see how it handles buffers, rewrites and bad arguments;
 * there a BeginCompression decides what the following CompressPixels accepts.
 */
#include "Kakadu/KakaduCompressor.h"

#include "KakaduFrames.h"

#include <FFmpegBridge/Planes.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <random>

using namespace Wendrix;
using namespace quonmediatypes;
using quoncore::allocator::RecycledMemory;
using Samples::DrawFrame;
using Samples::PSNR;

namespace {

constexpr int kWidth = 337, kHeight = 171; // odd halves, more than one precinct

using KakaduCompression = KakaduFrames;

struct Marker {
    uint16_t code;
    Bytes payload;

    // Reads big-endian numbers, as the header stores them: the bytes 01 05 give 0x0105. A position
    // past the payload throws.
    uint32_t Read(size_t position, int count) const {
        uint32_t value = 0;
        for (int i = 0; i < count; ++i)
            value = value << 8 | payload.at(position + size_t(i));
        return value;
    }
};

// The main header's segments, by their codes.
Marker FindSegment(const Bytes& codestream, uint16_t code) {
    for (size_t position = 2; position + 4 < codestream.size();) {
        const auto found = uint16_t(codestream[position] << 8 | codestream[position + 1]);
        // The length counts its own two bytes but not the marker: a length of 12 means 10 bytes of
        // payload, and the next marker 14 bytes after this one.
        const size_t size = size_t(codestream[position + 2] << 8 | codestream[position + 3]);
        const auto first = codestream.begin() + long(position) + 4;
        if (found == code)
            return {code, {first, first + long(size) - 2}};
        if (found == 0xFF90)
            break;
        position += 2 + size;
    }
    ADD_FAILURE() << "no segment " << std::hex << code;
    return {code, Bytes(64)};
}

// The picture as FFmpeg reads it, in another layout of the same colours.
Bytes ReadAs(const FFmpegBridge::PictureFormat& format, const Bytes& codestream) {
    const FFmpegBridge::Picture picture = DecodeWithFFmpeg(codestream);
    const auto& [width, height] = std::pair(picture.view.width, picture.view.height);
    Bytes samples(FFmpegBridge::PictureBytes(format, width, height));
    EXPECT_TRUE(FFmpegBridge::CopyPlanes(
        picture.view, FFmpegBridge::LayOutPicture(format, width, height, samples.data())));
    return samples;
}

} // namespace

TEST_F(KakaduCompression, FFmpegReadsThePicture) {
    const Picture film = DrawFrame(3, kWidth, kHeight);
    EXPECT_EQ(Samples::FromFFmpeg(DecodeWithFFmpeg(Encode(film))).Contents(), film.Contents());
    EXPECT_GT(PSNR(Samples::FromFFmpeg(DecodeWithFFmpeg(Encode(film, {}))), film), 45);

    const Picture uyvy = DrawFrame(3, 338, kHeight).ConvertedTo(kPixelFormat_uyv7);
    EXPECT_EQ(ReadAs(FFmpegBridge::kUYVY, Encode(uyvy)), uyvy.Contents());
    // v210 packs six pixels into 16 bytes and pads rows to 48 pixels; 336 is 7 times 48, so no row
    // ends in a group partly filled.
    const Picture v210 = DrawFrame(3, 336, kHeight).ConvertedTo(kPixelFormat_v211);
    EXPECT_EQ(ReadAs(FFmpegBridge::kV210, Encode(v210)), v210.Contents());
}

TEST_F(KakaduCompression, EveryFormatComesBack) {
    PixelFormats formats;
    EXPECT_EQ(mCompressor->GetSupportedPixelFormats(formats), CodecErrorType::None);
    EXPECT_EQ(formats.size(), 8u);
    for (const PixelFormat& format : formats)
        for (const int width : {1, 2, kWidth}) {
            SCOPED_TRACE(testing::Message() << format << ' ' << width);
            const Picture source = DrawFrame(3, width, kHeight).ConvertedTo(format);
            Begin(width, kHeight);
            const Picture result = Decoded(Encode(source), format, width, kHeight);
            // Both sides take the same way to bgra, so what the conversion to the format lost is
            // lost in both and doesn't count as an error.
            const Picture expected = source.ConvertedTo(kPixelFormat_bgra);
            const Picture actual = result.ConvertedTo(kPixelFormat_bgra);
            if (format.IsFloat()) // twelve bits of them
                EXPECT_GT(PSNR(actual, expected), 55);
            else
                EXPECT_EQ(actual.Contents(), expected.Contents());
        }
}

// The address is the top row with a signed step, or the first row in memory.
TEST_F(KakaduCompression, RowsMayRunBothWays) {
    const Picture film = DrawFrame(3, 36, 20);
    const Bytes expected = Encode(film);
    std::shared_ptr<RecycledMemory> output;
    size_t size = 0;
    ASSERT_EQ(mCompressor->CompressPixels(kpixGetPixels(film.Handle()), film.Size(), 4 * 36, output,
                                          size),
              CodecErrorType::None);
    ASSERT_EQ(size, expected.size());
    EXPECT_EQ(std::memcmp(output->Data(), expected.data(), size), 0);
}

TEST_F(KakaduCompression, CodestreamsNameTheirProfile) {
    const struct {
        KakaduCompressorParams parameters;
        uint32_t profile;
        uint32_t wavelet;
    } cases[] = {
        {{.broadcastLevel = 5}, 0x0105, 0},
        {{.broadcastLevel = 3, .isReversible = true}, 0x0307, 1},
    };
    const Picture film = DrawFrame(0, 300, 40).ConvertedTo(kPixelFormat_uyv7);
    for (const auto& [parameters, profile, wavelet] : cases) {
        const Bytes codestream = Encode(film, MakeKakaduCompressorParams(parameters));
        EXPECT_EQ(FindSegment(codestream, 0xFF51).Read(0, 2), profile);
        // Byte 0 has the flags, 1 the progression, 2 and 3 the layers, 9 the wavelet, where 1 is
        // the reversible one. From byte 10 on there is one byte for each resolution with the
        // exponents of its precincts: 0x77 is 128 by 128 for the smallest, 0x88 is 256 by 256 for
        // the other five.
        const Marker coding = FindSegment(codestream, 0xFF52);
        EXPECT_EQ(coding.Read(0, 1) & 1, 1u) << "precincts";
        EXPECT_EQ(coding.Read(1, 1), 4u) << "CPRL";
        EXPECT_EQ(coding.Read(2, 2), 1u) << "layers";
        EXPECT_EQ(coding.Read(9, 1), wavelet);
        // The smallest resolution first.
        EXPECT_EQ(Bytes(coding.payload.begin() + 10, coding.payload.end()),
                  (Bytes{0x77, 0x88, 0x88, 0x88, 0x88, 0x88}));
        // Two bytes across and two down for each component, in 65536ths of the distance between
        // its samples: 0x4000 is a quarter, which for chroma at every second pixel is half a
        // pixel.
        const Marker registration = FindSegment(codestream, 0xFF63);
        EXPECT_EQ(registration.payload, (Bytes{0, 0, 0, 0, 0x40, 0, 0, 0, 0x40, 0, 0, 0}))
            << "columns first";
    }
}

TEST_F(KakaduCompression, StaysWithinItsBudget) {
    const Picture film = DrawFrame(0, 640, 360);
    const size_t free = Encode(film, {}).size();
    // A third of what the frame takes without a limit, so the budget surely binds. The lower bound
    // of half the budget catches an encoder that throws away far more than it must.
    const auto budget = uint32_t(free / 3);
    for (const bool isReversible : {false, true}) {
        const Bytes codestream = Encode(
            film, MakeKakaduCompressorParams(
                      {.isReversible = isReversible, .byteBudget = budget, .hasByteBudget = true}));
        EXPECT_LE(codestream.size(), budget);
        EXPECT_GT(codestream.size(), budget / 2);
        EXPECT_GT(PSNR(Samples::FromFFmpeg(DecodeWithFFmpeg(codestream)), film), 25);
    }
}

TEST_F(KakaduCompression, ReplacesBuffersThatAreTooSmall) {
    std::mt19937 random(1);
    const Picture noise(kPixelFormat_bgra, 64, 64);
    // The generator goes by reference; a copy would start over in each row and make all rows
    // alike, which is no noise. The fixed seed gives the same picture in each run.
    for (int y = 0; y < 64; ++y)
        std::generate_n(noise.Row(y), 4 * 64, std::ref(random));
    const Bytes expected = Encode(noise);
    ASSERT_GT(expected.size(), noise.Size());
    // Noise grows when coded, so 16 bytes and even the picture's own size are too small and get
    // replaced; twice the size has to be kept, which the comparison with the first pointer shows.
    for (const size_t size : {size_t(16), noise.Size(), 2 * noise.Size()}) {
        const auto buffer = RecycledMemory::Create(size);
        auto output = buffer;
        size_t written = 0;
        ASSERT_EQ(mCompressor->CompressPixels(noise.Row(0), noise.Size(), noise.RowStep(), output,
                                              written),
                  CodecErrorType::None);
        EXPECT_EQ(output == buffer, size == 2 * noise.Size());
        ASSERT_EQ(written, expected.size());
        EXPECT_EQ(std::memcmp(output->Data(), expected.data(), written), 0);
    }
}

TEST_F(KakaduCompression, TargetsTakeRewritesInPieces) {
    KakaduCompressor::FrameCompressor target;
    target.Begin(RecycledMemory::Create(4));
    const auto write = [&](std::string_view text) {
        return target.write(reinterpret_cast<const uint8_t*>(text.data()), int(text.size()));
    };
    EXPECT_TRUE(write("0123456789"));
    EXPECT_FALSE(target.start_rewrite(11)) << "before the beginning";
    // Six bytes back from 10 is position 4, where abcd replaces 4567. Ending the rewrite returns
    // to the end, so x lands behind 89.
    EXPECT_TRUE(target.start_rewrite(6));
    EXPECT_FALSE(target.start_rewrite(1));
    EXPECT_TRUE(write("ab") && write("cd"));
    EXPECT_TRUE(target.end_rewrite());
    EXPECT_FALSE(target.end_rewrite());
    EXPECT_TRUE(write("x"));
    size_t size = 0;
    const auto output = target.End(size);
    EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(output->Data()), size), "0123abcd89x");
}

TEST_F(KakaduCompression, RefusesWhatItCannotCode) {
    const auto begin = [&](int width, int height, const PixelFormat& format,
                           const CodecParameters& parameters) {
        return mCompressor->BeginCompression(width, height, false, 0, format, parameters);
    };
    EXPECT_EQ(begin(8, 8, kPixelFormat_argb, {}), CodecErrorType::Failed);
    EXPECT_EQ(begin(8, 8, {kPixelFormat_bgra.code, 0x80121}, {}), CodecErrorType::Failed);
    EXPECT_EQ(begin(0, 8, kPixelFormat_bgra, {}), CodecErrorType::Failed);
    // One byte less than the 22 that parameters are stored in.
    EXPECT_EQ(begin(8, 8, kPixelFormat_bgra, CodecParameters(21)), CodecErrorType::Failed);
    EXPECT_EQ(begin(8, 8, kPixelFormat_BGra, MakeKakaduCompressorParams({.precision = 40})),
              CodecErrorType::Failed);

    const Picture picture(kPixelFormat_bgra, 8, 8);
    std::shared_ptr<RecycledMemory> output;
    // Not zero, to show that a failed call clears it.
    size_t size = 1;
    const auto compress = [&](const void* pixels, size_t bytes, int rowBytes) {
        return mCompressor->CompressPixels(pixels, bytes, rowBytes, output, size);
    };
    EXPECT_EQ(compress(picture.Row(0), picture.Size(), 32), CodecErrorType::Failed);
    EXPECT_EQ(size, 0u);
    // This size is only refused once pixels come: a row would need 8589934588 bytes, more than an
    // int holds, and the 32 given must not pass.
    EXPECT_EQ(begin(INT32_MAX, INT32_MAX, kPixelFormat_bgra, {}), CodecErrorType::None);
    EXPECT_EQ(compress(picture.Row(0), picture.Size(), 32), CodecErrorType::InvalidArgument);
    ASSERT_EQ(begin(8, 8, kPixelFormat_bgra, {}), CodecErrorType::None);
    EXPECT_EQ(compress(nullptr, 256, 32), CodecErrorType::InvalidArgument);
    // Eight rows of 8 pixels need 32 bytes each and 256 in all, so one byte less of either is
    // refused.
    EXPECT_EQ(compress(picture.Row(0), 255, 32), CodecErrorType::InvalidArgument);
    EXPECT_EQ(compress(picture.Row(0), 256, 31), CodecErrorType::InvalidArgument);
    EXPECT_EQ(output, nullptr);
}

TEST_F(KakaduCompression, ParametersAreStoredByteForByte) {
    // Numbers lie with the lowest byte first: 0x01020304 appears as 4, 3, 2, 1 from byte 14 on,
    // and the second flag is the 1 at byte 5.
    EXPECT_EQ(MakeKakaduCompressorParams(
                  {.broadcastLevel = 5, .secondBroadcastFlag = true, .byteBudget = 0x01020304}),
              (CodecParameters{5, 0, 0, 0, 0, 1, 8, 0, 0, 0, 0, 0, 0, 0, 4, 3, 2, 1, 0, 0, 0, 0}));
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::KakaduCodec"), 10u);
}
