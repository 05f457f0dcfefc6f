/*
 * Pushes pictures from one thread, polls availability from another and terminates the encoder from
 * the test's own thread in between. The first push that fails ends the exporter's loop, and the
 * count of pushes before it tells how many pictures the file must hold.
 */
#include "EncoderMachine.h"

#include <thread>

using namespace Wendrix;
using EncodeTools::MakeSettings;

using NvidiaEncoderThreads = EncoderMachine;
FOR_BOTH_GENERATIONS(NvidiaEncoderThreads);

// The host's end doesn't wait for its exports, and the encoder manager asks for free encoders at
// any time.
TEST_P(NvidiaEncoderThreads, TerminateEndsARunningEncode) {
    const auto encoder = Make(HwAccCodecType::H264);
    const auto settings = MakeSettings(HwAccCodecType::H264, path);
    const auto picture = EncodeTools::DrawPicture(*settings, 0);
    ASSERT_EQ(encoder->PutSettings(settings), 0);
    ASSERT_EQ(encoder->StartEncode(), 0);
    std::atomic<int> pushed = 0;
    std::jthread exporter([&] {
        while (EncodeTools::Push(*encoder, picture) == 0)
            ++pushed;
        EXPECT_EQ(encoder->FinishEncode(), 0);
    });
    std::jthread manager([&](const std::stop_token& end) {
        while (!end.stop_requested())
            EXPECT_FALSE(encoder->IsAvailable()) << "busy, then terminated";
    });
    // Eight pushes have succeeded by then, so Terminate meets an encode that is under way.
    while (pushed < 8)
        std::this_thread::yield();
    EXPECT_EQ(encoder->Terminate(), 0);
    exporter.join();
    EXPECT_EQ(encoder->StartEncode(), NvidiaCodec::EncoderStatus::kNoDevice) << "not initialised";
    // The join made the count final. Each accepted picture must be in the file, at one and a half
    // bytes a pixel.
    EXPECT_EQ(EncodeTools::Decode(path, false).size(),
              size_t(pushed) * EncodeTools::kWidth * EncodeTools::kHeight * 3 / 2);
}
