// Every codec at 1920 x 1080 beside libavcodec's on one thread, through the factory as a host uses
// it. libavcodec stops at the planes of its format, the library delivers the host's pixels.
#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>
#include <Wendrix/CodecFactory.h>

#include <random>
#include <stdexcept>

using namespace Samples;

namespace {

// Some noise, as a camera would make.
Picture DrawNoisyFrame() {
    Picture picture = DrawFrame(0, 1920, 1080);
    std::minstd_rand random(1);
    for (int y = 0; y < picture.Height(); ++y)
        for (int i = 0; i < 4 * picture.Width(); ++i)
            if (uint8_t& sample = picture.Row(y)[i]; i % 4 < 3 && sample > 4 && sample < 251)
                sample = uint8_t(sample + int(random() % 9) - 4);
    return picture;
}

BenchmarkWork OurDecoder(const Kind& kind, const Stream& stream) {
    const auto decompressor = std::make_shared<BegunDecompressor>(kind, stream);
    const auto picture =
        std::make_shared<Picture>(decompressor->Format(), stream.width, stream.height);
    return [=] {
        if (decompressor->Decode(stream.frames.front(), *picture) != Wendrix::CodecErrorType::None)
            throw std::runtime_error(kind.name + " failed");
    };
}

BenchmarkWork PeerDecoder(const Kind& kind, const Stream& stream) {
    const auto decoder = std::make_shared<FFmpegDecoder>(kind.ReaderOf(stream));
    return [=] { decoder->Decode(stream.frames.front()); };
}

} // namespace

int main() {
    const Session::HostSession session;
    std::vector<Picture> film;
    film.push_back(DrawNoisyFrame());
    PrintSpeedHeader("ours", "libavcodec");
    for (const Kind& kind : Kinds()) {
        std::shared_ptr<Wendrix::DecompressorBase> decompressor;
        if (kind.reader.codec.empty() ||
            Wendrix::CodecFactory::MakeDecompressor(kind.type, decompressor, kind.vendor) !=
                Wendrix::CodecErrorType::None)
            continue;
        const Stream stream = kind.make(film);
        PrintSpeedRatio(kind.name.c_str(), OurDecoder(kind, stream), PeerDecoder(kind, stream));
    }
}
