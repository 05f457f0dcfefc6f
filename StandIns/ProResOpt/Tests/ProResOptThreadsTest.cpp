/*
 * Decodes ProRes frames on several threads at once and checks that each gets the picture that
 * decoding alone gave. Two different frames are coded and decoded on the main thread for
 * reference, then four threads decode one of them five times each. The living decoders are counted
 * before and after the termination hooks, which must end them all.
 */
#include <Calls/Calls.h>
#include <FFmpegBridge/PictureEncoder.h>
#include <ProResOpt/ProResDecoderInterface.h>
#include <quoncore/config.h>
#include <TestFilms/MovingPicture.h>

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

using Bytes = std::vector<uint8_t>;

namespace {

constexpr int kWidth = 320, kHeight = 180;

Bytes Encode(int number) {
    using namespace FFmpegBridge;
    using namespace TestFilms;
    const PictureFormat format = PlanarYCbCr(ChromaSampling::Half422, 10);
    std::string reason;
    const auto encoder = PictureEncoder::Open(
        {.codec = "prores_ks", .pixelFormat = "yuv422p10le", .width = kWidth, .height = kHeight},
        reason);
    // The drawn picture is a temporary that lives until this statement ends, so its view holds
    // while the encoder reads it.
    return encoder->Encode(
        DrawMovingPicture({.format = format, .width = kWidth, .height = kHeight}, number).view);
}

// A half of each side in ten bits: the road with a picture between.
Bytes Decode(const Bytes& frame) {
    // 160 pixels of 4 bytes make 640 bytes a row; 90 such rows make 57600 bytes.
    constexpr int32_t kRowBytes = kWidth / 2 * 4;
    Bytes picture(size_t(kRowBytes) * kHeight / 2);
    EXPECT_TRUE(ProResDecoderInterface::DecompressFrameFromBits(
        frame.data(), frame.size(), 1, ProResDecoderInterface::ColorCoding::YCbCr, 10,
        picture.data(), kRowBytes, ProResDecoderInterface::OptimizationTarget::AVX2));
    return picture;
}

} // namespace

TEST(ProResOptThreads, CallersShareNothingAndDecodersEndWithTheSession) {
    quoncore::config::RunInitializers();
    const Bytes frames[] = {Encode(1), Encode(2)};
    const Bytes expected[] = {Decode(frames[0]), Decode(frames[1])};
    // Were both pictures equal, a thread that got its neighbour's would go unnoticed.
    EXPECT_NE(expected[0], expected[1]);
    constexpr int kCallers = 4;
    std::vector<std::thread> callers;
    // `caller` is captured by value, since the loop counts on while threads run. 0 and 2 take the
    // first frame, 1 and 3 the second.
    for (int caller = 0; caller < kCallers; ++caller)
        callers.emplace_back([&, caller] {
            for (int round = 0; round < 5; ++round)
                EXPECT_EQ(Decode(frames[caller % 2]), expected[caller % 2]);
        });
    for (std::thread& caller : callers)
        caller.join();
    // The threads have ended, yet a decoder must still live. 22 decodes may leave no more than
    // four.
    EXPECT_GE(Calls::AliveCount("ProRes decoder"), 1);
    EXPECT_LE(Calls::AliveCount("ProRes decoder"), kCallers);
    quoncore::config::RunTerminationHooks();
    EXPECT_EQ(Calls::AliveCount("ProRes decoder"), 0);
}
