// Whole decodes into 4-byte pixels beside libjpeg-turbo on the same bytes, which always has one
// thread. It leaves CMYK as it is; ours makes RGB of it.
#include "EncodedPicture.h"
#include "LibraryMemory.h"

#include <JexJPEG/Classes.h>

#include <SpeedRatio.h>

#include <string>

#include <turbojpeg.h>

namespace {

constexpr struct {
    const char* name;
    EncodedPicture picture;
} kPictures[] = {
    {"4K", {3840, 2160}},
    {"4K, an interval a row", {.width = 3840, .height = 2160, .restartRows = 1}},
    {"4K, progressive", {.width = 3840, .height = 2160, .isProgressive = true}},
    {"HD", {1920, 1080}},
    {"HD, grey", {1920, 1080, JCS_GRAYSCALE}},
    {"HD, CMYK", {1920, 1080, JCS_CMYK}},
    {"HD, YCCK", {1920, 1080, JCS_YCCK}},
    {"320 x 240", {320, 240}},
};

void DecodeOurs(const std::vector<uint8_t>& bytes, int width, uint32_t schedulerKind,
                std::vector<uint8_t>& pixels) {
    JexJPEGDecoderOptions creation;
    JexJPEGDecoderOptionsInit(&creation);
    JexJPEG::Decoder decoder({bytes.data(), uint32_t(bytes.size())}, creation);
    JexJPEGDecodeOptions options;
    JexJPEGDecoderGetOptions(decoder.Get(), &options);
    JexJPEG::MakeTaskScheduler(&options.taskScheduler, schedulerKind);
    JexJPEGDecoderSetOptions(decoder.Get(), &options);
    uint8_t* first = pixels.data();
    decoder.Decode(eJexJPEGColorARGB,
                   {{first + 3, first + 2, first + 1, first}, 4, int64_t{width} * 4, 4});
}

void DecodePeer(const std::vector<uint8_t>& bytes, const EncodedPicture& picture,
                std::vector<uint8_t>& pixels) {
    const bool hasInks = picture.codedAs == JCS_CMYK || picture.codedAs == JCS_YCCK;
    const tjhandle handle = tjInitDecompress();
    tjDecompress2(handle, bytes.data(), bytes.size(), pixels.data(), picture.width, 0,
                  picture.height, hasInks ? TJPF_CMYK : TJPF_BGRX,
                  TJFLAG_FASTUPSAMPLE | TJFLAG_ACCURATEDCT);
    tjDestroy(handle);
}

} // namespace

int main() {
    constexpr uint32_t kPool = 0, kInline = 3;
    const LibraryMemory memory;
    PrintSpeedHeader("ours", "libjpeg-turbo");
    for (const auto& [name, shown] : kPictures) {
        const EncodedPicture& picture = shown; // Clang 14 captures no structured binding
        const std::vector<uint8_t> bytes = Encode(picture);
        std::vector<uint8_t> pixels(size_t(picture.width) * size_t(picture.height) * 4);
        const BenchmarkWork peer = [&] { DecodePeer(bytes, picture, pixels); };
        PrintSpeedRatio((name + std::string(", one thread")).c_str(),
                        [&] { DecodeOurs(bytes, picture.width, kInline, pixels); }, peer);
        PrintSpeedRatio((name + std::string(", pool")).c_str(),
                        [&] { DecodeOurs(bytes, picture.width, kPool, pixels); }, peer);
    }
}
