#include "ExportTest.h"

using namespace Wendrix;

// 30 Mbit/s fit level 4.1 in its High tier alone.
TEST_F(ExportTest, HEVCHasTheTierThatWasAskedFor) {
    for (const auto& [tier, profile] :
         {std::pair(1, "Main@L4.1@High"), std::pair(0, "Main@L5.1@Main")}) {
        H26xSettings settings = Settings(Codec::HEVC);
        settings.mTier = tier;
        settings.mAvgBitrate = settings.mMaxBitrate = 30;
        ASSERT_EQ(Export(Codec::HEVC, settings, NoisyFilm(3, 160, 90)), 0);
        EXPECT_EQ(MediaInfo(File("film.mp4"), "Video;%Format_Profile%"), profile);
    }
}
