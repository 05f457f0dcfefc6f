#include "DNxFilm.h"

#include <Calls/Calls.h>
#include <DNxSDK/DNxSDK.h>
#include <quoncore/debug.h>
#include <Samples/FFmpegCodec.h>

#include <gmock/gmock.h>

#include <cstring>
#include <dlfcn.h>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

constexpr int kWidth = 322, kHeight = 177;

// What the last encoder was made from.
DNX_CompressedFormat gFrame;
DNX_RawFormat gPicture;

class DNxHDCompressor : public DNxTest {
protected:
    DNxHDCompressor() {
        quoncore::debug::SetAssertSink(
            [this](const char* file, int line, const char*, const char*, std::string_view) {
                EXPECT_STREQ(file, "Src/DNxHD/DNxHDCodec");
                mAssertions.push_back(line);
            });
    }
    ~DNxHDCompressor() override { quoncore::debug::SetAssertSink({}); }

    std::vector<int> mAssertions;
};

} // namespace

// Stands before the SDK's own entry, which it calls.
int32_t DNX_CreateEncoder(const DNX_CompressedFormat* compressed, const DNX_RawFormat* raw,
                          const DNX_EncodeOptions* options, DNX_Encoder** encoder) {
    gFrame = *compressed;
    gPicture = *raw;
    static const auto create =
        reinterpret_cast<decltype(&DNX_CreateEncoder)>(dlsym(RTLD_NEXT, "DNX_CreateEncoder"));
    return create(compressed, raw, options, encoder);
}

// Not every SDK can tell them from the samples.
TEST_F(DNxHDCompressor, TheSDKHearsOfAlphaAndFields) {
    constexpr int32_t kStraight = DNX_ALPHA_STRAIGHT, kPremultiplied = DNX_ALPHA_PREMULTIPLIED;
    const struct {
        int id;
        PixelFormat format;
        int32_t hasAlpha, alphaKind, pictureAlphaKind, fieldLayout;
    } cases[] = {
        {1272, kPixelFormat_bgra, 1, kStraight, kStraight, DNX_PROGRESSIVE},
        {1272, kPixelFormat_bgrp, 1, kPremultiplied, kPremultiplied, DNX_PROGRESSIVE},
        {1272, kPixelFormat_bgrx, 0, kStraight, kStraight, DNX_PROGRESSIVE},
        {1271, kPixelFormat_VUp7, 1, kPremultiplied, kPremultiplied, DNX_PROGRESSIVE},
        {1238, kPixelFormat_vup7, 1, kPremultiplied, kStraight, DNX_PROGRESSIVE},
        {1243, kPixelFormat_uyv7, 0, kStraight, kStraight, DNX_INTERLACED},
        {1260, kPixelFormat_VUYA, 1, kStraight, kStraight, DNX_INTERLACED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.id << " " << c.format);
        BeginCompression(c.id, c.format, 1920, 1080);
        EXPECT_EQ(gFrame.alphaPresence, c.hasAlpha);
        EXPECT_EQ(gFrame.isPremultiplied, c.alphaKind == kPremultiplied);
        EXPECT_EQ(gFrame.alphaKind, c.alphaKind);
        EXPECT_EQ(gPicture.alphaKind, c.pictureAlphaKind);
        EXPECT_EQ(gPicture.fieldLayout, c.fieldLayout);
    }
}

TEST_F(DNxHDCompressor, EveryFormatThatSuitsTheId) {
    const struct {
        int id;
        std::vector<PixelFormat> formats;
    } cases[] = {
        {1270, {kPixelFormat_RGB1, kPixelFormat_Bgra, kPixelFormat_Bgrp, kPixelFormat_Bgrx}},
        {1271, {kPixelFormat_v211, kPixelFormat_vUYa, kPixelFormat_VUp7}},
        {1272,
         {kPixelFormat_uyv7, kPixelFormat_v211, kPixelFormat_VUYA, kPixelFormat_vup7,
          kPixelFormat_bgra, kPixelFormat_bgrp, kPixelFormat_bgrx, kPixelFormat_argb,
          kPixelFormat_xrgb, kPixelFormat_Bgra, kPixelFormat_RGB1}},
    };
    for (const auto& [id, formats] : cases)
        for (const PixelFormat& format : formats)
            for (const int width : {kWidth, kWidth - 1}) {
                SCOPED_TRACE(testing::Message() << id << " " << format << " " << width);
                // Without alpha, whose kinds would change the colours on the way to 'bgra'.
                const Picture drawn = Samples::DrawFrame(3, width, kHeight);
                const Bytes frame = Encode(id, drawn.ConvertedTo(format));
                ASSERT_GE(frame.size(),
                          size_t(GetCompressedFrameSizeFromCompressionID(id, width, kHeight)));
                const Picture seen = ReadByFFmpeg(frame);
                // Frames of full chroma repeat the last column of an odd width.
                ASSERT_EQ(seen.Width(), width + (id == 1270 ? width % 2 : 0));
                Picture visible(kPixelFormat_bgra, width, kHeight);
                for (int y = 0; y < kHeight; ++y)
                    std::memcpy(visible.Row(y), seen.Row(y), size_t(4 * width));
                EXPECT_GT(PSNR(drawn, visible), id == 1270 ? 48 : 36);
                if (seen.Width() > width) {
                    const uint8_t* const last = seen.Row(90) + 4 * width;
                    for (int i = 0; i < 3; ++i)
                        EXPECT_NEAR(last[i], last[i - 4], 3);
                }
            }
    EXPECT_THAT(mAssertions, testing::IsEmpty());
}

// Whichever way the host names its rows, the frame is the same.
TEST_F(DNxHDCompressor, RowsOfEveryOrderAndLength) {
    for (const PixelFormat& format : {kPixelFormat_bgra, kPixelFormat_uyv7}) {
        const auto compressor = BeginCompression(1272, format, kWidth, kHeight);
        const Picture picture = DrawPicture(format, kWidth, kHeight);
        const Bytes expected = Compress(*compressor, picture);
        const int used = std::abs(picture.RowStep()), padded = used + 48;
        const auto compress = [&](const uint8_t* first, size_t size, int step) {
            std::shared_ptr<quoncore::allocator::RecycledMemory> output;
            size_t outputSize = 0;
            EXPECT_EQ(compressor->CompressPixels(first, size, step, output, outputSize),
                      CodecErrorType::None);
            const auto* bytes = reinterpret_cast<const uint8_t*>(output->Data());
            return Bytes(bytes, bytes + outputSize);
        };
        const Bytes contents = picture.Contents();
        EXPECT_EQ(compress(contents.data(), contents.size(), used), expected);

        Bytes topFirst(size_t(padded * kHeight)), bottomFirst(topFirst.size());
        for (int y = 0; y < kHeight; ++y) {
            std::memcpy(&topFirst[size_t(padded * y)], picture.Row(y), size_t(used));
            std::memcpy(&bottomFirst[size_t(padded * (kHeight - 1 - y))], picture.Row(y),
                        size_t(used));
        }
        const Bytes& memory = format.IsBottomRowFirst() ? bottomFirst : topFirst;
        EXPECT_EQ(compress(memory.data(), memory.size(), padded), expected);
        EXPECT_EQ(
            compress(&bottomFirst[size_t(padded * (kHeight - 1))], bottomFirst.size(), -padded),
            expected);
    }
}

TEST_F(DNxHDCompressor, RefusesFormatsThatTheIdCannotHold) {
    const struct {
        int id;
        PixelFormat format;
        int line;
    } cases[] = {{1271, kPixelFormat_bgra, 740}, {1271, kPixelFormat_Bgra, 740},
                 {1272, kPixelFormat_vUYa, 740}, {1272, kPixelFormat_Vuya, 740},
                 {1270, kPixelFormat_v211, 703}, {1270, kPixelFormat_bgra, 703}};
    for (const auto& [id, format, line] : cases) {
        SCOPED_TRACE(testing::Message() << id << " " << format);
        mAssertions.clear();
        const auto compressor = BeginCompression(id, format, kWidth, kHeight);
        EXPECT_THAT(Compress(*compressor, DrawPicture(format, kWidth, kHeight)),
                    testing::IsEmpty());
        EXPECT_THAT(mAssertions, testing::ElementsAre(line));
    }
}

TEST_F(DNxHDCompressor, RefusesWhatItCannotBegin) {
    const auto begin = [](CompressorBase& compressor, int id, int width, int height,
                          size_t parameterBytes) {
        CodecParameters parameters =
            MakeDNxHDCodecParams(kPixelFormat_uyv7, id, 0, DnxAlphaType::None);
        parameters.resize(parameterBytes);
        return compressor.BeginCompression(width, height, false, 0, kPixelFormat_uyv7, parameters);
    };
    const auto compressor = MakeCompressor(CodecType::DNxHD);
    EXPECT_EQ(begin(*compressor, 1272, kWidth, kHeight, 0), CodecErrorType::Failed);
    EXPECT_EQ(begin(*compressor, 1272, kWidth, kHeight, 23), CodecErrorType::Failed);
    EXPECT_EQ(begin(*compressor, 1236, kWidth, kHeight, 24), CodecErrorType::Failed);
    EXPECT_EQ(begin(*compressor, 1256, 1920, 1080, 24), CodecErrorType::Failed);
    EXPECT_EQ(begin(*compressor, 1238, kWidth, kHeight, 24), CodecErrorType::Failed);
    EXPECT_EQ(begin(*compressor, 1272, -1, INT32_MAX, 24), CodecErrorType::Failed);
    EXPECT_THAT(Compress(*compressor, DrawPicture(kPixelFormat_uyv7, kWidth, kHeight)),
                testing::IsEmpty());

    ASSERT_EQ(begin(*compressor, 1272, kWidth, kHeight, 24), CodecErrorType::None);
    EXPECT_EQ(begin(*compressor, 1274, kWidth, kHeight, 24), CodecErrorType::Failed);

    const Picture picture = DrawPicture(kPixelFormat_uyv7, kWidth, kHeight);
    const int rowBytes = picture.RowStep();
    const struct {
        size_t bytes;
        int rowBytes;
    } shortOnes[] = {{picture.Size(), 3},
                     {picture.Size(), 0},
                     {picture.Size(), rowBytes - 1},
                     {picture.Size() - 1, rowBytes},
                     {picture.Size(), INT32_MIN}};
    for (const auto& source : shortOnes) {
        std::shared_ptr<quoncore::allocator::RecycledMemory> output;
        size_t size = 1;
        EXPECT_EQ(
            compressor->CompressPixels(picture.Row(0), source.bytes, source.rowBytes, output, size),
            CodecErrorType::InvalidArgument);
        EXPECT_EQ(size, 0);
    }
    EXPECT_EQ(Compress(*compressor, picture), Encode(1272, picture));
}

TEST_F(DNxHDCompressor, TheSDKLivesAsLongAsItsObjects) {
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::DNxHDCodec"), 10u);
    Calls::Reset();
    auto first = MakeCompressor(CodecType::DNxHD);
    auto second = MakeDecompressor(CodecType::DNxHD);
    first.reset();
    EXPECT_EQ(Calls::CallCount("DNX_Finalize"), 0);
    second.reset();
    EXPECT_EQ(Calls::CallCount("DNX_Initialize"), 1);
    EXPECT_EQ(Calls::CallCount("DNX_Finalize"), 1);
}

TEST_F(DNxHDCompressor, GoesOnAfterAFailureOfTheSDK) {
    const Picture picture = DrawPicture(kPixelFormat_VUYA, kWidth, kHeight);
    const auto compressor = BeginCompression(1272, kPixelFormat_VUYA, kWidth, kHeight);
    const Bytes expected = Compress(*compressor, picture);
    for (const char* entry : {"DNX_EncodeFrame", "DNX_GetCompressedBufferSize"}) {
        Calls::Fail(entry);
        EXPECT_THAT(Compress(*compressor, picture), testing::IsEmpty()) << entry;
        EXPECT_EQ(Compress(*compressor, picture), expected) << entry;
    }
}
