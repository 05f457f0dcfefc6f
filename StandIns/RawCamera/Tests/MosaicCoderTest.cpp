/*
 * Sends made-up mosaics through EncodeMosaic and back through DecodeMosaic. One test compares the
 * samples for 1 to 16 bits; the others cut or damage the coded bytes and expect DecodeMosaic and
 * IsWholeMosaic to give the same answer.
 */
#include "RawCamera/MosaicCoder.h"

#include <gtest/gtest.h>
#include <random>

using namespace RawCamera;

namespace {

// Marks the gap between rows, where a write beyond the width would show.
constexpr uint16_t kUntouched = 0xabcd;

struct Coded {
    Mosaic mosaic;
    int32_t bits;
    std::vector<uint8_t> bytes;
};

// `noise` says how many bits change from sample to sample.
Coded Code(int32_t width, int32_t height, int32_t bits, int32_t noise) {
    // Seeded from the arguments, so a failure can be repeated.
    std::mt19937 random(uint32_t(width * 17 + bits));
    Coded coded{{width, height, ColorFilter::RGGB, {}}, bits, {}};
    for (int32_t i = 0; i < width * height; ++i)
        coded.mosaic.samples.push_back(
            uint16_t((i * 3 + int32_t(random() & ((1u << noise) - 1))) & ((1 << bits) - 1)));
    EncodeMosaic(coded.mosaic, bits, coded.bytes);
    return coded;
}

} // namespace

TEST(MosaicCoder, ReturnsEverySample) {
    // The widths lie below, at and above a block of 32. Five rows let later ones start from
    // decoded samples two rows up. Noise of 0 leaves a plain slope with narrow blocks, noise of
    // `bits` needs wide ones.
    for (int32_t bits = 1; bits <= 16; ++bits)
        for (const int32_t noise : {0, bits / 2, bits})
            for (const int32_t width : {2, 31, 32, 33, 95}) {
                const Coded coded = Code(width, 5, bits, noise);
                EXPECT_GE(coded.bytes.size(), LeastCodedBytes(width, 5));
                const ptrdiff_t step = width + 3;
                std::vector<uint16_t> samples(step * 5, kUntouched);
                ASSERT_TRUE(DecodeMosaic(coded.bytes, bits, samples.data(), step, width, 5));
                for (int32_t y = 0; y < 5; ++y)
                    for (int32_t x = 0; x < step; ++x)
                        ASSERT_EQ(samples[step * y + x],
                                  x < width ? coded.mosaic.samples[width * y + x] : kUntouched)
                            << bits << " bits, " << width << " wide, at " << x << ", " << y;
            }
}

TEST(MosaicCoder, RefusesEveryCut) {
    const Coded coded = Code(70, 3, 12, 6);
    std::vector<uint16_t> samples(70 * 3);
    // Ends one byte short of the whole, the cut that is hardest to notice.
    for (size_t bytes = 0; bytes < coded.bytes.size(); ++bytes) {
        // On the heap, so that a sanitizer sees the first byte too many.
        const std::vector<uint8_t> cut(coded.bytes.begin(), coded.bytes.begin() + ptrdiff_t(bytes));
        ASSERT_FALSE(DecodeMosaic(cut, 12, samples.data(), 70, 70, 3)) << bytes;
        ASSERT_FALSE(IsWholeMosaic(cut, 12, 70, 3)) << bytes;
    }
}

TEST(MosaicCoder, DamageNeverMakesLargerSamples) {
    Coded coded = Code(70, 3, 12, 12);
    std::mt19937 random(5);
    std::vector<uint16_t> samples(70 * 3);
    for (int run = 0; run < 500; ++run) {
        // Damage adds up over the runs. A changed width moves the start of the blocks behind it,
        // while a changed difference only gives other samples.
        coded.bytes[random() % coded.bytes.size()] = uint8_t(random());
        const bool isWhole = IsWholeMosaic(coded.bytes, 12, 70, 3);
        ASSERT_EQ(DecodeMosaic(coded.bytes, 12, samples.data(), 70, 70, 3), isWhole);
        // Holds after a refusal too: what was written before it is masked to 12 bits, and the rest
        // is from earlier runs or 0.
        for (const uint16_t sample : samples)
            ASSERT_LT(sample, 4096);
    }
}
