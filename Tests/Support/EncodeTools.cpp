/*
 * Runs encoders over drawn films and checks the files they write with ffprobe and ffmpeg.
 * MakeSettings gives a starting point that tests can alter, and Encode takes the encoder through
 * PutSettings, StartEncode, a Push for each picture and FinishEncode. DrawPicture depends only on
 * the settings, the number and the noise, so DrawFilm can supply the same film again for Likeness
 * to compare with what Decode reads from the file. ExpectStream checks the stream's fields, its
 * length and the places of its key frames. The last two functions try a doubled start and an end
 * of the library during an export.
 */
#include "EncodeTools.h"

#include "Wendrix/EncoderManager.h"
#include "Wendrix/HwAccEncVideoCodecHelper.h"

#include <quonmediatypes/PixelFormat.h>

#include <atomic>
#include <cmath>
#include <cstring>
#include <future>
#include <sstream>

using namespace Wendrix;

namespace EncodeTools {

namespace {

// Splits the tool's output at line breaks; a last line without one counts too.
std::vector<std::string> ReadLines(const std::string& command) {
    const Bytes text = ReadToolOutput(command);
    std::istringstream stream(std::string(text.begin(), text.end()));
    std::vector<std::string> lines;
    for (std::string line; std::getline(stream, line);)
        lines.push_back(line);
    return lines;
}

} // namespace

std::shared_ptr<EncodeSettings> MakeSettings(HwAccCodecType codec, const std::string& path) {
    std::shared_ptr<EncodeSettings> settings;
    if (codec == HwAccCodecType::H264) {
        settings = std::make_shared<H264EncodeSettings>();
        settings->mProfile = 3;
    } else {
        // Keeps the derived type at hand for mQuality, which is set through it before the pointer
        // becomes one to the base.
        const auto hevc = std::make_shared<HEVCEncodeSettings>();
        hevc->mQuality = 15;
        settings = hevc;
    }
    settings->mOutputFilePath = std::filesystem::path(path).u16string();
    settings->mWidth = kWidth;
    settings->mHeight = kHeight;
    settings->mFrameRate = quonmediatypes::FrameRate(quonmediatypes::kTicksPerSecond / 25);
    settings->mAvgBitrate = 1000;
    settings->mMaxBitrate = 2000;
    settings->mUseKeyFrameDistance = true;
    settings->mKeyFrameDistance = 12;
    settings->mLevel = 41;
    settings->mBitrateMode = 2;
    return settings;
}

bool Is10Bit(const EncodeSettings& settings) {
    constexpr int32_t kMain10 = 1, kHigh10 = 4;
    // The same number means different profiles for the two codecs, so the type of the settings
    // decides which constant counts: 1 is 10 bits for HEVC, but 4 for H.264.
    const bool isHEVC = dynamic_cast<const HEVCEncodeSettings*>(&settings);
    return settings.mProfile == (isHEVC ? kMain10 : kHigh10);
}

HEVCEncodeSettings& HEVC(EncodeSettings& settings) {
    // Casting to a reference throws std::bad_cast when the settings are not HEVC's, so a wrong
    // call can't go on unnoticed.
    return dynamic_cast<HEVCEncodeSettings&>(settings);
}

FFmpegBridge::Picture DrawPicture(const EncodeSettings& settings, int number, int noise) {
    return TestFilms::DrawMovingPicture(
        {.format = Is10Bit(settings) ? FFmpegBridge::kP010 : FFmpegBridge::kNV12,
         .width = settings.mWidth,
         .height = settings.mHeight,
         .fieldOrder = FFmpegBridge::FieldOrder(settings.mFieldType),
         .noise = noise},
        number);
}

Samples::Picture ToFrame(const FFmpegBridge::PictureView& picture) {
    const bool is10Bit = picture.format == FFmpegBridge::kP010;
    Samples::Picture frame(is10Bit ? quonmediatypes::kPixelFormat_p010
                                   : quonmediatypes::kPixelFormat_nv12,
                           picture.width, picture.height);
    // Half as many rows of chroma follow those of luma, so 90 rows of picture make 135 here. They
    // are copied one by one because the steps of source and frame may differ; a row has as many
    // bytes as the picture is wide, or twice that for P010.
    for (int y = 0; y < picture.height * 3 / 2; ++y) // the rows of chroma follow
        std::memcpy(frame.Row(y), picture.planes[0] + picture.rowSteps[0] * y,
                    size_t(picture.width) * (is10Bit ? 2 : 1));
    return frame;
}

int32_t Push(Encoder& encoder, const FFmpegBridge::Picture& picture) {
    const FFmpegBridge::PictureView& view = picture.view;
    // Intel's encoders take a pointer to a reference to a host's frame where the others take the
    // pixels themselves. That frame is a copy that lives only until this function returns.
    if (encoder.GetVendor() != CodecVendor::Intel)
        return encoder.PushSingleFrame(view.planes[0], int32_t(view.rowSteps[0]), view.width,
                                       view.height);
    const Samples::Picture frame = ToFrame(view);
    const EncodeFrameRef reference{frame.Handle()};
    return encoder.PushSingleFrame(&reference, frame.RowStep(), view.width, view.height);
}

// Stops at the first failure and returns it. FinishEncode is called in any case, so that an export
// is also ended after a failure, but its own answer counts only when nothing failed before.
int32_t Encode(Encoder& encoder, const std::shared_ptr<EncodeSettings>& settings, int pictures,
               int noise) {
    int32_t answer = encoder.PutSettings(settings);
    if (answer == 0)
        answer = encoder.StartEncode();
    for (int i = 0; i < pictures && answer == 0; ++i)
        answer = Push(encoder, DrawPicture(*settings, i, noise));
    const int32_t finish = encoder.FinishEncode();
    return answer ? answer : finish;
}

// Each line reads name=value and is cut at the first equals sign, so a value may contain others.
// With -count_frames ffprobe reads the frames through, which makes nb_read_frames a count of what
// is there and not a claim of the container.
std::map<std::string, std::string> Probe(const std::string& path, const std::string& entries) {
    std::map<std::string, std::string> fields;
    for (const std::string& line :
         ReadLines("ffprobe -v error -count_frames -select_streams v -of default=nw=1 "
                   "-show_entries stream=" +
                   entries + " " + path))
        fields[line.substr(0, line.find('='))] = line.substr(line.find('=') + 1);
    return fields;
}

// With nk=1 the lines hold values alone, one for each frame, in the order in which ffprobe gives
// the frames.
std::vector<std::string> ProbeFrames(const std::string& path, const std::string& entry) {
    return ReadLines("ffprobe -v error -select_streams v -of default=nw=1:nk=1 "
                     "-show_entries frame=" +
                     entry + " " + path);
}

void ExpectStream(const std::string& path, const std::map<std::string, std::string>& fields,
                  int pictures, int keyDistance) {
    std::string entries = "nb_read_frames";
    for (const auto& [name, value] : fields)
        entries += ',' + name;
    std::map<std::string, std::string> probed = Probe(path, entries);
    // A field that ffprobe didn't give becomes an empty string here, and so shows as a difference
    // under its name.
    for (const auto& [name, value] : fields)
        EXPECT_EQ(probed[name], value) << name;
    EXPECT_EQ(probed["nb_read_frames"], std::to_string(pictures));

    std::vector<std::string> keyFrames;
    // For 25 pictures and a distance of 12, frames 0, 12 and 24 must be key frames and the others
    // must not, so extra ones fail as well.
    for (int i = 0; i < pictures; ++i)
        keyFrames.emplace_back(i % keyDistance == 0 ? "1" : "0");
    EXPECT_EQ(ProbeFrames(path, "key_frame"), keyFrames);
}

// The passthrough mode keeps ffmpeg from repeating or dropping frames to even out the rate, which
// would shift every later picture against the drawn film.
Bytes Decode(const std::string& path, bool is10Bit) {
    return RunTool("ffmpeg -v error -i " + path + " -fps_mode passthrough -f rawvideo -pix_fmt " +
                   (is10Bit ? "p010le" : "nv12") + " -");
}

double Likeness(const Bytes& film, const Bytes& other, bool is10Bit) {
    EXPECT_EQ(film.size(), other.size());
    const size_t bytes = is10Bit ? 2 : 1, samples = film.size() / bytes;
    const auto read = [=](const Bytes& source, size_t i) {
        uint16_t word = 0;
        std::memcpy(&word, &source[i * bytes], bytes);
        // P010 keeps its 10 bits at the top of the word, so dividing by 256 brings them to the
        // scale of 8 bits: 0x8000 becomes 128. The peak of 255 below then suits both depths.
        return is10Bit ? word / 256.0 : word;
    };
    double error = 0;
    for (size_t i = 0; i < samples && film.size() == other.size(); ++i)
        error += std::pow(read(film, i) - read(other, i), 2);
    // The lower bound on the mean error avoids a division by zero and caps the result at about
    // 78.1 dB, which is what equal films get.
    return 10 * std::log10(255 * 255 / std::max(error / double(samples), 1e-3));
}

Bytes DrawFilm(const EncodeSettings& settings, int pictures, int noise) {
    Bytes film;
    for (int i = 0; i < pictures; ++i) {
        const auto picture = DrawPicture(settings, i, noise);
        const uint8_t* const pixels = picture.view.planes[0];
        // Takes the whole picture as one block from the first plane on, which holds only while
        // drawn pictures have their planes adjoining and without padding.
        film.insert(film.end(), pixels,
                    pixels +
                        PictureBytes(picture.view.format, picture.view.width, picture.view.height));
    }
    return film;
}

// Two threads start the same encoder at once, and exactly one may succeed. That the end then
// answers 0 shows that the refused start didn't spoil the other's export.
void ExpectOneOfTwoStarts(Encoder& encoder) {
    std::atomic<int> started = 0;
    const auto start = [&] { started += encoder.StartEncode() == 0; };
    const auto first = std::async(std::launch::async, start);
    start();
    first.wait();
    EXPECT_EQ(started, 1);
    EXPECT_EQ(encoder.FinishEncode(), 0);
}

void ExpectEndDuringExport(Encoder& encoder, const std::shared_ptr<EncodeSettings>& settings) {
    ASSERT_EQ(encoder.PutSettings(settings), 0);
    ASSERT_EQ(encoder.StartEncode(), 0);
    std::promise<void> begun;
    auto exporting = std::async(std::launch::async, [&] {
        const auto picture = DrawPicture(*settings, 0);
        int pushed = 0;
        while (Push(encoder, picture) == 0)
            if (++pushed == 5)
                begun.set_value();
        EXPECT_LT(encoder.FinishEncode(), 0);
        return pushed;
    });
    // Waits for five pushed pictures, so that Terminate falls into a running export and not before
    // it.
    begun.get_future().wait();
    EncoderManager::Terminate();
    // Waits for the exporting thread, which pushes until it is refused. Afterwards the file must
    // hold exactly the pictures whose Push answered 0.
    const int pushed = exporting.get();
    const std::filesystem::path path(settings->mOutputFilePath);
    EXPECT_EQ(Probe(path.string(), "nb_read_frames")["nb_read_frames"], std::to_string(pushed));
}

} // namespace EncodeTools
