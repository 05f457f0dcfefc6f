/*
 * Checks the H.264 and HEVC decoder transforms and the video processor with films encoded on the
 * spot. FFmpeg decodes the same samples for a comparison byte by byte; where that doesn't fit, the
 * picture's number is read out of the image. A test sends one sample, fetches its picture, and
 * answers a stream change by taking an offered type before it fetches again. Display numbers
 * travel as sample times and tie pictures to their expected bytes.
 */
#include "VideoClient.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/Decoder.h>
#include <FFmpegBridge/Planes.h>
#include <TestFilms/MovingPicture.h>
#include <TestFilms/VideoSamples.h>

#include <gmock/gmock.h>

#include <map>

using namespace FFmpegBridge;
using namespace TestFilms;
using namespace MediaFoundation;

namespace {

constexpr int kPictures = 20;

struct Case {
    const char* name;
    VideoSettings settings;
};

// The flush test takes the first case, 8-bit H.264, by its index. 322 by 182 is no multiple of 16:
// H.264 codes it as 336 by 192, so a picture matches only when the decoder crops it.
std::vector<Case> MakeCases() {
    std::vector<Case> cases;
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC}) {
        VideoSettings settings{.codec = codec,
                               .width = 322,
                               .height = 182,
                               .speed = EncoderSpeed::Ultrafast,
                               .keyDistance = 9,
                               .openGroups = true,
                               .bPictures = 3,
                               .bPyramid = true};
        cases.push_back({"8 bits", settings});
        settings.bits = 10;
        cases.push_back({"10 bits", settings});
    }
    return cases;
}

// By display number, as FFmpeg shows them.
std::map<int64_t, Bytes> ExpectedPictures(const VideoSettings& settings, const VideoSamples& film) {
    // The display number goes in as the time and comes back with the picture, as the key of the
    // map.
    const auto decoder = Decoder::Open({.codec = CodecName(settings.codec)});
    for (const VideoSample& sample : film.samples)
        EXPECT_TRUE(decoder->Send(sample.data, sample.displayNumber));
    // Without the drain FFmpeg would keep back the last pictures, which wait for reordering, and
    // the map would lack them.
    decoder->Drain();
    std::map<int64_t, Bytes> pictures;
    while (const auto picture = decoder->Receive()) {
        const PictureFormat format = settings.bits == 8 ? kNV12 : kP010;
        Bytes& bytes = pictures[picture->time];
        bytes.resize(PictureBytes(format, settings.width, settings.height));
        EXPECT_TRUE(CopyPlanes(
            picture->view, LayOutPicture(format, settings.width, settings.height, bytes.data())));
    }
    return pictures;
}

// Tests keep samples and transforms in locals, which are gone when TearDown counts. The device is
// a member and still lives then, so it isn't among the kinds counted.
class VideoDecoderTest : public testing::Test {
protected:
    VideoDecoderTest() { SpoilReleasedPictures(true); }
    void TearDown() override {
        SpoilReleasedPictures(false);
        Calls::Reset();
        EXPECT_THAT(Direct3D::TakeMessages(), testing::IsEmpty());
        for (const char* kind : {"IMFSample", "IMFDXGIBuffer", "IMFTransform"})
            EXPECT_EQ(Calls::AliveCount(kind), 0) << kind;
    }

    // The output type is taken before any data has come, so a stream of another depth or size
    // shows up later as a stream change. ASSERT can't stand here, as it returns without a value.
    COM::Ref<IMFTransform> Open(VideoCodec codec, uint32_t width, uint32_t height) {
        const bool isH264 = codec == VideoCodec::H264;
        COM::Ref<IMFTransform> decoder =
            CreateOnDevice(isH264 ? kH264Decoder : kHEVCDecoder, mDevice.Get());
        const GUID subtype = isH264 ? MFVideoFormat_H264 : MFVideoFormat_HEVC;
        EXPECT_EQ(decoder->SetInputType(0, MakeType(subtype, width, height).Get(), 0), S_OK);
        EXPECT_EQ(TakeOfferedType(*decoder), S_OK);
        return decoder;
    }

    static HRESULT Send(IMFTransform& decoder, const VideoSample& sample) {
        const COM::Ref<IMFSample> input = MakeSample(sample.data);
        EXPECT_EQ(input->SetTime(sample.displayNumber), S_OK);
        return decoder.ProcessInput(0, input.Get(), 0);
    }

    // Declared before the device, so it is made first and ends last.
    const Start mStart;
    const COM::Ref<ID3D11Device> mDevice = Direct3D::CreateDevice();
};

} // namespace

// Six pictures are always open, more than an array has.
TEST_F(VideoDecoderTest, EachPictureComesRightAfterItsSample) {
    for (const auto& [name, settings] : MakeCases()) {
        SCOPED_TRACE(std::string(CodecName(settings.codec)) + ", " + name);
        const VideoSamples film = MakeVideoSamples(settings, kPictures);
        ASSERT_EQ(film.fault, "");
        const std::map<int64_t, Bytes> expected = ExpectedPictures(settings, film);
        const COM::Ref<IMFTransform> decoder =
            Open(settings.codec, uint32_t(settings.width), uint32_t(settings.height));
        std::vector<COM::Ref<IMFSample>> open;
        int changes = 0;
        const auto check = [&](IMFSample& sample) {
            int64_t time = -1;
            EXPECT_EQ(sample.GetTime(&time), S_OK);
            EXPECT_TRUE(Read(sample).bytes == expected.at(time)) << time;
        };
        for (const VideoSample& sample : film.samples) {
            ASSERT_EQ(Send(*decoder, sample), S_OK);
            // One input is held until its output is fetched. The refused sample leaves no trace:
            // below, a single picture comes out.
            EXPECT_EQ(Send(*decoder, sample), MF_E_NOTACCEPTING);
            Output output = Fetch(*decoder);
            if (output.result == MF_E_TRANSFORM_STREAM_CHANGE) {
                ++changes;
                // The change is reported until a type is taken. The picture isn't lost: the fetch
                // after that gives it without a new sample.
                EXPECT_EQ(Fetch(*decoder).result, MF_E_TRANSFORM_STREAM_CHANGE);
                ASSERT_EQ(TakeOfferedType(*decoder), S_OK);
                output = Fetch(*decoder);
            }
            ASSERT_EQ(output.result, S_OK) << sample.displayNumber;
            EXPECT_EQ(Fetch(*decoder).result, MF_E_TRANSFORM_NEED_MORE_INPUT);
            int64_t time = -1;
            EXPECT_EQ(output.sample->GetTime(&time), S_OK);
            EXPECT_EQ(time, sample.displayNumber);
            open.push_back(output.sample);
            // The seventh picture has the oldest one checked and released, so six stay open while
            // the decoder goes on. A surface used again too early would show as wrong bytes.
            if (open.size() > 6) {
                check(*open.front());
                open.erase(open.begin());
            }
        }
        for (const COM::Ref<IMFSample>& sample : open)
            check(*sample);
        // Open takes its type before the stream is known, and that type fits 8 bits. Ten bits need
        // another, once, and not again at later key pictures.
        EXPECT_EQ(changes, settings.bits == 8 ? 0 : 1);
    }
}

TEST_F(VideoDecoderTest, AnotherSizeIsAStreamChange) {
    const COM::Ref<IMFTransform> decoder = Open(VideoCodec::H264, 64, 48);
    VideoSettings settings{.width = 130, .height = 66, .speed = EncoderSpeed::Ultrafast};
    const VideoSamples film = MakeVideoSamples(settings, 1);
    ASSERT_EQ(Send(*decoder, film.samples[0]), S_OK);
    EXPECT_EQ(Fetch(*decoder).result, MF_E_TRANSFORM_STREAM_CHANGE);
    // The type that was good at Open no longer is, once the stream has told its size. Refusing it
    // leaves the picture waiting.
    EXPECT_EQ(decoder->SetOutputType(0, MakeType(MFVideoFormat_NV12, 64, 48).Get(), 0),
              kRefusedType);
    ASSERT_EQ(TakeOfferedType(*decoder), S_OK);
    const Output output = Fetch(*decoder);
    ASSERT_EQ(output.result, S_OK);
    ReadPicture picture = Read(*output.sample);
    EXPECT_EQ(picture.width, 130);
    EXPECT_EQ(picture.height, 66);
    EXPECT_EQ(ReadPictureNumber(picture.View()), 0);
}

// From every sample on: a picture is right, or there is none.
TEST_F(VideoDecoderTest, GivesNoWrongPictureAfterAFlush) {
    const VideoSettings settings = MakeCases()[0].settings;
    const VideoSamples film = MakeVideoSamples(settings, kPictures);
    const std::map<int64_t, Bytes> expected = ExpectedPictures(settings, film);
    const COM::Ref<IMFTransform> decoder = Open(settings.codec, 322, 182);
    // Each round starts one sample later on a flushed decoder: twenty samples make 20 + 19 + ... +
    // 1 = 210 sends, each counted as given or held.
    int given = 0, held = 0;
    for (size_t first = 0; first < film.samples.size(); ++first) {
        ASSERT_EQ(decoder->ProcessMessage(MFT_MESSAGE_COMMAND_FLUSH, 0), S_OK);
        for (size_t i = first; i < film.samples.size(); ++i) {
            ASSERT_EQ(Send(*decoder, film.samples[i]), S_OK);
            const Output output = Fetch(*decoder);
            // A held picture doesn't come later either: whatever the next fetch gives has to match
            // the next sample.
            if (output.result == MF_E_TRANSFORM_NEED_MORE_INPUT) {
                ++held;
                continue;
            }
            ASSERT_EQ(output.result, S_OK);
            ASSERT_TRUE(Read(*output.sample).bytes == expected.at(film.samples[i].displayNumber));
            ++given;
        }
    }
    // The loop alone would pass a decoder that holds everything back, or a film in which no
    // reference is ever missing.
    EXPECT_GT(given, 50);
    EXPECT_GT(held, 10);
}

TEST_F(VideoDecoderTest, TellsWhatItCantDecode) {
    VideoSettings settings{.width = 64, .height = 48, .chroma = ChromaSampling::Half422};
    VideoSamples film = MakeVideoSamples(settings, 2);
    const COM::Ref<IMFTransform> decoder = Open(VideoCodec::H264, 64, 48);
    ASSERT_EQ(Send(*decoder, film.samples[0]), S_OK);
    EXPECT_EQ(Fetch(*decoder).result, kBadData);

    settings.chroma = ChromaSampling::Quarter420;
    film = MakeVideoSamples(settings, 2);
    // Cuts off the end of the picture. The sample has to be longer than 40 bytes, or the unsigned
    // size would wrap.
    film.samples[0].data.resize(film.samples[0].data.size() - 40);
    ASSERT_EQ(Send(*decoder, film.samples[0]), S_OK);
    EXPECT_EQ(Fetch(*decoder).result, kBadData);
    ASSERT_EQ(Send(*decoder, {}), S_OK);
    EXPECT_LT(Fetch(*decoder).result, 0);
}

TEST_F(VideoDecoderTest, EndedStreamsHoldNoTexture) {
    const VideoSamples film = MakeVideoSamples({.width = 64, .height = 48}, 12);
    const COM::Ref<IMFTransform> decoder = Open(VideoCodec::H264, 64, 48);
    std::vector<COM::Ref<IMFSample>> open;
    const auto decode = [&](const VideoSample& sample) {
        ASSERT_EQ(Send(*decoder, sample), S_OK);
        open.push_back(Fetch(*decoder).sample);
    };
    for (const VideoSample& sample : film.samples)
        decode(sample);
    // Twelve open pictures in three textures: each texture is an array, and pictures share it as
    // slices.
    EXPECT_EQ(Calls::AliveCount("Direct3D 11 texture"), 3);
    open.clear();
    // The first sample again begins a new stream. With one texture alive, the arrays of the
    // released pictures are not all kept.
    decode(film.samples[0]);
    EXPECT_EQ(Calls::AliveCount("Direct3D 11 texture"), 1);
    open.clear();
    EXPECT_EQ(decoder->ProcessMessage(MFT_MESSAGE_NOTIFY_RELEASE_RESOURCES, 0), S_OK);
    EXPECT_EQ(Calls::AliveCount("Direct3D 11 texture"), 0);
}

TEST_F(VideoDecoderTest, TheProcessorChangesSizeAndDepth) {
    struct Way {
        int bits;
        GUID subtype;
        uint32_t width, height;
    };
    // Deeper, shallower, half the size, twice the size. 161 by 91 is odd both ways, so halving it
    // for chroma leaves a remainder.
    for (const Way& way :
         {Way{8, MFVideoFormat_P010, 322, 182}, Way{10, MFVideoFormat_NV12, 322, 182},
          Way{8, MFVideoFormat_NV12, 161, 91}, Way{10, MFVideoFormat_P010, 644, 364}}) {
        VideoSettings settings{.codec = VideoCodec::HEVC,
                               .width = 322,
                               .height = 182,
                               .speed = EncoderSpeed::Ultrafast};
        settings.bits = way.bits;
        const VideoSamples film = MakeVideoSamples(settings, 3);
        const COM::Ref<IMFTransform> decoder = Open(VideoCodec::HEVC, 322, 182);
        const COM::Ref<IMFTransform> processor =
            CreateOnDevice(CLSID_VideoProcessorMFT, mDevice.Get());
        ASSERT_EQ(Send(*decoder, film.samples[0]), S_OK);
        Output decoded = Fetch(*decoder);
        if (decoded.result == MF_E_TRANSFORM_STREAM_CHANGE) {
            ASSERT_EQ(TakeOfferedType(*decoder), S_OK);
            decoded = Fetch(*decoder);
        }
        ASSERT_EQ(decoded.result, S_OK);

        // The decoder's own type, with what has to go.
        COM::Ref<IMFMediaType> type;
        ASSERT_EQ(decoder->GetOutputCurrentType(0, type.Receive()), S_OK);
        EXPECT_EQ(processor->ProcessInput(0, decoded.sample.Get(), 0), kTypeNotSet);
        ASSERT_EQ(processor->SetInputType(0, type.Get(), 0), S_OK);
        type->SetGUID(MF_MT_SUBTYPE, way.subtype);
        // Width in the upper half, height in the lower: 161 by 91 gives 0xA10000005B. Without the
        // cast, shifting 32 bits by 32 would be undefined.
        type->SetUINT64(MF_MT_FRAME_SIZE, uint64_t(way.width) << 32 | way.height);
        // Aperture, stride and sample size still describe the decoder's picture and contradict the
        // new subtype or size, until they are deleted.
        EXPECT_EQ(processor->SetOutputType(0, type.Get(), 0), kRefusedType);
        for (const GUID& key : {kAperture, kStride, kSampleSize})
            EXPECT_EQ(type->DeleteItem(key), S_OK);
        ASSERT_EQ(processor->SetOutputType(0, type.Get(), 0), S_OK);

        ASSERT_EQ(processor->ProcessInput(0, decoded.sample.Get(), 0), S_OK);
        EXPECT_EQ(processor->ProcessInput(0, decoded.sample.Get(), 0), MF_E_NOTACCEPTING);
        const Output output = Fetch(*processor);
        ASSERT_EQ(output.result, S_OK);
        EXPECT_EQ(Fetch(*processor).result, MF_E_TRANSFORM_NEED_MORE_INPUT);
        ReadPicture source = Read(*decoded.sample);
        // The source has been read by now, as its sample goes here. The output must stay whole
        // without it.
        decoded = {};
        ReadPicture picture = Read(*output.sample);
        EXPECT_EQ(picture.format, way.subtype == MFVideoFormat_P010 ? kP010 : kNV12);
        EXPECT_EQ(picture.width, int(way.width));
        EXPECT_EQ(picture.height, int(way.height));
        EXPECT_EQ(ReadPictureNumber(picture.View()), film.samples[0].displayNumber);
        // True for the first way alone: the third has 8 bits too, but is 161 wide. Each value
        // moves to the high byte of a little-endian word: 0x80 becomes the bytes 0x00, 0x80, which
        // read 0x8000.
        const bool onlyGetsDeeper = way.bits == 8 && picture.width == source.width;
        for (size_t i = 0; onlyGetsDeeper && i < source.bytes.size(); ++i)
            ASSERT_EQ(picture.bytes[2 * i] | picture.bytes[2 * i + 1] << 8, source.bytes[i] << 8);
    }
}

// Open makes no ProcessInput call, so call 2 is the second Send. The first picture fails for want
// of a texture, the second sample is refused once, then decodes when sent again: neither failure
// sticks.
TEST_F(VideoDecoderTest, PlannedFailuresReachTheCaller) {
    const VideoSamples film = MakeVideoSamples({.width = 64, .height = 48}, 3);
    const COM::Ref<IMFTransform> decoder = Open(VideoCodec::H264, 64, 48);
    Calls::Fail("VideoDecoder.ProcessInput", {.call = 2});
    Calls::Fail("ID3D11Device.CreateTexture2D");
    ASSERT_EQ(Send(*decoder, film.samples[0]), S_OK);
    EXPECT_LT(Fetch(*decoder).result, 0);
    EXPECT_EQ(Send(*decoder, film.samples[1]), E_FAIL);
    ASSERT_EQ(Send(*decoder, film.samples[1]), S_OK);
    EXPECT_EQ(Fetch(*decoder).result, S_OK);
}
