#include "Kernels/SourceColors.h"

namespace JexJPEG::Impl {

namespace {

void SplitPixels(const PixelGroups& pixels, const GroupPlaces& to) {
    for (int32_t channel = 0; channel < pixels.channelCount; ++channel) {
        const uint8_t* from = pixels.channels[channel];
        for (uint32_t group = 0; group < pixels.groupCount; ++group) {
            uint8_t* const place = to.channels[channel] + to.offsets[group];
            for (int i = 0; i < 8; ++i, from += pixels.step) {
                place[i] = from[0];
                place[i + 8] = from[pixels.secondRow];
            }
        }
    }
}

void AveragePairs(uint8_t* to, const uint8_t* const* from, uint8_t rounding) {
    for (int row = 0; row < 8; ++row)
        for (int column = 0; column < 8; ++column) {
            const uint8_t* const pair = from[column / 4] + 8 * row + 2 * column % 8;
            *to++ = uint8_t((pair[0] + pair[1] + rounding) >> 1);
        }
}

void AverageQuads(uint8_t* to, const uint8_t* const* from, uint8_t rounding) {
    for (int row = 0; row < 8; ++row)
        for (int column = 0; column < 8; ++column) {
            const uint8_t* const quad =
                from[row / 4 * 2 + column / 4] + 2 * row % 8 * 8 + 2 * column % 8;
            *to++ = uint8_t((quad[0] + quad[1] + quad[8] + quad[9] + rounding) >> 2);
        }
}

// Each product of a channel with its factor is rounded by itself. The factors have four decimals.
constexpr int32_t Product(int32_t factor, int32_t channel) {
    return (factor * channel + 5000) / 10000;
}

struct Color {
    int32_t red, green, blue;
};

int16_t Luma(Color c) {
    return int16_t(Product(47840, c.red) + Product(93920, c.green) + Product(18240, c.blue) - 2048);
}
int16_t BlueDifference(Color c) {
    return int16_t(8 * c.blue - Product(26992, c.red) - Product(53008, c.green));
}
int16_t RedDifference(Color c) {
    return int16_t(8 * c.red - Product(66992, c.green) - Product(13008, c.blue));
}

template<int16_t (*Convert)(Color)>
void ConvertColors(int16_t* samples, const ChannelBlocks& from, size_t blockCount) {
    for (size_t i = 0; i < 64 * blockCount; ++i)
        samples[i] =
            Convert({from.channels[0][i] ^ from.inversion, from.channels[1][i] ^ from.inversion,
                     from.channels[2][i] ^ from.inversion});
}

void CopyChannel(int16_t* samples, const ChannelBlocks& from, size_t blockCount) {
    for (size_t i = 0; i < 64 * blockCount; ++i)
        samples[i] = int16_t(16 * ((from.channels[0][i] ^ from.inversion) - 128));
}

} // namespace

const SourceColorsTable kSourceColorsScalar = {
    .splitPixels = SplitPixels,
    .averagePairs = AveragePairs,
    .averageQuads = AverageQuads,
    .copy = CopyChannel,
    .luma = ConvertColors<Luma>,
    .blueDifference = ConvertColors<BlueDifference>,
    .redDifference = ConvertColors<RedDifference>,
};

const SourceColorsTable& ChooseSourceColors(bool vectorKernels,
                                            Processor::InstructionSet available) {
    if (!vectorKernels)
        return kSourceColorsScalar;
    return available == Processor::InstructionSet::AVX2 ? kSourceColorsAVX2 : kSourceColorsSSE2;
}

} // namespace JexJPEG::Impl
