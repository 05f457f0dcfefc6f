// The same elementary streams, alone and in every container.
#include "ExportTest.h"

#include <Selkor/Selkor.h>

using namespace Wendrix;

namespace {

struct Case {
    const char* name;
    Codec codec;
    uint32_t audioCodec;
    MuxType muxType;
    MuxSubType subType = MuxSubType::Standard;
    BurnType burnType = BurnType::None;
};

class ContainersTest : public ExportTest, public testing::WithParamInterface<Case> {
protected:
    // Streams are always finished first, so that they can be kept.
    ContainersTest() { Selkor::SetApplicationType(16); }
    ~ContainersTest() override { Selkor::SetApplicationType(0); }

    // A second name for each stream while it is written.
    void KeepStreams() const {
        for (const auto& entry : std::filesystem::directory_iterator(mFolder))
            if (const std::string name = entry.path().filename();
                name.find("partial") != std::string::npos)
                std::filesystem::create_hard_link(entry.path(),
                                                  File("kept" + entry.path().extension().string()));
    }
};

} // namespace

TEST_P(ContainersTest, HoldTheStreamsUnchanged) {
    const Case& wanted = GetParam();
    H26xSettings settings = Settings(wanted.codec);
    settings.mMuxType = wanted.muxType;
    settings.mMuxSubType = wanted.subType;
    settings.mBurnType = wanted.burnType;
    settings.mMPEG2MuxValue = 8000;
    AddSound(settings, wanted.audioCodec);
    const Samples::FilmSource film = NoisyFilm(30, 160, 90);
    const auto filmAndKeep = [&](int frame) {
        if (frame == 29)
            KeepStreams();
        return film.draw(frame);
    };
    ASSERT_EQ(Export(wanted.codec, settings, {30, filmAndKeep}), 0);

    EXPECT_EQ(DecodePictures(File("film.mp4"), "yuv420p"),
              DecodePictures(File("kept.m4v"), "yuv420p"));
    const bool isAAC = wanted.audioCodec == kAudioCodec_AAC;
    const Samples::Sound alone = DecodeSound(File(isAAC ? "kept.aac" : "kept.mp2"));
    const Samples::Sound inside = DecodeSound(File("film.mp4"));
    // Containers leave out what the encoder has put before the first sample.
    const size_t delay = isAAC ? 1024 : 481;
    ASSERT_GE(alone.size(), inside.size());
    const size_t skipped = alone.size() == inside.size() ? 0 : delay;
    for (size_t i = 0; i < inside.size() - delay; ++i)
        ASSERT_NEAR(inside[i], alone[i + skipped], 1e-4) << i;
}

using enum Codec;
INSTANTIATE_TEST_SUITE_P(
    All, ContainersTest,
    testing::Values(
        Case{"MP4", H264, kAudioCodec_AAC, MuxType::MP4},
        Case{"MP4_Layer2", H264, kAudioCodec_MPEG, MuxType::MP4},
        Case{"MP4_HEVC", HEVC, kAudioCodec_AAC, MuxType::MP4},
        Case{"ThreeGPP", H264, kAudioCodec_AAC, MuxType::ThreeGPP},
        Case{"ThreeGPP_HEVC", HEVC, kAudioCodec_AAC, MuxType::ThreeGPP},
        Case{"IPOD", H264, kAudioCodec_AAC, MuxType::MP4, MuxSubType::IPOD},
        Case{"PSP", H264, kAudioCodec_AAC, MuxType::MP4, MuxSubType::PSP},
        Case{"TS_WithoutDisc", H264, kAudioCodec_AAC, MuxType::Transport},
        Case{"BluRay", H264, kAudioCodec_AAC, MuxType::Transport, {}, BurnType::BluRay},
        Case{"BluRay_HEVC", HEVC, kAudioCodec_AAC, MuxType::Transport, {}, BurnType::BluRay},
        Case{"AVCHD_Layer2", H264, kAudioCodec_MPEG, MuxType::MP4, {}, BurnType::AVCHD}),
    [](const auto& test) { return test.param.name; });
