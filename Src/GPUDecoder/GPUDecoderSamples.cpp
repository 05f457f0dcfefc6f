#include <FFmpegBridge/VideoSettings.h>
#include <Samples/DirectDecoder.h>
#include <Samples/GroupDecoding.h>
#include <Samples/Stopwatch.h>
#include <Samples/VideoStream.h>
#include <Tarvel/GPUFrames.h>

#include <stdexcept>

namespace {

using namespace Samples;

std::shared_ptr<Dravik::Device> FindDevice() {
    return Dravik::Detail::GetPrimaryDevice(Dravik::DeviceFramework::CUDA);
}

// All pictures asked for at once.
DecodedFilm Decode(const std::vector<Picture>& film) {
    const Stream stream = EncodeVideo(film, {.codec = FFmpegBridge::VideoCodec::H264});
    std::vector<uint8_t> group;
    for (const Frame& frame : stream.frames)
        group.insert(group.end(), frame.begin(), frame.end());
    const auto source = MakeGroup(
        group, stream.width, stream.height,
        {.isVideoRange = 1, .isBT709 = 1, .source = quoncore::utility::Guid::CreateUnique()});
    const auto decoder = Wendrix::Decoder::GetOrCreateDeviceDecoder(FindDevice());
    if (!decoder)
        throw std::runtime_error("the device has no decoder");

    DecodedFilm decoded;
    const Stopwatch watch;
    std::vector<Tarvel::VideoFrameRef> frames;
    for (size_t i = 0; i < film.size(); ++i)
        frames.push_back(AskForPicture(*decoder, source, int64_t(i)));
    for (const auto& frame : frames)
        WaitForPicture(frame);
    decoded.seconds = watch.Seconds();

    for (const auto& frame : frames) {
        const Picture picture(frame->GetPixelFormat(), stream.width, stream.height);
        if (Tarvel::GPUFrameManipulators::ReadBackInto(
                frame, Tarvel::GetVideoFrameFromKPix(picture.Handle())) < 0)
            throw std::runtime_error("the frame can't be read back");
        decoded.pictures.push_back(picture.ConvertedTo(film.front().Format()));
    }
    return decoded;
}

const DirectDecoderRegistrar gDecoder{
    {.name = "H.264 in groups, CUDA",
     .isAvailable = [] { return Wendrix::Decoder::IsDecoderAvailable(FindDevice()); },
     .decode = Decode}};

} // namespace
