#include "Samples/Encoding.h"

#include "Samples/Stopwatch.h"

#include <quoncore/filesupport.h>
#include <ToolOutput.h>
#include <Wendrix/EncodeSettings.h>
#include <Wendrix/HwAccEncVideoCodecHelper.h>

#include <cstring>
#include <filesystem>
#include <stdexcept>
#include <string>

namespace Samples {

using namespace Wendrix;
using quonmediatypes::kPixelFormat_nv12;

namespace {

void Check(int32_t status, const char* step) {
    if (status < 0)
        throw std::runtime_error(std::string(step) + " answered " + std::to_string(status));
}

// An empty file, gone at the end.
class OutputFile {
public:
    OutputFile()
        : mPath(quoncore::utility::FileUtils::UniqueFileName(
              std::filesystem::temp_directory_path() / "wendrix-encoded", true)) {}
    ~OutputFile() { std::filesystem::remove(mPath); }
    OutputFile(const OutputFile&) = delete;
    OutputFile& operator=(const OutputFile&) = delete;

    const std::filesystem::path& Path() const { return mPath; }

private:
    std::filesystem::path mPath;
};

std::shared_ptr<EncodeSettings> MakeSettings(HwAccCodecType codec, const Picture& picture,
                                             const std::filesystem::path& path) {
    constexpr int32_t kH264High = 3, kHEVCMain = 0, kVariableRate = 2;
    std::shared_ptr<EncodeSettings> settings;
    if (codec == HwAccCodecType::H264)
        settings = std::make_shared<H264EncodeSettings>();
    else
        settings = std::make_shared<HEVCEncodeSettings>();
    settings->mOutputFilePath = path.u16string();
    settings->mWidth = picture.Width();
    settings->mHeight = picture.Height();
    settings->mFrameRate = quonmediatypes::FrameRate(quonmediatypes::kTicksPerSecond / 24);
    settings->mAvgBitrate = 20 * 1024;
    settings->mMaxBitrate = 23 * 1024; // within level 5 of HEVC
    settings->mBitrateMode = kVariableRate;
    settings->mUseKeyFrameDistance = true;
    settings->mKeyFrameDistance = 24;
    settings->mLevel = 50;
    settings->mProfile = codec == HwAccCodecType::H264 ? kH264High : kHEVCMain;
    return settings;
}

void Push(Encoder& encoder, const Picture& frame) {
    const EncodeFrameRef reference{frame.Handle()};
    const bool takesReferences = encoder.GetVendor() == CodecVendor::Intel;
    const void* pixels = takesReferences ? static_cast<const void*>(&reference) : frame.Row(0);
    Check(encoder.PushSingleFrame(pixels, frame.RowStep(), frame.Width(), frame.Height()),
          "pushing a frame");
}

Picture ReadNV12(const uint8_t* bytes, int width, int height) {
    Picture picture(kPixelFormat_nv12, width, height);
    for (int y = 0; y < height * 3 / 2; ++y) // the rows of chroma follow
        std::memcpy(picture.Row(y), bytes + size_t(width) * y, size_t(width));
    return picture;
}

} // namespace

EncodedFilm Encode(Encoder& encoder, const std::vector<Picture>& film) {
    std::vector<Picture> frames;
    for (const Picture& picture : film)
        frames.push_back(picture.ConvertedTo(kPixelFormat_nv12));

    const OutputFile file;
    Check(encoder.PutSettings(MakeSettings(encoder.GetCodecType(), film.front(), file.Path())),
          "taking the settings");
    const int32_t started = encoder.StartEncode();
    if (started < 0)
        encoder.FinishEncode();
    Check(started, "starting");
    const Stopwatch watch;
    for (const Picture& frame : frames)
        Push(encoder, frame);
    Check(encoder.FinishEncode(), "finishing");
    const double seconds = watch.Seconds();

    const std::vector<uint8_t> decoded = ReadToolOutput(
        "ffmpeg -v error -i " + file.Path().string() + " -pix_fmt nv12 -f rawvideo -");
    const int width = film.front().Width(), height = film.front().Height();
    const size_t frameBytes = size_t(width) * height * 3 / 2;
    if (decoded.size() != frameBytes * film.size())
        throw std::runtime_error("FFmpeg finds " + std::to_string(decoded.size() / frameBytes) +
                                 " of " + std::to_string(film.size()) + " frames");
    EncodedFilm encoded{.bytes = std::filesystem::file_size(file.Path()), .seconds = seconds};
    for (size_t i = 0; i < film.size(); ++i)
        encoded.pictures.push_back(
            ReadNV12(decoded.data() + frameBytes * i, width, height).ConvertedTo(film[i].Format()));
    return encoded;
}

} // namespace Samples
