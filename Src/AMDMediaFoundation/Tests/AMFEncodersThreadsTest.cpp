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

TEST_F(AMFEncodersThreads, OneOfTwoExportsGetsTheEncoder) {
    const auto encoder = GetEncoder(HwAccCodecType::H264);
    ASSERT_EQ(encoder->PutSettings(MakeSettings(HwAccCodecType::H264, path)), 0);
    for (int round = 0; round < 10; ++round)
        ExpectOneOfTwoStarts(*encoder);
}

TEST_F(AMFEncodersThreads, TheLibraryEndsWhileAnExportGoesOn) {
    ExpectEndDuringExport(*GetEncoder(HwAccCodecType::H264),
                          MakeSettings(HwAccCodecType::H264, path));
}
