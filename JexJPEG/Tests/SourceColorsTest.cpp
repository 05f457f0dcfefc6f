#include "Kernels/SourceColors.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <sys/mman.h>
#include <unistd.h>
#include <vector>

using namespace JexJPEG::Impl;
using Processor::InstructionSet;

namespace {

struct Kernels {
    const char* name;
    const SourceColorsTable& table;
    InstructionSet needs;
};
const Kernels kVectorKernels[] = {
    {"SSE2", kSourceColorsSSE2, InstructionSet::SSE2},
    {"AVX2", kSourceColorsAVX2, InstructionSet::AVX2},
};

bool IsAvailable(const Kernels& kernels) {
    return kernels.needs <= Processor::AvailableInstructionSet();
}

// Random bytes that end where the process may not read on.
class EndingMemory {
public:
    EndingMemory(std::mt19937& random, size_t size) : mSize(size) {
        mPage = size_t(sysconf(_SC_PAGESIZE));
        mMemory = static_cast<uint8_t*>(
            mmap(nullptr, 2 * mPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
        mprotect(mMemory + mPage, mPage, PROT_NONE);
        std::generate_n(First(), size, [&random] { return uint8_t(random()); });
    }
    ~EndingMemory() { munmap(mMemory, 2 * mPage); }
    EndingMemory(const EndingMemory&) = delete;
    EndingMemory& operator=(const EndingMemory&) = delete;

    uint8_t* First() const { return mMemory + mPage - mSize; }

private:
    size_t mSize, mPage;
    uint8_t* mMemory;
};

struct Layout {
    const char* name;
    uint32_t step;
    std::vector<uint32_t> channels; // distances in a row of 80 pixels
};
const Layout kLayouts[] = {
    {"grey", 1, {0}},
    {"RGB planes", 1, {160, 0, 80}},
    {"RGB", 3, {0, 1, 2}},
    {"BGR", 3, {2, 1, 0}},
    {"green of RGB", 3, {1}},
    {"RGBX", 4, {0, 1, 2}},
    {"XRGB", 4, {1, 2, 3}},
    {"BGRX", 4, {2, 1, 0}},
    {"CMYK", 4, {0, 1, 2, 3}},
    {"KYMC", 4, {3, 2, 1, 0}},
    {"planes of four bytes a pixel", 4, {0, 321, 641, 963}},
    {"grey as RGB", 4, {1, 1, 1}},
    {"two channels", 2, {0, 1}},
    {"five bytes a pixel", 5, {4, 0, 3}},
};

std::vector<uint8_t> Split(const SourceColorsTable& table, const Layout& layout, uint8_t* first,
                           int64_t secondRow, uint32_t groupCount, bool endRow) {
    constexpr size_t kChannel = 64 * 24;
    constexpr uint16_t kOffsets[] = {16, 80, 512, 576, 144, 1024, 1088, 208, 272};
    std::vector<uint8_t> blocks(4 * kChannel, 0x77);
    PixelGroups pixels = {
        {}, int32_t(layout.channels.size()), layout.step, secondRow, groupCount, endRow};
    GroupPlaces places = {{}, kOffsets};
    for (size_t i = 0; i < layout.channels.size(); ++i) {
        pixels.channels[i] = first + layout.channels[i];
        places.channels[i] = blocks.data() + kChannel * i;
    }
    table.splitPixels(pixels, places);
    return blocks;
}

std::vector<uint8_t> RandomBytes(std::mt19937& random, size_t size) {
    std::vector<uint8_t> bytes(size);
    std::ranges::generate(bytes, [&random] {
        return random() % 4 ? uint8_t(random()) : uint8_t(random() % 2 * 255);
    });
    return bytes;
}

} // namespace

TEST(SourceColors, PixelsAreSplitAlike) {
    std::mt19937 random(1);
    constexpr int64_t kRow = 1400;
    for (const Layout& layout : kLayouts)
        for (uint32_t groups = 1; groups <= 9; ++groups)
            for (const int64_t secondRow : {int64_t{0}, kRow, -kRow})
                for (const bool endRow : {false, true}) {
                    const uint32_t pixels = 8 * groups + (endRow ? 0 : 1);
                    const size_t used =
                        (pixels - 1) * layout.step + std::ranges::max(layout.channels) + 1;
                    const EndingMemory memory(random, used + (secondRow != 0 ? kRow : 0));
                    uint8_t* const first = memory.First() + (secondRow < 0 ? kRow : 0);
                    const auto split = [&](const SourceColorsTable& table) {
                        return Split(table, layout, first, secondRow, groups, endRow);
                    };
                    const auto expected = split(kSourceColorsScalar);
                    for (const Kernels& kernels : kVectorKernels)
                        if (IsAvailable(kernels)) {
                            ASSERT_EQ(split(kernels.table), expected)
                                << kernels.name << " " << layout.name << " " << groups;
                        }
                }
}

TEST(SourceColors, AveragesAreEqual) {
    std::mt19937 random(2);
    for (int round = 0; round < 200; ++round) {
        const std::vector<uint8_t> blocks = RandomBytes(random, 4 * 64);
        const uint8_t* const from[] = {&blocks[64], &blocks[192], &blocks[0], &blocks[128]};
        for (const auto& [average, half] : {std::pair(&SourceColorsTable::averagePairs, 1),
                                            std::pair(&SourceColorsTable::averageQuads, 2)})
            for (const int rounding : {0, half}) {
                std::array<uint8_t, 64> expected, averages;
                (kSourceColorsScalar.*average)(expected.data(), from, uint8_t(rounding));
                for (const Kernels& kernels : kVectorKernels)
                    if (IsAvailable(kernels)) {
                        (kernels.table.*average)(averages.data(), from, uint8_t(rounding));
                        ASSERT_EQ(averages, expected) << kernels.name;
                    }
            }
    }
}

// Every value of every channel, and both inversions.
TEST(SourceColors, SamplesAreEqual) {
    std::mt19937 random(3);
    constexpr size_t kBlocks = 12;
    std::vector<uint8_t> channels = RandomBytes(random, 3 * 64 * kBlocks);
    for (int value = 0; value < 256; ++value)
        for (size_t channel = 0; channel < 3; ++channel)
            channels[channel * 64 * kBlocks + channel * 256 + size_t(value)] = uint8_t(value);
    for (const auto convert :
         {&SourceColorsTable::copy, &SourceColorsTable::luma, &SourceColorsTable::blueDifference,
          &SourceColorsTable::redDifference})
        for (const uint8_t inversion : {0, 255}) {
            const ChannelBlocks from = {
                {&channels[0], &channels[64 * kBlocks], &channels[2 * 64 * kBlocks]}, inversion};
            std::vector<int16_t> expected(64 * kBlocks), samples(64 * kBlocks + 16, 0x5a5a);
            (kSourceColorsScalar.*convert)(expected.data(), from, kBlocks);
            expected.insert(expected.end(), 16, 0x5a5a);
            for (const Kernels& kernels : kVectorKernels)
                if (IsAvailable(kernels)) {
                    (kernels.table.*convert)(samples.data(), from, kBlocks);
                    ASSERT_EQ(samples, expected) << kernels.name;
                }
        }
}

TEST(SourceColors, ParametersChooseTheKernels) {
    EXPECT_EQ(&ChooseSourceColors(false), &kSourceColorsScalar);
    EXPECT_EQ(&ChooseSourceColors(true, InstructionSet::SSE2), &kSourceColorsSSE2);
    EXPECT_EQ(&ChooseSourceColors(true, InstructionSet::AVX2), &kSourceColorsAVX2);
}
