// The library asks once in a process whether the HEVC decoder is installed.
#include "VideoTest.h"

#include <Fennick/Fennick.h>
#include <OwnProcess.h>

using namespace Wendrix;

TEST_F(VideoTest, WithoutItsModuleHEVCIsNeverReady) {
    RunInOwnProcess([] {
        constexpr auto kModule = Fennick::InstallableCodecID::HEVCDecoder;
        Fennick::SetDecoderInstallerEnabled(kModule, false);
        const auto stream =
            TestFilms::MakeVideoSamples(SmallFilm(FFmpegBridge::VideoCodec::HEVC), 1);
        const Bytes& sample = stream.samples.at(0).data;
        const Picture picture(quonmediatypes::kPixelFormat_nv12, kWidth, kHeight);
        for (const bool isInstalledMeanwhile : {false, true}) {
            Fennick::SetDecoderInstallerEnabled(kModule, isInstalledMeanwhile);
            for (const CodecType type : {CodecType::HEVC, CodecType::HEVCIntra}) {
                const auto decoder = MakeDecoder(type);
                ASSERT_TRUE(decoder);
                decoder->BeginDecompression(kWidth, kHeight, {}, MakeMainConceptIntraCodecParams(0),
                                            {});
                EXPECT_EQ(Decompress(*decoder, sample, kWidth, kHeight, picture.Format(), picture),
                          CodecErrorType::ModuleUnavailable);
            }
        }
    });
}
