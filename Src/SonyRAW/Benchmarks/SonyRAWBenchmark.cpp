// The decompressor beside the SDK called directly.
#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>
#include <SonyRawSDK/SonyRawDev.h>
#include <SpeedRatio.h>

#include <stdexcept>
#include <string>

using namespace Samples;
using namespace sony_raw_dev;

namespace {

void Check(bool works) {
    if (!works)
        throw std::runtime_error("a codec refuses its work");
}

void Measure(const Kind& kind, int width, int height) {
    const Stream stream = kind.make(DrawFilm(1, width, height));
    const Frame& frame = stream.frames.front();
    BegunDecompressor decompressor(kind, stream);

    RawDev* const decoder = createSonyRawDev();
    RawDevControl5 control{.scale = DecodeScale::Full};
    Check(decoder->getBitstreamType(frame.data(), frame.size(), &control.bitStreamType) == 0 &&
          decoder->init(&control) == 0);

    for (const int padding : {0, 1}) { // pixels behind each row
        const Picture picture(decompressor.Format(), width + padding, height);
        const auto decompress = [&] {
            Check(decompressor.Decode({&frame, 1}, {&picture, 1}, width, height) ==
                  Wendrix::CodecErrorType::None);
        };
        std::vector<uint8_t> pixels(size_t(width) * size_t(height) * 8);
        const Output output{.pixels = pixels.data(), .size = uint32_t(pixels.size())};
        const auto decodeDirectly = [&] {
            Check(decoder->decode(frame.data(), uint32_t(frame.size()), &output) == 0);
        };
        const std::string name = std::to_string(width) + " x " + std::to_string(height) +
                                 (padding ? ", longer rows" : "");
        PrintSpeedRatio(name.c_str(), decompress, decodeDirectly);
    }
    destroySonyRawDev(decoder);
}

} // namespace

int main() {
    const Session::HostSession session;
    PrintSpeedHeader("ours", "the SDK");
    for (const Kind& kind : KindsOf(Wendrix::CodecType::SonyRaw)) {
        Measure(kind, 1920, 1080);
        Measure(kind, 4096, 2160);
    }
}
