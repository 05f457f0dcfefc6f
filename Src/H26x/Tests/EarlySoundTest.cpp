// Hosts may push sound before they start the pictures.
#include "ExportTest.h"

#include <Pelmora/Pelmora.h>

#include <algorithm>
#include <cmath>

using namespace Wendrix;

namespace {

constexpr int kRate = 25, kFrames = 2 * kRate, kSoundStart = 10;

// A tone of one second, and the second at which it is heard in the file.
double FindTone(const std::filesystem::path& file) {
    const Samples::Sound sound = DecodeSound(file);
    const auto begin = std::ranges::find_if(sound, [](float x) { return std::abs(x) > 0.05f; });
    return double(begin - sound.begin()) / 48000;
}

} // namespace

TEST_F(ExportTest, SoundBeginsWhereItShouldInEitherOrder) {
    const Samples::Sound tone = Samples::MakeTone(1, kSampleRate, 2);
    for (const uint32_t audioCodec : {kAudioCodec_AAC, kAudioCodec_MPEG})
        for (const int earlyBuffers : {0, 1, kRate}) { // of a frame's length
            SCOPED_TRACE(testing::Message() << audioCodec << ", " << earlyBuffers);
            H26xSettings settings = Settings(Codec::H264);
            AddSound(settings, audioCodec);
            settings.mAudioStartFrames = kSoundStart;
            settings.mTimelineFrameRate = settings.mFrameRate;
            const auto session = MakeSession(Codec::H264);
            ASSERT_TRUE(session->Init(settings));
            const auto pushSound = [&](int buffer) {
                const size_t size = settings.mAudioSamplesPerBuffer * 2;
                return session->PushAudioBuffer(
                    reinterpret_cast<const char*>(&tone[size_t(buffer) * size]),
                    size * sizeof(float));
            };
            for (int buffer = 0; buffer < earlyBuffers; ++buffer)
                ASSERT_EQ(pushSound(buffer), 0);
            ASSERT_EQ(session->StartVideoPass(0), 0);
            const auto format = Pelmora::SDKToMorlundPixelFormat(session->FinalPixelFormat());
            const Samples::FilmSource film = NoisyFilm(kFrames, 160, 90);
            for (int frame = 0; frame < kFrames; ++frame)
                ASSERT_EQ(Samples::PushFrame(*session, film.draw(frame).ConvertedTo(format)), 0);
            for (int buffer = earlyBuffers; buffer < kRate; ++buffer)
                ASSERT_EQ(pushSound(buffer), 0);
            ASSERT_EQ(session->Finish(0), 0);
            EXPECT_NEAR(FindTone(File("film.mp4")), double(kSoundStart) / kRate, 0.03);
            EXPECT_NEAR(std::stod(Probe(File("film.mp4"), "a:0")["duration"]), 1.0, 0.1);
        }
}
