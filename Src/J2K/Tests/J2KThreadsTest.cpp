/*
 * Lets four threads decode the same JPEG 2000 frame through one new decompressor at the same
 * moment, so that whichever gets in first brings the first frame. One thread asks for a video
 * frame of the decompressor's own choice of format; the others decode into their own buffers, in
 * the compressed format or in BGRA.
 */
#include "CodecTest.h"

#include <Samples/MovingPicture.h>
#include <Tarvel/KPix.h>

#include <barrier>
#include <thread>

using namespace Wendrix;
using namespace quonmediatypes;

using J2KThreads = CodecTest;

// Whose frame is the stream's first is open: all of them tell the format.
TEST_F(J2KThreads, AllThreadsMayBringTheFirstFrame) {
    constexpr int kWidth = 64, kHeight = 48, kThreads = 4;
    const Picture film = Samples::DrawFrame(3, kWidth, kHeight).ConvertedTo(kPixelFormat_uyv7);
    const auto compressor = MakeCompressor(CodecType::JPEG2000);
    ASSERT_EQ(compressor->BeginCompression(kWidth, kHeight, false, 100, film.Format(), {}),
              CodecErrorType::None);
    const Bytes frame = Compress(*compressor, film);
    const Picture colors = film.ConvertedTo(kPixelFormat_bgra);
    // A decompressor sees its first frame just once, so a new one is made in each round to give
    // other orders of the threads a chance.
    for (int round = 0; round < 20; ++round) {
        const auto decompressor = MakeDecompressor(CodecType::JPEG2000);
        std::barrier start(kThreads);
        // Declared last, so that the threads are joined before the barrier and the decompressor
        // that they refer to are destroyed.
        std::vector<std::jthread> threads;
        for (int i = 0; i < kThreads; ++i)
            threads.emplace_back([&, i] {
                start.arrive_and_wait();
                if (i == 0) {
                    const auto picture = decompressor->DecompressToVideoFrame(
                        &Tarvel::GetKPixCreatorSuite(), frame.data(), frame.size(), {});
                    EXPECT_TRUE(picture && picture->GetPixelFormat() == film.Format());
                    return;
                }
                const Picture& expected = i % 2 ? film : colors; // converted beside the others
                const Picture picture(expected.Format(), kWidth, kHeight);
                EXPECT_EQ(
                    Decompress(*decompressor, frame, kWidth, kHeight, picture.Format(), picture),
                    CodecErrorType::None);
                EXPECT_EQ(picture.Contents(), expected.Contents());
            });
    }
}
