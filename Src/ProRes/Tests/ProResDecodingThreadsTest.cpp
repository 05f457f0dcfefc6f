// Decompressors side by side: all share the processors and the decoder library's
// idle decoders.
#include "CodecTest.h"

#include <Samples/FFmpegCodec.h>
#include <Samples/MovingPicture.h>

#include <thread>

using namespace Wendrix;
using namespace quonmediatypes;

using ProResDecodingThreads = CodecTest;

TEST_F(ProResDecodingThreads, EveryFrameStaysWhole) {
    constexpr int kWidth = 176, kHeight = 200;
    std::vector<std::jthread> threads;
    int number = 0;
    for (const PixelFormat& format : {kPixelFormat_v210, kPixelFormat_VUYA, kPixelFormat_x416})
        for (const char* const flags : {"0", "+ildct"}) {
            const Bytes frame = Samples::EncodeFilm({Samples::DrawFrame(number++, kWidth, kHeight)},
                                                    "prores_ks", "yuva444p10le", {{"flags", flags}})
                                    .front();
            threads.emplace_back([=] {
                const auto decompressor = MakeDecompressor(CodecType::ProRes4444);
                decompressor->BeginDecompression(kWidth, kHeight, format, {}, {});
                const auto decode = [&] {
                    const Picture picture(format, kWidth, kHeight);
                    EXPECT_EQ(Decompress(*decompressor, frame, kWidth, kHeight, format, picture),
                              CodecErrorType::None);
                    return picture.Contents();
                };
                const Bytes expected = decode();
                for (int round = 0; round < 10; ++round)
                    EXPECT_TRUE(decode() == expected);
            });
        }
}
