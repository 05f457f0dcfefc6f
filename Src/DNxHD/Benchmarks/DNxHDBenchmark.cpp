// Compressor and decompressor at 1920 x 1080 on one thread, beside libavcodec with the same work on
// planes of its own.
#include <FFmpegBridge/Decoder.h>
#include <FFmpegBridge/PictureEncoder.h>
#include <FFmpegBridge/Planes.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>
#include <Wendrix/CodecFactory.h>
#include <Wendrix/DNxHD.h>

#include <random>
#include <stdexcept>
#include <string>
#include <vector>

using namespace Wendrix;
using Samples::Picture;

namespace {

constexpr int kWidth = 1920, kHeight = 1080;

struct Case {
    const char* name;
    DNX_CompressionID_t id;
    const char* peerFormat;
    const char* profile;
};
constexpr Case kCases[] = {
    {"DNxHR LB", 1274, "yuv422p", "dnxhr_lb"},
    {"DNxHR HQ", 1272, "yuv422p", "dnxhr_hq"},
    {"DNxHR HQX", 1271, "yuv422p10le", "dnxhr_hqx"},
    {"DNxHR 444", 1270, "gbrp10le", "dnxhr_444"},
};

void Check(bool works) {
    if (!works)
        throw std::runtime_error("a codec refuses its work");
}

// Some noise, as a camera would make.
Picture DrawNoisyFrame() {
    Picture picture = Samples::DrawFrame(0, kWidth, kHeight);
    std::minstd_rand random(1);
    for (int y = 0; y < kHeight; ++y)
        for (int i = 0; i < 4 * kWidth; ++i)
            if (uint8_t& sample = picture.Row(y)[i]; sample > 4 && sample < 251)
                sample = uint8_t(sample + int(random() % 9) - 4);
    return picture;
}

// The same in planes, as libavcodec's encoder takes it.
struct Planes {
    Planes(const Picture& picture, const FFmpegBridge::PictureFormat& format)
        : memory(PictureBytes(format, kWidth, kHeight)),
          view(LayOutPicture(format, kWidth, kHeight, memory.data())) {
        const FFmpegBridge::YCbCrCoding coding{FFmpegBridge::ColorMatrix::BT709};
        const FFmpegBridge::PictureTarget source{
            FFmpegBridge::kBGRA, kWidth, kHeight, false, {picture.Row(0)}, {picture.RowStep()}};
        Check(ConvertPlanes(source, coding, view, coding));
    }

    std::vector<uint8_t> memory;
    FFmpegBridge::PictureTarget view;
};

void Measure(const Case& c) {
    const auto format = GetPreferredPixelFormat(c.id, DnxAlphaType::None);
    const CodecParameters parameters = MakeDNxHDCodecParams(format, c.id, 1, DnxAlphaType::None);
    const Picture drawn = DrawNoisyFrame(), picture = drawn.ConvertedTo(format);
    std::shared_ptr<CompressorBase> compressor;
    std::shared_ptr<quoncore::allocator::RecycledMemory> frame;
    size_t frameBytes = 0;
    CodecFactory::MakeCompressor(CodecType::DNxHD, compressor);
    Check(compressor->BeginCompression(kWidth, kHeight, false, 0, format, parameters) ==
          CodecErrorType::None);
    const auto compress = [&] {
        Check(compressor->CompressPixels(picture.Row(0), picture.Size(), picture.RowStep(), frame,
                                         frameBytes) == CodecErrorType::None);
    };
    compress();
    const auto* const first = reinterpret_cast<const uint8_t*>(frame->Data());
    const std::vector<uint8_t> stored(first, first + frameBytes);

    std::shared_ptr<DecompressorBase> decompressor;
    CodecFactory::MakeDecompressor(CodecType::DNxHD, decompressor, CodecVendor::Software);
    Check(decompressor->BeginDecompression(kWidth, kHeight, format, parameters, {}) ==
          CodecErrorType::None);
    const Picture decoded(format, kWidth, kHeight);
    KPixHand pixels = decoded.Handle();
    const auto decompress = [&] {
        Check(decompressor->DecompressPixels(stored.data(), stored.size(), kWidth, kHeight, format,
                                             pixels, {}) == CodecErrorType::None);
    };

    const auto decoder = FFmpegBridge::Decoder::Open({.codec = "dnxhd", .threads = 1});
    std::optional<FFmpegBridge::Picture> planes;
    const auto decode = [&] {
        Check(decoder->Send(stored));
        planes = decoder->Receive();
    };
    decode();
    std::string reason;
    const auto encoder =
        FFmpegBridge::PictureEncoder::Open({.codec = "dnxhd",
                                            .pixelFormat = c.peerFormat,
                                            .width = kWidth,
                                            .height = kHeight,
                                            .options = {{"profile", c.profile}, {"threads", "1"}}},
                                           reason);
    const Planes source(drawn, planes->view.format);
    const auto encode = [&] { Check(!encoder->Encode(source.view).empty()); };

    PrintSpeedRatio((std::string(c.name) + ", compressing").c_str(), compress, encode);
    PrintSpeedRatio((std::string(c.name) + ", decompressing").c_str(), decompress, decode);
}

} // namespace

int main() {
    const Session::HostSession session;
    PrintSpeedHeader("ours", "libavcodec");
    for (const Case& c : kCases)
        Measure(c);
}
