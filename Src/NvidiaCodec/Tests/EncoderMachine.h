// For tests of the encoders: a machine of either generation, and nothing left alive at the end.
#pragma once

#include "NvidiaCodec/EncoderReports.h"
#include "NvidiaCodec/NvidiaEncoder.h"
#include "SDKGenerations.h"

#include <Calls/Calls.h>
#include <EncodeTools.h>
#include <FailureTraces.h>
#include <NvidiaVideoSDK/EncodeLibrary.h>
#include <NvidiaVideoSDK/Machine.h>

#include <gmock/gmock.h>

class EncoderMachine : public testing::TestWithParam<SDKGeneration> {
protected:
    ~EncoderMachine() override {
        Calls::Reset();
        EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
    }

    std::unique_ptr<Wendrix::EncoderNvidia> Make(Wendrix::HwAccCodecType codec) const {
        std::unique_ptr<Wendrix::EncoderNvidia> encoder;
        if (codec == Wendrix::HwAccCodecType::H264)
            encoder = std::make_unique<Wendrix::EncoderNvidiaH264>(GetParam().sdk);
        else
            encoder = std::make_unique<Wendrix::EncoderNvidiaHEVC>(GetParam().sdk);
        EXPECT_EQ(encoder->Initialize(), 0);
        return encoder;
    }

    // Every picture of the drawn film, in its order.
    void ExpectFilm(int pictures, bool is10Bit) const {
        const Bytes film = EncodeTools::Decode(path, is10Bit);
        const auto format = is10Bit ? FFmpegBridge::kP010 : FFmpegBridge::kNV12;
        const int width = EncodeTools::kWidth, height = EncodeTools::kHeight;
        const size_t size = FFmpegBridge::PictureBytes(format, width, height);
        ASSERT_EQ(film.size(), size * size_t(pictures));
        for (int i = 0; i < pictures; ++i) {
            auto* const pixels = const_cast<uint8_t*>(film.data()) + size * size_t(i);
            EXPECT_EQ(TestFilms::ReadPictureNumber(
                          FFmpegBridge::LayOutPicture(format, width, height, pixels)),
                      i);
        }
    }

private:
    TemporaryFile mFile{".bin", {}};
    NvidiaVideoSDK::Machine mMachine{{.driver = GetParam().driver}};

protected:
    const std::string path = mFile.Path(); // of an empty file
    FailureTraces refusals{Wendrix::NvidiaCodec::kNvidiaSdkV12.encoderCategory,
                           Wendrix::NvidiaCodec::kNvidiaSdkV13.encoderCategory, "NvidiaCodec",
                           "EncoderNvidia"};
};

#define FOR_BOTH_GENERATIONS(suite)                                                                \
    INSTANTIATE_TEST_SUITE_P(Of, suite, testing::ValuesIn(kGenerations),                           \
                             [](const auto& row) { return row.param.name; })
