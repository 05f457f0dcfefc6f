#include "Samples/FFmpegCodec.h"

#include <FFmpegBridge/Planes.h>

#include <cerrno>
#include <fstream>
#include <stdexcept>
#include <string_view>
#include <system_error>

namespace Samples {

using namespace FFmpegBridge;

namespace {

void Check(bool works, const std::string& what) {
    if (!works)
        throw std::runtime_error("FFmpeg: " + what);
}

PictureTarget View(const Samples::Picture& picture) {
    PictureTarget view;
    view.format = kBGRA;
    view.width = picture.Width();
    view.height = picture.Height();
    view.planes[0] = picture.Row(0);
    view.rowSteps[0] = picture.RowStep();
    return view;
}

constexpr YCbCrCoding kVideo{ColorMatrix::BT709, false}, kJPEG{ColorMatrix::BT601, true};

} // namespace

std::vector<Frame> EncodeFilm(const std::vector<Picture>& film, const char* codec,
                              const char* pixelFormat,
                              const std::map<std::string, std::string>& options) {
    std::string reason;
    const auto encoder = PictureEncoder::Open(
        {.codec = codec,
         .pixelFormat = pixelFormat,
         .width = film.front().Width(),
         .height = film.front().Height(),
         .coding = std::string_view(pixelFormat).starts_with("yuvj") ? kJPEG : kVideo,
         .options = options},
        reason);
    Check(encoder != nullptr, reason);
    std::vector<Frame> frames;
    for (const Picture& picture : film) {
        frames.push_back(encoder->Encode(View(picture)));
        Check(!frames.back().empty(), std::string(codec) + " refuses a picture");
    }
    return frames;
}

FFmpegDecoder::FFmpegDecoder(const CodecSettings& settings) : mDecoder(Decoder::Open(settings)) {
    Check(mDecoder != nullptr, settings.codec + " can't start");
}

FFmpegBridge::Picture FFmpegDecoder::Decode(const Frame& frame) {
    Check(mDecoder->Send(frame), "a frame was refused");
    auto picture = mDecoder->Receive();
    Check(picture.has_value(), "no picture came out");
    Check(!picture->isDamaged, "a frame is damaged");
    return *picture;
}

Picture FromFFmpeg(const FFmpegBridge::Picture& decoded) {
    Picture picture(quonmediatypes::kPixelFormat_bgra, decoded.view.width, decoded.view.height);
    const YCbCrCoding coding = decoded.coding.isFullRange ? kJPEG : kVideo;
    Check(ConvertPlanes(decoded.view, coding, View(picture), {}), "no conversion to 'bgra'");
    return picture;
}

Picture Reduced(const Picture& picture, int factor) {
    Picture reduced(picture.Format(), picture.Width() / factor, picture.Height() / factor);
    Check(CopyPlanes(View(picture), View(reduced)), "no such reduction");
    return reduced;
}

void WritePng(const std::string& path, const Picture& picture) {
    std::string reason;
    const auto encoder = PictureEncoder::Open({.codec = "png",
                                               .pixelFormat = "rgba",
                                               .width = picture.Width(),
                                               .height = picture.Height()},
                                              reason);
    Check(encoder != nullptr, reason);
    const Frame png = encoder->Encode(View(picture));
    std::ofstream file(path, std::ios::binary);
    if (!file.write(reinterpret_cast<const char*>(png.data()), std::streamsize(png.size())).flush())
        throw std::system_error(errno, std::generic_category(), "can't write " + path);
}

} // namespace Samples
