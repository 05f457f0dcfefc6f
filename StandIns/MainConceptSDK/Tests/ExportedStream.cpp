#include "ExportedStream.h"

#include <FFmpegBridge/Planes.h>

#include <gtest/gtest.h>

using namespace FFmpegBridge;
using namespace TestFilms;

h264_v_settings SmallH264() {
    h264_v_settings settings;
    EXPECT_EQ(h264OutVideoDefaultSettings(5, 320, 180, 25, 0, nullptr, &settings, nullptr), 0);
    settings.bitRate = 500'000;
    settings.maximumBitRate = 1'000'000;
    settings.bufferSize = 125'000;
    return settings;
}

hevc_v_settings SmallHEVC() {
    MainConceptSDK::InstallHEVCModule();
    hevc_v_settings settings;
    EXPECT_EQ(Fennick::HEVCModuleLoader().hevcOutVideoDefaults(nullptr, &settings, 0, 0), 0);
    settings.width = 320;
    settings.height = 180;
    settings.bitRate = 500'000;
    settings.maximumBitRate = 1'000'000;
    settings.keyFrameInterval = 25;
    return settings;
}

FilmPictures::FilmPictures(int width, int height, int count, FieldOrder fieldOrder, int noise)
    : mWidth(width), mHeight(height) {
    for (int number = 0; number < count; ++number) {
        const Picture drawn = DrawMovingPicture({kNV12, width, height, fieldOrder, noise}, number);
        Bytes& picture = mPictures.emplace_back(PictureBytes(kNV12, width, height));
        EXPECT_TRUE(CopyPlanes(drawn.view, LayOutPicture(kNV12, width, height, picture.data())));
    }
}

mc_video_format FormatOf(Ratio rate) {
    return {.frameRateNumerator = rate.numerator, .frameRateDenominator = rate.denominator};
}

StreamWriter::StreamWriter(const h264_v_settings& settings)
    : mH264(h264OutVideoNew(nullptr, &settings, 0, -1, 0, 0)) {}

StreamWriter::StreamWriter(const hevc_v_settings& settings)
    : mHEVC(mModule.hevcOutVideoNew(nullptr, &settings, 0, -1, 0, 0)) {}

StreamWriter::~StreamWriter() {
    if (mH264)
        h264OutVideoFree(mH264);
    if (mHEVC)
        mModule.hevcOutVideoFree(mHEVC);
}

bool StreamWriter::Begin(bufstream& output, const mc_option* options) {
    return (mH264 ? h264OutVideoInit(mH264, &output, options)
                  : mModule.hevcOutVideoInit(mHEVC, &output, options)) == 0;
}

bool StreamWriter::Put(const void* top, int32_t rowBytes, int32_t width, int32_t height,
                       uint32_t format) {
    return (mH264 ? h264OutVideoPutFrame(mH264, top, rowBytes, width, height, format, 0)
                  : mModule.hevcOutVideoPutFrame(mHEVC, top, rowBytes, width, height, format, 0)) ==
           0;
}

bool StreamWriter::Put(const FilmPictures& film, size_t number) {
    return Put(film[number], film.Width(), film.Width(), film.Height(), kPictureNV12);
}

bool StreamWriter::End(bool abort) {
    return (mH264 ? h264OutVideoDone(mH264, abort) : mModule.hevcOutVideoDone(mHEVC, abort)) == 0;
}

namespace {

void RunPass(StreamWriter& writer, const FilmPictures& film, bufstream& output,
             const mc_option* options) {
    ASSERT_TRUE(writer.Exists());
    ASSERT_TRUE(writer.Begin(output, options));
    for (size_t i = 0; i < film.Count(); ++i)
        ASSERT_TRUE(writer.Put(film, i));
    ASSERT_TRUE(writer.End());
}

// What lies between the passes is all that two passes have in common.
struct PassStreams {
    explicit PassStreams(const std::filesystem::path& path)
        : statistics(MainConceptSDK::OpenStatistics(path.u16string())),
          sink(MainConceptSDK::NewMemorySink(0x20100)), options{
                                                            {kOptionStatistics, statistics.get()},
                                                            {}} {}

    StreamOwner statistics, sink;
    mc_option options[2];
};

} // namespace

void Encode(const h264_v_settings& settings, const FilmPictures& film,
            const std::filesystem::path& path, int passes) {
    const StreamOwner output = Writer(path);
    if (passes == 1) {
        StreamWriter writer(settings);
        return RunPass(writer, film, *output, nullptr);
    }
    PassStreams streams(path);
    for (const int pass : {1, 2}) {
        h264_v_settings passSettings = settings;
        passSettings.pass = pass;
        StreamWriter writer(passSettings);
        RunPass(writer, film, pass == 1 ? *streams.sink : *output, streams.options);
    }
}

void Encode(const hevc_v_settings& settings, const FilmPictures& film,
            const std::filesystem::path& path, int passes) {
    const StreamOwner output = Writer(path);
    StreamWriter writer(settings);
    if (passes == 1)
        return RunPass(writer, film, *output, nullptr);
    PassStreams streams(path);
    RunPass(writer, film, *streams.sink, streams.options);
    RunPass(writer, film, *output, streams.options);
}
