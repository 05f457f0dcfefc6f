// Threads that share one decompressor and ask for other sizes and formats get their own pictures.
#include "DNxFilm.h"

#include <thread>

using namespace Wendrix;
using namespace quonmediatypes;

using DNxHDDecompressorThreads = DNxTest;

TEST_F(DNxHDDecompressorThreads, RequestsDoNotMix) {
    constexpr int kWidth = 320, kHeight = 176;
    const Bytes frame = Encode(1272, DrawPicture(kPixelFormat_uyv7, kWidth, kHeight));
    const auto decompressor = BeginDecompression(1272, kWidth, kHeight);
    const auto decode = [&](const PixelFormat& format, int reduction) {
        const int width = kWidth / reduction, height = kHeight / reduction;
        const Picture picture(format, width, height);
        EXPECT_EQ(Decompress(*decompressor, frame, width, height, format, picture),
                  CodecErrorType::None);
        return picture.Contents();
    };
    std::vector<std::thread> threads;
    for (const PixelFormat& format : {kPixelFormat_bgra, kPixelFormat_VUYA})
        for (const int reduction : {1, 2})
            threads.emplace_back([&, format, reduction, expected = decode(format, reduction)] {
                for (int round = 0; round < 25; ++round)
                    EXPECT_EQ(decode(format, reduction), expected);
            });
    for (std::thread& thread : threads)
        thread.join();
}
