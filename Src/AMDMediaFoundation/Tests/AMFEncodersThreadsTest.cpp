#include "EncoderTest.h"

#include <future>

using namespace Wendrix;
using namespace EncodeTools;

class AMFEncodersThreads : public EncoderTest {};

TEST_F(AMFEncodersThreads, BothCodecsEncodeSideBySide) {
    constexpr int kPictures = 12, kSessions = 3;
    const auto encode = [](HwAccCodecType codec, const std::string& file) {
        const auto encoder = GetEncoder(codec);
        for (int i = 0; i < kSessions; ++i) {
            std::filesystem::resize_file(file, 0);
            EXPECT_EQ(Encode(*encoder, MakeSettings(codec, file), kPictures), 0);
        }
        EXPECT_EQ(Probe(file, "nb_read_frames")["nb_read_frames"], std::to_string(kPictures));
    };
    const TemporaryFile another(".bin", {});
    const auto first = std::async(std::launch::async, encode, HwAccCodecType::H264, path);
    encode(HwAccCodecType::HEVC, another.Path());
    first.wait();
}

// Two exports have got the same encoder while it was free.
TEST_F(AMFEncodersThreads, OneOfTwoExportsGetsTheEncoder) {
    const auto encoder = GetEncoder(HwAccCodecType::H264);
    ASSERT_EQ(encoder->PutSettings(MakeSettings(HwAccCodecType::H264, path)), 0);
    for (int round = 0; round < 10; ++round) {
        std::atomic<int> started = 0;
        const auto start = [&] { started += encoder->StartEncode() == 0; };
        const auto first = std::async(std::launch::async, start);
        start();
        first.wait();
        EXPECT_EQ(started, 1);
        EXPECT_EQ(encoder->FinishEncode(), 0);
    }
}

TEST_F(AMFEncodersThreads, TheLibraryEndsWhileAnExportGoesOn) {
    const auto settings = MakeSettings(HwAccCodecType::H264, path);
    const auto encoder = GetEncoder(HwAccCodecType::H264);
    ASSERT_EQ(encoder->PutSettings(settings), 0);
    ASSERT_EQ(encoder->StartEncode(), 0);
    std::promise<void> begun;
    auto exporting = std::async(std::launch::async, [&] {
        const auto picture = DrawPicture(*settings, 0);
        int pushed = 0;
        while (Push(*encoder, picture) == 0)
            if (++pushed == 5)
                begun.set_value();
        EXPECT_LT(encoder->FinishEncode(), 0);
        return pushed;
    });
    begun.get_future().wait();
    EncoderManager::Terminate();
    const int pushed = exporting.get();
    EXPECT_EQ(Probe(path, "nb_read_frames")["nb_read_frames"], std::to_string(pushed));
}
