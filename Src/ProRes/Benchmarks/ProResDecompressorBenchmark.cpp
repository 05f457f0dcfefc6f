// The decompressor at 1920 x 1080, beside the decoder library called directly and beside libavcodec
// on all processors, which stops at its own planes.
#include <FrameFilling.h>
#include <ProResOpt/ProResDecoderInterface.h>
#include <Samples/FFmpegCodec.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>
#include <Wendrix/CodecFactory.h>

#include <random>
#include <stdexcept>
#include <string>

using namespace Wendrix;
using namespace quonmediatypes;
using Coding = ProResDecoderInterface::ColorCoding;

namespace {

// The full size of the drawn film; Measure halves both sides once for each step of
// Case::reduction.
constexpr int kWidth = 1920, kHeight = 1080;

struct Case {
    const char* name;
    PixelFormat format;
    Coding coding; // what the library makes directly
    uint32_t bitDepth;
    const char* coded;
    uint32_t tag;
    int reduction = 0;
    int directBytes = 0; // a pixel, where the frame has more than the library writes
};
// main tells the films apart by comparing c.coded with k422 as addresses, so a row of kCases must
// name one of these arrays and not repeat its text.
constexpr char k422[] = "yuv422p10le", k4444[] = "yuva444p10le";
constexpr uint32_t k422Tag = Samples::ContainerTag("apch"),
                   k4444Tag = Samples::ContainerTag("ap4h");
// Rows that stop early leave reduction and directBytes at 0. A directBytes follows from samples
// and depth: 4:2:2 has two samples a pixel on average, so 16 bits make 4 bytes, and four samples
// of 16 bits make 8.
const Case kCases[] = {
    {"422 to uyv7", kPixelFormat_uyv7, Coding::YCbCr, 8, k422, k422Tag},
    {"422 to v211", kPixelFormat_v211, Coding::YCbCr, 10, k422, k422Tag},
    {"422 to argb", kPixelFormat_argb, Coding::RGB, 8, k422, k422Tag},
    {"422 to UYv7", kPixelFormat_UYv7, Coding::YCbCr, 16, k422, k422Tag, 0, 4},
    {"422 to VUYA", kPixelFormat_VUYA, Coding::YCbCr, 8, k422, k422Tag, 0, 2},
    {"422 to v211, half size", kPixelFormat_v211, Coding::YCbCr, 10, k422, k422Tag, 1},
    {"422 to uyv7, half size", kPixelFormat_uyv7, Coding::YCbCr, 8, k422, k422Tag, 1},
    {"4444 to Argb", kPixelFormat_Argb, Coding::RGB, 15, k4444, k4444Tag},
    {"4444 to VUYA", kPixelFormat_VUYA, Coding::YCbCr, 8, k4444, k4444Tag},
    {"4444 to y417", kPixelFormat_y417, Coding::YCbCr, 16, k4444, k4444Tag},
    {"4444 to vUYa", kPixelFormat_vUYa, Coding::YCbCr, 16, k4444, k4444Tag, 0, 8},
    {"4444 to v211", kPixelFormat_v211, Coding::YCbCr, 10, k4444, k4444Tag},
};

// Throws instead of returning, so that a failed decode ends the run and can't pass for a quick
// one.
void Check(bool works) {
    if (!works)
        throw std::runtime_error("a codec refuses its work");
}

// Some noise, as a camera would make.
std::vector<Samples::Picture> DrawNoisyFilm() {
    std::vector<Samples::Picture> film = Samples::DrawFilm(1, kWidth, kHeight);
    // A fixed seed gives the same noise, and so the same work, in every run.
    std::minstd_rand random(1);
    // The fourth byte of each pixel stays as drawn. The noise goes from -4 to 4 and touches
    // samples from 5 to 250 only, so results lie between 1 and 254 and never wrap round.
    for (int y = 0; y < kHeight; ++y)
        for (int i = 0; i < 4 * kWidth; ++i)
            if (uint8_t& sample = film[0].Row(y)[i]; i % 4 < 3 && sample > 4 && sample < 251)
                sample = uint8_t(sample + int(random() % 9) - 4);
    return film;
}

void Measure(const Case& c, const Samples::Frame& frame) {
    // A reduction of 1 makes 960 x 540.
    const int width = kWidth >> c.reduction, height = kHeight >> c.reduction;
    std::shared_ptr<DecompressorBase> decompressor;
    CodecFactory::MakeDecompressor(CodecType::ProRes422HQ, decompressor, CodecVendor::Software);
    // The session begins with the full size even for reduced cases: the decompressor finds its
    // factor by comparing this size with the one that each call asks for.
    decompressor->BeginDecompression(kWidth, kHeight, c.format, {}, {});
    const Samples::Picture picture(c.format, width, height);
    const auto decompress = [&] {
        KPixHand pixels = picture.Handle();
        Check(decompressor->DecompressPixels(frame.data(), frame.size(), width, height, c.format,
                                             pixels, {}) == CodecErrorType::None);
    };
    // Eight bytes a pixel are room for the largest directBytes, and decodeDirectly sets its rows
    // that far apart in every case.
    std::vector<uint8_t> memory(size_t(width) * size_t(height) * 8);
    const auto decodeDirectly = [&] {
        Check(ProResDecoderInterface::DecompressFrameFromBits(
            frame.data(), frame.size(), uint32_t(c.reduction), c.coding, c.bitDepth, memory.data(),
            width * 8, ProResDecoderInterface::OptimizationTarget::AVX2));
    };
    Samples::FFmpegDecoder peer({.codec = "prores", .codecTag = c.tag, .threads = 0});
    const std::string name = c.name;
    PrintSpeedRatio((name + " / library").c_str(), decompress, decodeDirectly);
    if (c.directBytes > 0)
        PrintSpeedRatio((name + " / library and frame").c_str(), decompress, [&] {
            // The rows in memory stay width * 8 bytes apart, but only directBytes of each pixel
            // count: for UYv7 that is 7680 of 15360 bytes.
            decodeDirectly();
            FillFrame(memory.data(), size_t(width) * 8, size_t(width * c.directBytes), picture);
        });
    // The peer isn't told of c.reduction, so the half size cases set a reduced decode against a
    // full one.
    PrintSpeedRatio((name + " / libavcodec").c_str(), decompress, [&] { peer.Decode(frame); });
}

} // namespace

int main() {
    // Stands first so that it outlives the codecs that Measure makes.
    const Session::HostSession session;
    const std::vector<Samples::Picture> film = DrawNoisyFilm();
    // The order matters: the loop below takes index 0 for k422 and 1 for k4444.
    const Samples::Frame frames[] = {
        Samples::EncodeFilm(film, "prores_ks", k422, {{"profile", "3"}}).front(),
        Samples::EncodeFilm(film, "prores_ks", k4444, {{"profile", "4"}}).front()};
    PrintSpeedHeader("ours", "peer");
    for (const Case& c : kCases)
        Measure(c, frames[c.coded == k422 ? 0 : 1]);
}
