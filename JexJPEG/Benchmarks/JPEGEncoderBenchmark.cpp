// Encoding beside libjpeg-turbo: the same picture as the same kind of file, of about the same size.
#include "EncodedPicture.h"
#include "LibraryMemory.h"

#include <JexJPEG/Classes.h>
#include <SpeedRatio.h>

#include <string>

using namespace JexJPEG;

namespace {

constexpr uint32_t kPool = 0, kInline = 3;

struct Work {
    const char* name;
    uint32_t codingMode;
    uint32_t huffmanMode;
    uint32_t schedulerKind;
    uint8_t simdLevel;
};
constexpr Work kWorks[] = {
    {"preset, 16 bits", kBaseline, kPresetHuffman, kInline, 1},
    {"preset, exact", kBaseline, kPresetHuffman, kInline, 0},
    {"preset, pool", kBaseline, kPresetHuffman, kPool, 1},
    {"sampled, pool", kBaseline, kSampledHuffman, kPool, 1},
    {"optimised", kBaseline, kOptimizedHuffman, kInline, 1},
    {"progressive", kProgressive, kOptimizedHuffman, kInline, 1},
};

class CountingWriter final : public Writer {
public:
    bool Write(const void*, uint32_t count, uint8_t) override {
        size += count;
        return true;
    }
    void Finish() override {}

    uint64_t size = 0;
};

struct Pixels {
    int width;
    int height;
    std::vector<uint8_t> samples;
};

uint64_t EncodeOurs(const Pixels& pixels, const Work& work) {
    CountingWriter writer;
    const EncoderOptions options = {
        .method = 5, .codingMode = work.codingMode, .huffmanMode = work.huffmanMode};
    Encoder encoder(writer, options);
    EncoderParameters parameters = {};
    JexJPEGEncoderGetParameters(encoder.Get(), &parameters);
    parameters.simdLevel = work.simdLevel;
    parameters.threadCount = work.schedulerKind == kInline ? 1 : parameters.threadCount;
    MakeTaskScheduler(&parameters.taskScheduler, work.schedulerKind);
    JexJPEGEncoderSetParameters(encoder.Get(), &parameters);
    auto* first = const_cast<uint8_t*>(pixels.samples.data());
    encoder.EncodeToMemory({uint16_t(pixels.width), uint16_t(pixels.height), 3, eJexJPEGColorRGB},
                           {{first, first + 1, first + 2}, 3, int64_t{pixels.width} * 3, 3});
    return writer.size;
}

uint64_t EncodePeer(const Pixels& pixels, const Work& work, int quality) {
    return Encode({.width = pixels.width,
                   .height = pixels.height,
                   .quality = quality,
                   .isProgressive = work.codingMode == kProgressive,
                   .isOptimized = work.huffmanMode == kOptimizedHuffman},
                  pixels.samples)
        .size();
}

int FindPeerQuality(const Pixels& pixels, const Work& work) {
    const uint64_t size = EncodeOurs(pixels, work);
    int quality = 99;
    while (quality > 1 && EncodePeer(pixels, work, quality) > size)
        --quality;
    return quality;
}

} // namespace

int main() {
    const LibraryMemory memory;
    PrintSpeedHeader("ours", "libjpeg-turbo");
    const struct {
        const char* name;
        int width, height, noise;
    } pictures[] = {
        {"4K clean", 3840, 2160, 1},
        {"4K noisy", 3840, 2160, 13},
        {"HD clean", 1920, 1080, 1},
        {"HD noisy", 1920, 1080, 13},
    };
    for (const auto& [name, width, height, noise] : pictures) {
        const Pixels pixels = {width, height, DrawSamples(width, height, 3, noise)};
        for (const Work& work : kWorks) {
            const int quality = FindPeerQuality(pixels, work);
            PrintSpeedRatio((name + std::string(", ") + work.name).c_str(),
                            [&] { EncodeOurs(pixels, work); },
                            [&] { EncodePeer(pixels, work, quality); });
        }
    }
}
