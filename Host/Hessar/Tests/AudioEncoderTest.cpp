#include "Hessar/AudioEncoder.h"

#include <quoncore/filesupport.h>
#include <ToolOutput.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <limits>
#include <numbers>

namespace {

using Bytes = AudioEncoder::Bytes;
using Hessar::AudioSettings;

// A tone of its own for each channel; the fourth one of six has low tones only.
constexpr int kTones[] = {400, 500, 600, 50, 700, 800};

std::vector<float> MakeTones(const AudioSettings& settings, int seconds) {
    std::vector<float> samples;
    for (uint32_t i = 0; i < settings.sampleRate * seconds; ++i)
        for (uint32_t channel = 0; channel < settings.channelCount; ++channel)
            samples.push_back(0.5f * float(std::sin(2 * std::numbers::pi * kTones[channel] * i /
                                                    settings.sampleRate)));
    return samples;
}

// In pieces that end within the codec's frames, as those of pictures do.
Bytes EncodeAll(AudioEncoder& encoder, const std::vector<float>& samples) {
    const size_t piece = 1601 * encoder.GetChannelCount();
    Bytes stream, encoded;
    for (size_t i = 0; i < samples.size(); i += piece) {
        const size_t count = std::min(piece, samples.size() - i);
        EXPECT_EQ(encoder.Encode(reinterpret_cast<const char*>(&samples[i]),
                                 uint32_t(count * sizeof(float)), encoded),
                  0);
        stream.insert(stream.end(), encoded.begin(), encoded.end());
    }
    EXPECT_EQ(encoder.Finish(false, encoded), 0);
    stream.insert(stream.end(), encoded.begin(), encoded.end());
    return stream;
}

Bytes ReadFile(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

struct AudioEncoderTest : testing::Test {
    ~AudioEncoderTest() override { quoncore::filesupport::Dir::RemoveTempDir(); }
    const std::filesystem::path folder = quoncore::filesupport::Dir::TempDir().FullPath();
};

} // namespace

TEST_F(AudioEncoderTest, EveryChannelKeepsItsTone) {
    const AudioSettings cases[] = {
        {kAudioCodec_AAC, 48000, 2, 192000},  {kAudioCodec_AAC, 44100, 1, 96000},
        {kAudioCodec_AAC, 48000, 6, 384000},  {kAudioCodec_MPEG, 48000, 2, 256000},
        {kAudioCodec_MPEG, 32000, 1, 128000},
    };
    constexpr int kSeconds = 2;
    for (const AudioSettings& settings : cases) {
        SCOPED_TRACE(std::to_string(settings.codec) + ", " + std::to_string(settings.sampleRate) +
                     ", " + std::to_string(settings.channelCount));
        const auto encoder = Hessar::CreateAudioEncoder(settings);
        ASSERT_TRUE(encoder);
        const std::u16string path = encoder->GetAudioPath((folder / "film.mp4").u16string());
        ASSERT_EQ(encoder->Start(path, false), 0);
        const std::vector<float> samples = MakeTones(settings, kSeconds);
        EXPECT_TRUE(EncodeAll(*encoder, samples).empty());
        ASSERT_EQ(encoder->Start({}, true), 0);
        EXPECT_EQ(EncodeAll(*encoder, samples), ReadFile(path));

        const auto decoded = ReadToolOutput("ffmpeg -v error -i " +
                                            std::filesystem::path(path).string() + " -f f32le -");
        std::vector<float> sound(decoded.size() / sizeof(float));
        std::memcpy(sound.data(), decoded.data(), sound.size() * sizeof(float));
        const size_t channels = settings.channelCount, rate = settings.sampleRate;
        ASSERT_GE(sound.size(), channels * rate * kSeconds);
        EXPECT_LE(sound.size(), channels * (rate * kSeconds + 3 * 1152));
        for (size_t channel = 0; channel < channels; ++channel) {
            int rises = 0; // in the second that begins half a second behind the start
            for (size_t i = rate / 2; i < rate / 2 + rate; ++i)
                rises +=
                    sound[i * channels + channel] < 0 && sound[(i + 1) * channels + channel] >= 0;
            EXPECT_NEAR(rises, kTones[channel], 1) << channel;
        }
    }
}

// Decoders begin with the codec's delay. What it pushes behind the end still has to come.
TEST_F(AudioEncoderTest, LastSamplesAreHeard) {
    constexpr size_t kCount = 1152 * 10, kClick = 100; // frames of layer 2 are full
    for (const uint32_t codec : {kAudioCodec_AAC, kAudioCodec_MPEG}) {
        SCOPED_TRACE(codec);
        const auto encoder = Hessar::CreateAudioEncoder({codec, 48000, 1, 128000});
        std::vector<float> samples(kCount);
        for (size_t i = kCount - kClick; i < kCount; ++i)
            samples[i] = i / 10 % 2 ? 0.5f : -0.5f;
        const std::string path = folder / "click";
        ASSERT_EQ(encoder->Start(std::filesystem::path(path).u16string(), false), 0);
        EncodeAll(*encoder, samples);
        const auto decoded = ReadToolOutput("ffmpeg -v error -i " + path + " -f f32le -");
        std::vector<float> sound(decoded.size() / sizeof(float));
        std::memcpy(sound.data(), decoded.data(), sound.size() * sizeof(float));
        EXPECT_GE(sound.size(), kCount);
        EXPECT_TRUE(std::ranges::any_of(sound, [](float x) { return std::abs(x) > 0.3f; }));
    }
}

TEST_F(AudioEncoderTest, AnswersFailures) {
    for (const AudioSettings& refused : {AudioSettings{0x50434D20, 48000, 2, 192000},
                                         AudioSettings{kAudioCodec_AAC, 12345, 2, 192000},
                                         AudioSettings{kAudioCodec_AAC, 48000, 3, 192000},
                                         AudioSettings{kAudioCodec_MPEG, 48000, 6, 192000}})
        EXPECT_FALSE(Hessar::CreateAudioEncoder(refused));

    const auto encoder = Hessar::CreateAudioEncoder({});
    Bytes encoded;
    const std::vector<float> second = MakeTones({}, 1);
    const auto* const samples = reinterpret_cast<const char*>(second.data());
    const auto byteCount = uint32_t(second.size() * sizeof(float));
    EXPECT_NE(encoder->Encode(samples, byteCount, encoded), 0) << "not started";
    EXPECT_NE(encoder->Start(u"/missing/film.aac", false), 0);
    ASSERT_EQ(encoder->Start({}, true), 0);
    EXPECT_NE(encoder->Encode(samples, 12, encoded), 0) << "one and a half samples";

    ASSERT_EQ(encoder->Start(u"/dev/full", false), 0);
    EXPECT_NE(encoder->Encode(samples, byteCount, encoded), 0);
    EXPECT_NE(encoder->Finish(false, encoded), 0) << "bytes are missing";
    ASSERT_EQ(encoder->Start(u"/dev/full", false), 0);
    EXPECT_EQ(encoder->Finish(true, encoded), 0);
    EXPECT_EQ(encoder->Finish(false, encoded), 0) << "the second time";
}

TEST_F(AudioEncoderTest, WhatIsNoNumberIsSilence) {
    const auto encoder = Hessar::CreateAudioEncoder({});
    ASSERT_EQ(encoder->Start({}, true), 0);
    EXPECT_FALSE(
        EncodeAll(*encoder, std::vector(96000, std::numeric_limits<float>::quiet_NaN())).empty());
}
