// The decompressor at 1920 x 1080 beside the SDK called directly.
#include <CFHDDecoder/CFHDDecoder.h>
#include <Samples/FFmpegCodec.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>
#include <Wendrix/CodecFactory.h>

#include <stdexcept>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

constexpr int kWidth = 1920, kHeight = 1080;

// Pairs the host's format with the SDK's format that it is decoded from, so that both sides decode
// alike and the ratio shows what the decompressor adds. For Argb that includes flipping and
// rescaling the picture.
struct Case {
    const char* name;
    const char* coded;
    PixelFormat format;
    CFHD_PixelFormat decoded;
};
constexpr Case kCases[] = {
    {"4:2:2 to v211", "yuv422p10le", kPixelFormat_v211, CFHD_PIXEL_FORMAT_V210},
    {"4:2:2 to yuy3", "yuv422p10le", kPixelFormat_yuy3, CFHD_PIXEL_FORMAT_YUY2},
    {"RGB to bgra", "gbrp12le", kPixelFormat_bgra, CFHD_PIXEL_FORMAT_BGRA},
    {"RGB to Argb", "gbrp12le", kPixelFormat_Argb, CFHD_PIXEL_FORMAT_B64A},
};

// Throwing keeps a refused decode from being timed as a very fast one. Nothing catches it, so the
// program ends.
void Check(bool works) {
    if (!works)
        throw std::runtime_error("a codec refuses its work");
}

void Measure(const Case& c) {
    const Samples::Frame sample =
        Samples::EncodeFilm(Samples::DrawFilm(1, kWidth, kHeight), "cfhd", c.coded).front();
    std::shared_ptr<DecompressorBase> decompressor;
    CodecFactory::MakeDecompressor(CodecType::Cineform, decompressor, CodecVendor::Software);
    // If no decoder could be opened here, the first DecompressPixels would refuse and Check would
    // stop the run.
    decompressor->BeginDecompression(kWidth, kHeight, c.format, {}, {});
    const Samples::Picture picture(c.format, kWidth, kHeight);
    const auto decompress = [&] {
        KPixHand pixels = picture.Handle();
        Check(decompressor->DecompressPixels(sample.data(), sample.size(), kWidth, kHeight,
                                             c.format, pixels, {}) == CodecErrorType::None);
    };

    CFHD_DecoderRef decoder = nullptr;
    Check(CFHD_OpenDecoder(&decoder, nullptr) == CFHD_ERROR_OKAY);
    // Prepared once, outside the timed call, whereas the decompressor prepares anew for every
    // sample. That cost is part of the ratio.
    Check(CFHD_PrepareToDecode(decoder, 0, 0, c.decoded, CFHD_DECODED_RESOLUTION_FULL, 0,
                               sample.data(), uint32_t(sample.size()), nullptr, nullptr,
                               nullptr) == CFHD_ERROR_OKAY);
    // Eight bytes for each pixel hold the widest format, B64A with four 16-bit channels. A row is
    // 15360 bytes; narrower formats leave its end unused.
    std::vector<uint8_t> memory(size_t(kWidth) * kHeight * 8);
    const auto decodeDirectly = [&] {
        Check(CFHD_DecodeSample(decoder, sample.data(), uint32_t(sample.size()), memory.data(),
                                kWidth * 8) == CFHD_ERROR_OKAY);
    };
    PrintSpeedRatio(c.name, decompress, decodeDirectly);
    CFHD_CloseDecoder(decoder);
}

} // namespace

int main() {
    const Session::HostSession session;
    PrintSpeedHeader("ours", "the SDK");
    for (const Case& c : kCases)
        Measure(c);
}
