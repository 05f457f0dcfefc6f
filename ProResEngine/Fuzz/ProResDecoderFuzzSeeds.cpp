// Writes whole frames of all kinds, for every layout, into the folder that is the argument.
#include "Encoder/FrameEncoder.h"
#include "FuzzChoices.h"
#include "Syntax/PixelFormats.h"

#include <SeedFiles.h>

#include <cstddef>
#include <iterator>
#include <string>
#include <vector>

namespace {

// A slope with some texture, so that all codes occur and frames stay small.
std::vector<uint8_t> MakePixels(size_t bytes) {
    // Each byte adds a slope that rises by one every 61 bytes and a spike of 40 wherever i * i / 7
    // is a multiple of 32. Bytes 0 to 2 are thus 40 and byte 3 is 0, as 9 / 7 is 1. The cast to a
    // byte lets the slope start again after 255.
    std::vector<uint8_t> pixels(bytes);
    for (size_t i = 0; i < bytes; ++i)
        pixels[i] = uint8_t(i / 61 + (i * i / 7 % 32 ? 0 : 40));
    return pixels;
}

std::string Encode(uint32_t chromaFormat, uint32_t interlaceMode, bool hasAlpha) {
    // Slices of 4, 2 and 1 macroblocks, the last one cut by both edges.
    constexpr uint32_t width = 103, height = 37;
    // Eight bytes a pixel, four 16-bit components, with no padding between rows; the stride of
    // `source` has to agree with this.
    const std::vector<uint8_t> pixels = MakePixels(size_t{width} * height * 8);
    const ProResSourceFrame source = {pixels.data(), width * 8, ProResPixelFormat::kB64a, width,
                                      height};
    const ProResFrameParams params = {.initialQuantiser = 8,
                                      .matrixIndex = 4,
                                      .frameBytes = 1 << 16,
                                      .targetBytes = 1 << 12,
                                      .interlaceMode = interlaceMode,
                                      .chromaFormat = chromaFormat,
                                      .matrixCoefficients = 1,
                                      .hasAlpha = hasAlpha};
    std::string frame(size_t{1} << 18, 0);
    // Stays 0 if the encoder stops before setting it; the frame then shrinks to an empty string,
    // which main takes as failure.
    int32_t written = 0;
    bool isOpaque;
    ProResEncoderEngine(1, nullptr)
        .EncodeFrame(params, source, {reinterpret_cast<uint8_t*>(frame.data()), frame.size()},
                     written, isOpaque);
    frame.resize(size_t(written));
    return frame;
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles files(argv[1]);
    uint8_t count = 0;
    // Twelve frames, 4:2:2 with alpha among them. Each is encoded once and then reused for every
    // layout and reduction.
    for (const uint32_t chromaFormat : {2u, 3u})
        for (const uint32_t interlaceMode : {0u, 1u, 2u})
            for (const bool hasAlpha : {false, true}) {
                const std::string frame = Encode(chromaFormat, interlaceMode, hasAlpha);
                if (frame.empty())
                    return 1;
                for (uint8_t layout = 0; layout < std::size(ProResPixelFormat::kDescriptions);
                     ++layout)
                    for (uint8_t reduction = 0; reduction < 4; ++reduction, ++count) {
                        // The last two bytes only need to vary. As 3 and 7 are odd, both run
                        // through all 256 values before they repeat, and overflow does no harm: a
                        // count of 100 gives 44 and 188.
                        const uint8_t choices[] = {layout, reduction, uint8_t(count * 3),
                                                   uint8_t(count * 7)};
                        // The choices stand directly before the frame, so a FuzzChoices of another
                        // size would shift where the frame begins.
                        static_assert(sizeof(choices) == sizeof(FuzzChoices));
                        files.Add(std::string(std::begin(choices), std::end(choices)) + frame);
                    }
            }
    return 0;
}
