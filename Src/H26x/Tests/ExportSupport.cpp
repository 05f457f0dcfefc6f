#include "ExportTest.h"

#include <Hessar/AudioEncoder.h>
#include <MainConceptSDK/HEVCEncoder.h>
#include <Samples/MovingPicture.h>

#include <algorithm>
#include <cstring>
#include <random>

using namespace Wendrix;

ExportTest::ExportTest()
    : mFolder(std::filesystem::temp_directory_path() /
              ("wendrix-export-" + std::to_string(getpid()))) {
    std::filesystem::create_directories(mFolder);
    MainConceptSDK::InstallHEVCModule();
}

ExportTest::~ExportTest() {
    std::filesystem::remove_all(mFolder);
}

std::vector<std::string> ExportTest::FilesLeft() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(mFolder))
        names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
}

H26xSettings ExportTest::Settings(Codec codec) const {
    return {.mFrameRate = FramesPerSecond(25),
            .mWidth = 160,
            .mHeight = 90,
            .mProfile = codec == Codec::H264 ? 3 : 1,
            .mLevel = 41,
            .mBitrateMode = 2,
            .mAvgBitrate = 1,
            .mMaxBitrate = 2,
            .mOutputPath = File("film.mp4").u16string(),
            .mQuality = 1};
}

void ExportTest::AddSound(H26xSettings& settings, uint32_t audioCodec) {
    settings.mEncodeAudio = true;
    settings.mAudioEncoder = Hessar::CreateAudioEncoder({.codec = audioCodec});
    settings.mAudioSamplesPerBuffer = uint64_t(kSampleRate / settings.mFrameRate.ToDouble());
}

std::shared_ptr<H26xCodec> ExportTest::MakeSession(Codec codec) {
    if (codec == Codec::H264)
        return std::make_shared<H264Codec>();
    return std::make_shared<HEVCCodec>();
}

int32_t ExportTest::Export(Codec codec, const H26xSettings& settings,
                           const Samples::FilmSource& film) {
    const double seconds = film.frames / settings.mFrameRate.ToDouble();
    return Samples::Export(*MakeSession(codec), settings, film,
                           settings.mEncodeAudio ? Samples::MakeTone(seconds, kSampleRate, 2)
                                                 : Samples::Sound());
}

quonmediatypes::FrameRate FramesPerSecond(int numerator, int denominator) {
    return quonmediatypes::FrameRate(quonmediatypes::kTicksPerSecond * denominator / numerator);
}

Samples::FilmSource NoisyFilm(int frames, int width, int height) {
    return {frames, [=](int frame) {
                Samples::Picture picture = Samples::DrawFrame(frame, width, height);
                std::minstd_rand random(unsigned(frame) + 1);
                for (int y = 0; y < height; ++y)
                    for (int x = 0; x < width; ++x) {
                        uint8_t* const pixel = picture.Row(y) + 4 * x;
                        const int noise = int(random() % 17) - 8;
                        for (int i = 0; i < 3; ++i)
                            pixel[i] = uint8_t(std::clamp(pixel[i] + noise, 0, 255));
                    }
                return picture;
            }};
}

std::map<std::string, std::string> Probe(const std::filesystem::path& file,
                                         const std::string& stream) {
    const Bytes output =
        ReadToolOutput("ffprobe -v error -count_packets -select_streams " + stream +
                       " -show_streams -of default=nokey=0:noprint_wrappers=1 " + file.string());
    std::map<std::string, std::string> values;
    std::string line;
    for (const uint8_t character : output) {
        if (character != '\n') {
            line += char(character);
            continue;
        }
        if (const size_t equals = line.find('='); equals != std::string::npos)
            values.emplace(line.substr(0, equals), line.substr(equals + 1));
        line.clear();
    }
    return values;
}

std::string MediaInfo(const std::filesystem::path& file, const std::string& what) {
    const Bytes output = RunTool("mediainfo '--Inform=" + what + "' " + file.string());
    const std::string text(output.begin(), output.end());
    return text.substr(0, text.find('\n'));
}

Bytes DecodePictures(const std::filesystem::path& file, const std::string& pixelFormat) {
    return RunTool("ffmpeg -v error -i " + file.string() + " -map 0:v -f rawvideo -pix_fmt " +
                   pixelFormat + " -");
}

Samples::Sound DecodeSound(const std::filesystem::path& file) {
    // Silence where a container's sound begins later than its pictures.
    const Bytes bytes = RunTool("ffmpeg -v error -i " + file.string() +
                                " -map 0:a -af aresample=async=1:first_pts=0 -ac 1 -ar 48000"
                                " -f f32le -");
    Samples::Sound sound(bytes.size() / sizeof(float));
    std::memcpy(sound.data(), bytes.data(), sound.size() * sizeof(float));
    return sound;
}
