#include "NvidiaVideoSDK/nvcuvid.h"

#include <Calls/Calls.h>
#include <TestFilms/FieldStream.h>
#include <TestFilms/VideoSamples.h>

#include <gmock/gmock.h>

#include <algorithm>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

// Notes what the parser says, in its order.
class Listener {
public:
    explicit Listener(cudaVideoCodec codec) {
        CUVIDPARSERPARAMS parameters{.CodecType = codec,
                                     .ulMaxNumDecodeSurfaces = 1,
                                     .pUserData = this,
                                     .pfnSequenceCallback = OnSequence,
                                     .pfnDecodePicture = OnPicture};
        EXPECT_EQ(cuvidCreateVideoParser(&mParser, &parameters), CUDA_SUCCESS);
    }
    ~Listener() { cuvidDestroyVideoParser(mParser); }

    void Parse(const std::vector<uint8_t>& bytes, int64_t time, uint32_t flags = 0) {
        CUVIDSOURCEDATAPACKET packet{flags, uint32_t(bytes.size()), bytes.data(), time};
        EXPECT_EQ(cuvidParseVideoData(mParser, &packet), CUDA_SUCCESS);
    }

    std::vector<CUVIDEOFORMAT> sequences;
    std::vector<int64_t> times;
    std::vector<int32_t> surfaces;
    std::vector<std::vector<uint8_t>> pictures;

private:
    static int OnSequence(void* listener, CUVIDEOFORMAT* format) {
        static_cast<Listener*>(listener)->sequences.push_back(*format);
        return int(format->min_num_decode_surfaces);
    }
    static int OnPicture(void* listener, CUVIDPICPARAMS* picture) {
        auto& self = *static_cast<Listener*>(listener);
        EXPECT_FALSE(self.sequences.empty());
        self.times.push_back(picture->timestamp);
        self.surfaces.push_back(picture->CurrPicIdx);
        self.pictures.emplace_back(picture->pBitstreamData,
                                   picture->pBitstreamData + picture->nBitstreamDataLen);
        return 1;
    }

    CUvideoparser mParser = nullptr;
};

bool Contains(const std::vector<uint8_t>& whole, const std::vector<uint8_t>& part) {
    return std::search(whole.begin(), whole.end(), part.begin(), part.end()) != whole.end();
}

void Append(std::vector<uint8_t>& bytes, const std::vector<uint8_t>& more) {
    bytes.insert(bytes.end(), more.begin(), more.end());
}

} // namespace

TEST(VideoParser, TellsFormatAndPicturesInTheirOrder) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC}) {
        const VideoSettings settings{.codec = codec,
                                     .width = 162,
                                     .height = 128,
                                     .bits = 10,
                                     .keyDistance = 6,
                                     .bPictures = 2,
                                     .slices = 2,
                                     .delimiters = true};
        const VideoSamples film = MakeVideoSamples(settings, 12, {.setsInKeySamples = false});
        ASSERT_EQ(film.fault, "");
        const cudaVideoCodec type =
            codec == VideoCodec::H264 ? cudaVideoCodec_H264 : cudaVideoCodec_HEVC;

        Listener listener(type);
        listener.Parse(film.parameterSets, 0); // once, and alone
        EXPECT_TRUE(listener.sequences.empty());
        std::vector<uint8_t> several; // pictures in one packet
        for (size_t i = 1; i < film.samples.size(); ++i)
            Append(several, film.samples[i].data);
        listener.Parse(film.samples[0].data, 1);
        listener.Parse(several, 2);

        ASSERT_EQ(listener.sequences.size(), 1u);
        const CUVIDEOFORMAT& format = listener.sequences.front();
        EXPECT_EQ(format.codec, type);
        EXPECT_EQ(format.chroma_format, cudaVideoChromaFormat_420);
        EXPECT_EQ(format.bit_depth_luma_minus8, 2u);
        EXPECT_TRUE(format.progressive_sequence);
        EXPECT_EQ(format.display_area, (CUVIDEOFORMAT::Area{0, 0, 162, 128}));
        EXPECT_GE(format.coded_width, 162u);
        ASSERT_EQ(listener.pictures.size(), film.samples.size());
        EXPECT_EQ(listener.times[0], 1);
        EXPECT_EQ(listener.times[11], 2);
        for (size_t i = 0; i < film.samples.size(); ++i) {
            EXPECT_EQ(listener.surfaces[i], int(i % format.min_num_decode_surfaces));
            // Of the four bytes that begin a unit three are needed.
            std::vector<uint8_t> sample = film.samples[i].data;
            sample.erase(sample.begin());
            EXPECT_TRUE(Contains(listener.pictures[i], sample)) << i;
            // Whoever begins here finds the sets.
            if (film.samples[i].isKeyFrame) {
                EXPECT_GE(listener.pictures[i].size(),
                          film.samples[i].data.size() + film.parameterSets.size() - 8)
                    << i;
            }
        }

        // Each end of a stream and each change of size begins a sequence.
        listener.Parse({}, 3, CUVID_PKT_ENDOFSTREAM);
        listener.Parse(film.samples[6].data, 4);
        EXPECT_EQ(listener.sequences.size(), 2u);
        VideoSettings other = settings;
        other.width = 200;
        listener.Parse(MakeVideoSamples(other, 1).samples.front().data, 5);
        ASSERT_EQ(listener.sequences.size(), 3u);
        EXPECT_EQ(listener.sequences.back().display_area.right, 200);
    }
    EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
}

// Decoders would read all that ever came before each key picture.
TEST(VideoParser, ASetReplacesTheOneWithItsNumber) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC}) {
        Listener listener(codec == VideoCodec::H264 ? cudaVideoCodec_H264 : cudaVideoCodec_HEVC);
        VideoSamples film;
        for (const int width : {320, 192, 160}) {
            film = MakeVideoSamples({.codec = codec, .width = width, .height = 128}, 1,
                                    {.setsInKeySamples = false});
            ASSERT_EQ(film.fault, "");
            listener.Parse(film.parameterSets, 0);
        }
        const std::vector<uint8_t>& sample = film.samples[0].data;
        listener.Parse(sample, 1);
        ASSERT_EQ(listener.pictures.size(), 1u);
        EXPECT_EQ(listener.sequences.front().display_area.right, 160);
        EXPECT_LE(listener.pictures[0].size(), film.parameterSets.size() + sample.size());
    }
}

// Whether they share a packet or not. A field without its other one is a picture, too.
TEST(VideoParser, TwoFieldsAreOnePicture) {
    const FieldStream film = MakeFieldStream(3);
    Listener listener(cudaVideoCodec_H264);
    listener.Parse(film.sets, 0);
    listener.Parse(film.fields[0], 1);
    EXPECT_TRUE(listener.pictures.empty());
    listener.Parse(film.fields[1], 2);
    std::vector<uint8_t> both = film.fields[2];
    Append(both, film.fields[3]);
    listener.Parse(both, 3);
    listener.Parse(film.fields[4], 4);
    listener.Parse({}, 5, CUVID_PKT_ENDOFSTREAM);
    EXPECT_EQ(listener.times, (std::vector<int64_t>{2, 3, 4}));
    ASSERT_EQ(listener.sequences.size(), 1u);
    EXPECT_FALSE(listener.sequences.front().progressive_sequence);
    both.erase(both.begin()); // of the four bytes that begin a unit three are needed
    EXPECT_TRUE(Contains(listener.pictures[1], both));
}

TEST(VideoParser, AFieldThatComesAgainIsNoOtherPicture) {
    const FieldStream film = MakeFieldStream(2);
    Listener listener(cudaVideoCodec_H264);
    listener.Parse(film.sets, 0);
    int64_t time = 0;
    for (const size_t field : {0, 0, 1, 1, 2, 3})
        listener.Parse(film.fields[field], ++time);
    ASSERT_EQ(listener.times, (std::vector<int64_t>{3, 4, 6}));
    EXPECT_EQ(listener.pictures[1], listener.pictures[0]);
}

TEST(VideoParser, ALostFieldTakesNoOtherPictureWithIt) {
    const FieldStream film = MakeFieldStream(4);
    Listener listener(cudaVideoCodec_H264);
    listener.Parse(film.sets, 0);
    for (const size_t field : {0, 1, 3, 4, 5, 6, 7}) // the second picture has its lower field alone
        listener.Parse(film.fields[field], int64_t(field));
    EXPECT_EQ(listener.times, (std::vector<int64_t>{1, 3, 5, 7}));
}
