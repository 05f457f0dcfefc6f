// Files for small players, also with pictures or sound alone.
#include "ExportTest.h"

using namespace Wendrix;

TEST_F(ExportTest, SmallContainersHoldEitherStreamOrBoth) {
    struct {
        const char* brand;
        const char* brandOfSound; // alone
        MuxType muxType;
        MuxSubType subType;
    } const containers[] = {{"MSNV", "MSNV", MuxType::MP4, MuxSubType::PSP},
                            {"M4V ", "M4A ", MuxType::MP4, MuxSubType::IPOD},
                            {"3gp6", "3gp4", MuxType::ThreeGPP, MuxSubType::Standard}};
    constexpr int kFrames = 25;
    for (const auto& container : containers)
        for (const Codec codec : {Codec::H264, Codec::HEVC})
            for (const auto& [hasVideo, hasAudio] :
                 {std::pair(true, false), {false, true}, {true, true}}) {
                SCOPED_TRACE(testing::Message() << container.brand << ", HEVC: " << int(codec)
                                                << ", " << hasVideo << hasAudio);
                H26xSettings settings = Settings(codec);
                settings.mMuxType = container.muxType;
                settings.mMuxSubType = container.subType;
                settings.mEncodeVideo = hasVideo;
                if (hasAudio)
                    AddSound(settings, kAudioCodec_AAC);
                ASSERT_EQ(Export(codec, settings, NoisyFilm(kFrames, 160, 90)), 0);

                const auto file = File("film.mp4");
                EXPECT_EQ(Probe(file, "v:0")["nb_read_packets"], hasVideo ? "25" : "");
                EXPECT_EQ(Probe(file, "a:0")["codec_name"], hasAudio ? "aac" : "");
                if (hasVideo) {
                    EXPECT_EQ(DecodePictures(file, "yuv420p").size(), kFrames * 160 * 90 * 3 / 2u);
                }
                if (hasAudio) {
                    EXPECT_NEAR(double(DecodeSound(file).size()), kSampleRate, 2048);
                }
                EXPECT_EQ(MediaInfo(file, "General;%CodecID%"),
                          hasVideo ? container.brand : container.brandOfSound);
            }
}

TEST_F(ExportTest, SmallContainersRefuseMPEGSoundBeforeTheFilmIsEncoded) {
    for (const auto& [muxType, subType] : {std::pair(MuxType::MP4, MuxSubType::PSP),
                                           {MuxType::MP4, MuxSubType::IPOD},
                                           {MuxType::ThreeGPP, MuxSubType::Standard}}) {
        H26xSettings settings = Settings(Codec::H264);
        settings.mMuxType = muxType;
        settings.mMuxSubType = subType;
        AddSound(settings, kAudioCodec_MPEG);
        EXPECT_FALSE(MakeSession(Codec::H264)->Init(settings));
        EXPECT_TRUE(FilesLeft().empty());
        settings.mMuxType = MuxType::None;
        EXPECT_EQ(Export(Codec::H264, settings, NoisyFilm(3, 160, 90)), 0);
        EXPECT_EQ(FilesLeft(), (std::vector<std::string>{"film.m4v", "film.mp2"}));
        for (const std::string& file : FilesLeft())
            std::filesystem::remove(File(file));
    }
}
