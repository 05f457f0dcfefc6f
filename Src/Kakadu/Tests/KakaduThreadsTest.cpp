/*
 * Checks that one decompressor can serve four threads at once: each thread compresses its own
 * drawn picture with its own compressor, decodes it five times through the fixture's decompressor
 * and expects the exact source back.
 */
#include "KakaduFrames.h"

#include <thread>

using namespace Wendrix;
using quonmediatypes::kPixelFormat_bgra;

using KakaduThreads = KakaduFrames;

// One decompressor from several threads, beside compressors of their own.
TEST_F(KakaduThreads, FramesComeFromAnywhere) {
    constexpr int kWidth = 320, kHeight = 240; // enough for the SDK to use its threads
    Begin(kWidth, kHeight);
    // The threads join when this vector is destroyed at the end of the test body, while the
    // fixture they reach through this still exists.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([this, i] {
            const auto compressor = MakeCompressor(CodecType::Kakadu);
            const Picture film = Samples::DrawFrame(i, kWidth, kHeight);
            compressor->BeginCompression(kWidth, kHeight, true, 0, kPixelFormat_bgra, kReversible);
            for (int round = 0; round < 5; ++round) {
                // A new picture in each round keeps pixels of an earlier round from passing the
                // comparison.
                const Picture picture(kPixelFormat_bgra, kWidth, kHeight);
                EXPECT_EQ(Decode(Compress(*compressor, film), picture), CodecErrorType::None);
                EXPECT_EQ(picture.Contents(), film.Contents());
            }
        });
}
