/*
 * Uses the encoders from several threads at once and ends them at awkward moments. Two codecs
 * encode in parallel while a third thread keeps asking the manager for encoders, two exports
 * compete for one encoder, and the library or the encoder itself goes away during an encode.
 */
#include "EncoderVplTest.h"
#include "IntelVPL/Encoder/EncoderVplHEVC.h"

#include <future>

using namespace Wendrix;
using namespace EncodeTools;

// Each with the threads that it likes.
class EncoderVplThreads : public EncoderVplTest {
protected:
    EncoderVplThreads() : EncoderVplTest(VPLRuntime::IntelMachineSettings{}) {}
};

TEST_F(EncoderVplThreads, BothCodecsEncodeSideBySide) {
    constexpr int kPictures = 14, kSessions = 3;
    std::atomic<bool> isDone = false;
    const auto asking = std::async(std::launch::async, [&] {
        while (!isDone)
            for (const HwAccCodecType codec : kEveryCodec)
                GetEncoder(codec);
    });
    const auto encode = [](HwAccCodecType codec, const std::string& file) {
        // Fetched once and kept for all three sessions, as the manager gives out nothing while
        // this codec is encoding.
        const auto encoder = GetEncoder(codec);
        for (int i = 0; i < kSessions; ++i) {
            std::filesystem::resize_file(file, 0);
            EXPECT_EQ(EncodeTools::Encode(*encoder, MakeSettings(codec, file), kPictures), 0);
        }
        EXPECT_EQ(Probe(file, "nb_read_frames")["nb_read_frames"], std::to_string(kPictures));
    };
    const TemporaryFile another(".bin", {});
    const auto first = std::async(std::launch::async, encode, HwAccCodecType::H264, path);
    encode(HwAccCodecType::HEVC, another.Path());
    // The asking goes on until both encodes are over. Without isDone the test would never end, as
    // the future of std::async waits for its thread when destroyed.
    first.wait();
    isDone = true;
}

TEST_F(EncoderVplThreads, OneOfTwoExportsGetsTheEncoder) {
    const auto encoder = GetEncoder(HwAccCodecType::H264);
    ASSERT_EQ(encoder->PutSettings(MakeSettings(HwAccCodecType::H264, path)), 0);
    // Several rounds, as the encoder has to be free again after each of them.
    for (int round = 0; round < 5; ++round)
        ExpectOneOfTwoStarts(*encoder);
}

TEST_F(EncoderVplThreads, TheLibraryEndsWhileAnExportGoesOn) {
    ExpectEndDuringExport(*GetEncoder(HwAccCodecType::H264),
                          MakeSettings(HwAccCodecType::H264, path));
}

TEST_F(EncoderVplThreads, AnEncodeCanBeDroppedWithoutItsEnd) {
    // Owned by the test alone, so the reset below really destroys it in the middle of the encode.
    // The runtime's encoder must go with it.
    auto encoder = std::make_unique<EncoderVplHEVC>();
    const auto settings = MakeSettings(HwAccCodecType::HEVC, path);
    ASSERT_EQ(encoder->Initialize(), 0);
    ASSERT_EQ(encoder->PutSettings(settings), 0);
    ASSERT_EQ(encoder->StartEncode(), 0);
    for (int i = 0; i < 5; ++i)
        ASSERT_EQ(Push(*encoder, DrawPicture(*settings, i)), 0);
    encoder.reset();
    EXPECT_EQ(Calls::AliveCount("VPL encoder"), 0);
}
