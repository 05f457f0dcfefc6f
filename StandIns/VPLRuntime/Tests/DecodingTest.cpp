#include "DecodingClient.h"
#include "VPLRuntime/IntelMachine.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/Decoder.h>
#include <FFmpegBridge/Planes.h>
#include <TestFilms/FieldStream.h>

#include <gmock/gmock.h>

#include <deque>
#include <map>

using namespace FFmpegBridge;
using namespace TestFilms;
using namespace VPLRuntime;

namespace {

using Bytes = std::vector<uint8_t>;

constexpr int kPictures = 26;

struct Case {
    const char* name;
    VideoSettings settings;
};

VideoSettings Small(VideoCodec codec) {
    return {.codec = codec,
            .width = 322,
            .height = 182,
            .speed = EncoderSpeed::Ultrafast,
            .keyDistance = 12};
}

std::vector<Case> MakeCases() {
    std::vector<Case> cases;
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC}) {
        cases.push_back({"plain", Small(codec)});
        VideoSettings pyramid = Small(codec);
        pyramid.bPictures = 3;
        pyramid.bPyramid = pyramid.openGroups = true;
        cases.push_back({"pyramid, open groups", pyramid});
    }
    VideoSettings fields = Small(VideoCodec::H264);
    fields.height = 184;
    fields.fieldOrder = FieldOrder::TopFirst;
    cases.push_back({"fields", fields});
    VideoSettings deep = Small(VideoCodec::HEVC);
    deep.bits = 10;
    cases.push_back({"10 bits", deep});
    deep.chroma = ChromaSampling::Half422;
    cases.push_back({"4:2:2", deep});
    return cases;
}

// All planes without padding, in the given layout.
Bytes Pack(const PictureView& picture, const PictureFormat& format) {
    Bytes bytes(PictureBytes(format, picture.width, picture.height));
    EXPECT_TRUE(
        CopyPlanes(picture, LayOutPicture(format, picture.width, picture.height, bytes.data())));
    return bytes;
}

// By display number, as FFmpeg shows them.
std::map<int64_t, Bytes> ExpectedPictures(const VideoSettings& settings, const VideoSamples& film) {
    const auto decoder = Decoder::Open({.codec = CodecName(settings.codec)});
    for (const VideoSample& sample : film.samples)
        EXPECT_TRUE(decoder->Send(sample.data, sample.displayNumber));
    decoder->Drain();
    std::map<int64_t, Bytes> pictures;
    while (const auto picture = decoder->Receive()) {
        EXPECT_EQ(ReadPictureNumber(picture->view), picture->time);
        pictures[picture->time] = Pack(picture->view, picture->view.format);
    }
    return pictures;
}

class DecodingTest : public testing::Test {
protected:
    void TearDown() override {
        Calls::Reset();
        EXPECT_EQ(Calls::AliveCount("VPL session"), 0);
        EXPECT_EQ(Calls::AliveCount("VPL decoder"), 0);
    }

    // Three pictures are always under way.
    void ExpectPictures(const VideoSettings& settings, const VideoSamples& film, Memory memory) {
        const auto expected = ExpectedPictures(settings, film);
        DecodingClient client(mDevice.Get(), settings.codec, film.parameterSets, memory);
        ASSERT_EQ(client.status, MFX_ERR_NONE);
        EXPECT_EQ(client.Info().CropW, settings.width);
        EXPECT_EQ(client.Info().CropH, settings.height);
        std::deque<std::pair<DecodingClient::Submitted, int64_t>> waiting;
        for (size_t next = 0; next < film.samples.size() || !waiting.empty();) {
            if (next < film.samples.size()) {
                const VideoSample& sample = film.samples[next++];
                waiting.emplace_back(client.SubmitPatiently(sample.data), sample.displayNumber);
                ASSERT_EQ(waiting.back().first.status, MFX_ERR_NONE);
                if (waiting.size() < 3)
                    continue;
            }
            const auto [submitted, number] = waiting.front();
            waiting.pop_front();
            ASSERT_EQ(client.Wait(submitted), MFX_ERR_NONE);
            EXPECT_TRUE(Pack(client.Look(*submitted.surface),
                             PlanarYCbCr(settings.chroma, settings.bits)) == expected.at(number))
                << number;
            client.Release(submitted.surface);
        }
    }

    const IntelMachine mMachine;
    const COM::Ref<ID3D11Device> mDevice = Direct3D::CreateDevice();
};

TEST_F(DecodingTest, EachPictureLandsInTheSurfaceOfItsSample) {
    for (const auto& [name, settings] : MakeCases()) {
        const VideoSamples film = MakeVideoSamples(settings, kPictures);
        ASSERT_EQ(film.fault, "");
        for (const Memory memory : {Memory::Video, Memory::System}) {
            SCOPED_TRACE(std::string(CodecName(settings.codec)) + ", " + name +
                         (memory == Memory::Video ? ", video memory" : ", system memory"));
            ExpectPictures(settings, film, memory);
        }
    }
}

TEST_F(DecodingTest, RefusesWhatTheHardwareCannotDecode) {
    VideoSettings deep = Small(VideoCodec::H264);
    deep.bits = 10;
    VideoSettings wide = Small(VideoCodec::HEVC);
    wide.chroma = ChromaSampling::Half422;
    VideoSettings large = Small(VideoCodec::H264);
    large.width = 4112;
    large.height = 16;
    for (const VideoSettings& settings : {deep, wide, large}) {
        const VideoSamples film = MakeVideoSamples(settings, 1);
        ASSERT_EQ(film.fault, "");
        const DecodingClient client(mDevice.Get(), settings.codec, film.parameterSets);
        EXPECT_EQ(client.status, MFX_ERR_UNSUPPORTED);
    }
}

TEST_F(DecodingTest, CutHeadersAreRefusedOrWhole) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC}) {
        const Bytes sets = MakeVideoSamples(Small(codec), 1).parameterSets;
        for (size_t size = 0; size < sets.size(); ++size) {
            const Bytes cut(sets.begin(), sets.begin() + ptrdiff_t(size));
            const DecodingClient client(mDevice.Get(), codec, cut);
            EXPECT_THAT(client.status, testing::AnyOf(MFX_ERR_MORE_DATA, MFX_ERR_NULL_PTR,
                                                      MFX_ERR_UNSUPPORTED, MFX_ERR_NONE));
        }
    }
}

// Who begins in the middle gets right pictures or none.
TEST_F(DecodingTest, PicturesWithoutTheirReferencesAreDamaged) {
    VideoSettings settings = Small(VideoCodec::H264);
    settings.bPictures = 2;
    settings.openGroups = true;
    const VideoSamples film = MakeVideoSamples(settings, kPictures);
    DecodingClient client(mDevice.Get(), settings.codec, film.parameterSets);
    ASSERT_EQ(client.SubmitPatiently(film.parameterSets).status, MFX_ERR_MORE_DATA);
    constexpr size_t kStart = 3;
    int64_t firstShown = INT64_MAX;
    int given = 0, leading = 0;
    for (size_t i = kStart; i < film.samples.size(); ++i) {
        const VideoSample& sample = film.samples[i];
        if (sample.isKeyFrame)
            firstShown = std::min(firstShown, sample.displayNumber);
        const bool isDue = sample.displayNumber >= firstShown;
        leading += !isDue && firstShown != INT64_MAX;
        const auto submitted = client.SubmitPatiently(sample.data);
        ASSERT_EQ(submitted.status, MFX_ERR_NONE) << i;
        ASSERT_EQ(client.Wait(submitted) == MFX_ERR_NONE, isDue) << i;
        if (isDue) {
            EXPECT_EQ(ReadPictureNumber(client.Look(*submitted.surface)), sample.displayNumber);
        }
        client.Release(submitted.surface);
        given += isDue;
    }
    EXPECT_GT(given, 12);
    EXPECT_GT(leading, 0);
}

TEST_F(DecodingTest, TheSecondFieldBringsThePicture) {
    const FieldStream stream = MakeFieldStream(3);
    DecodingClient client(mDevice.Get(), VideoCodec::H264, stream.sets);
    ASSERT_EQ(client.status, MFX_ERR_NONE);
    for (size_t frame = 0; frame < stream.frames.size(); ++frame) {
        EXPECT_EQ(client.SubmitPatiently(stream.fields[2 * frame]).status, MFX_ERR_MORE_DATA);
        const auto submitted = client.SubmitPatiently(stream.fields[2 * frame + 1]);
        ASSERT_EQ(client.Wait(submitted), MFX_ERR_NONE);
        EXPECT_TRUE(Pack(client.Look(*submitted.surface), kI420) == stream.frames[frame]);
        client.Release(submitted.surface);
    }
}

TEST_F(DecodingTest, AnotherSizeIsAnotherStream) {
    VideoSettings settings = Small(VideoCodec::H264);
    const VideoSamples film = MakeVideoSamples(settings, 2);
    settings.width += 16;
    const VideoSamples other = MakeVideoSamples(settings, 1);
    DecodingClient client(mDevice.Get(), settings.codec, film.parameterSets);
    const auto expect = [&](const VideoSample& sample, mfxStatus status) {
        const auto submitted = client.SubmitPatiently(sample.data);
        EXPECT_EQ(submitted.status, status);
        if (submitted.point) {
            EXPECT_EQ(client.Wait(submitted), MFX_ERR_NONE);
        }
        client.Release(submitted.surface);
    };
    expect(film.samples[0], MFX_ERR_NONE);
    expect(other.samples[0], MFX_ERR_INCOMPATIBLE_VIDEO_PARAM);
    expect(film.samples[0], MFX_ERR_NONE);
    expect(film.samples[1], MFX_ERR_NONE);
}

TEST_F(DecodingTest, IsBusyWhenFourSamplesWait) {
    VideoSettings settings = Small(VideoCodec::H264);
    settings.speed = EncoderSpeed::Medium; // more references, more surfaces
    const VideoSamples film = MakeVideoSamples(settings, 6);
    DecodingClient client(mDevice.Get(), VideoCodec::H264, film.parameterSets);
    Calls::Delay(kDecodePicture, {}, std::chrono::milliseconds(200));
    std::vector<DecodingClient::Submitted> submitted;
    for (size_t i = 0; i < 4; ++i)
        submitted.push_back(client.Submit(film.samples[i].data));
    EXPECT_EQ(client.Wait(submitted[0], 0), MFX_WRN_IN_EXECUTION);
    // The first one leaves the queue when the decoder takes it up.
    auto next = client.Submit(film.samples[4].data);
    if (next.status == MFX_ERR_NONE)
        next = client.Submit(film.samples[5].data);
    EXPECT_EQ(next.status, MFX_WRN_DEVICE_BUSY);
    for (const auto& one : submitted)
        EXPECT_EQ(client.Wait(one), MFX_ERR_NONE);
    EXPECT_EQ(client.Wait(submitted[0]), MFX_ERR_INVALID_HANDLE); // handed over already
}

TEST_F(DecodingTest, AFailedPictureIsToldAndCostsNoOther) {
    VideoSettings settings = Small(VideoCodec::HEVC);
    settings.keyDistance = 1;
    const VideoSamples film = MakeVideoSamples(settings, 4);
    DecodingClient client(mDevice.Get(), settings.codec, film.parameterSets);
    Calls::Fail(kDecodePicture, {.call = 2});
    for (size_t i = 0; i < film.samples.size(); ++i) {
        Bytes sample = film.samples[i].data;
        if (i == 2)
            sample.resize(sample.size() / 2);
        const auto submitted = client.SubmitPatiently(sample);
        ASSERT_EQ(submitted.status, MFX_ERR_NONE);
        EXPECT_EQ(client.Wait(submitted), i == 1 || i == 2 ? MFX_ERR_ABORTED : MFX_ERR_NONE) << i;
        EXPECT_EQ(submitted.surface->Data.Locked, 0);
        client.Release(submitted.surface);
    }
}

} // namespace
