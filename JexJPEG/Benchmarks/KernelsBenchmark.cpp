// The forms of every kernel family beside its scalar one.
#include "Kernels/ForwardDCT.h"
#include "Kernels/InverseDCT.h"
#include "Kernels/RowConversion.h"
#include "Kernels/SourceColors.h"
#include "Parsing/QuantTables.h"

#include <SpeedRatio.h>

#include <array>
#include <memory>
#include <random>
#include <string>
#include <vector>

using namespace JexJPEG::Impl;

namespace {

// Blocks whose last coefficient stands before `count`.
BenchmarkWork Transform(const InverseDCTTable& transforms, int32_t count) {
    constexpr int kBlocks = 120;
    std::mt19937 random(1);
    std::array<uint16_t, 64> values;
    values.fill(16);
    std::vector<int16_t> coefficients(64 * kBlocks);
    const int corner = count > 10 ? 8 : count > 3 ? 4 : count > 1 ? 2 : 1;
    for (int i = 0; i < 64 * kBlocks; ++i)
        if (i % 64 / 8 < corner && i % 8 < corner)
            coefficients[size_t(i)] = int16_t(int(random() % 21) - 10);
    return [=, &transforms, record = BuildQuantTableRecord(values),
            out = std::vector<int16_t>(64 * kBlocks)]() mutable {
        for (int block = 0; block < kBlocks; ++block)
            TransformBlock(transforms, 8, &out[size_t(8 * block)],
                           &coefficients[size_t(64 * block)], 8 * kBlocks, record.dequant, count);
        KeepMemory();
    };
}

// Into four-byte pixels.
BenchmarkWork Convert(RowConverter converter, uint8_t componentCount, bool fillFirstPlane) {
    constexpr int kWidth = 960, kRows = 16;
    const auto samples = std::make_shared<std::vector<int16_t>>(kWidth * kRows * 4, int16_t(100));
    const auto pixels = std::make_shared<std::vector<uint8_t>>(kWidth * kRows * 4);
    return [=] {
        JexJPEGPlaneLayout planes{{}, 4, int64_t{kWidth} * 4, 4};
        for (int i = 0; i < 4; ++i)
            planes.planes[i] = pixels->data() + i;
        RowConversion rows;
        for (int i = 0; i < componentCount; ++i)
            rows.components[i] = samples->data() + i * kWidth * kRows;
        rows.step = kWidth;
        rows.count = kWidth;
        rows.rows = kRows;
        rows.planes = &planes;
        rows.componentCount = componentCount;
        rows.fillFirstPlane = fillFirstPlane;
        converter(rows);
        KeepMemory();
    };
}

// Samples into quantised coefficients.
BenchmarkWork TransformForward(const ForwardDCTTable& transforms) {
    constexpr int kBlocks = 120;
    std::mt19937 random(1);
    std::array<uint16_t, 64> values;
    values.fill(16);
    std::vector<int16_t> samples(64 * kBlocks);
    for (int16_t& sample : samples)
        sample = int16_t(int(random() % 4081) - 2048);
    return [=, &transforms, table = BuildEncoderQuantTable(values), blocks = samples]() mutable {
        blocks = samples;
        transforms.transformAndQuantize(blocks.data(), kBlocks, table);
        KeepMemory();
    };
}

constexpr uint32_t kTileBlocks = 48;

// Two rows at a time, from pixels of so many bytes.
BenchmarkWork SplitPixels(const SourceColorsTable& table, uint32_t step) {
    return [&table, step, pixels = std::vector<uint8_t>(8 * kTileBlocks * step * 2),
            blocks = std::vector<uint8_t>(3 * 64 * kTileBlocks),
            offsets = std::vector<uint16_t>(kTileBlocks)]() mutable {
        for (uint16_t i = 0; i < kTileBlocks; ++i)
            offsets[i] = uint16_t(64 * i);
        PixelGroups groups = {{}, 3, step, int64_t{8} * kTileBlocks * step, kTileBlocks, true};
        GroupPlaces places = {{}, offsets.data()};
        for (uint32_t i = 0; i < 3; ++i) {
            groups.channels[i] = pixels.data() + i;
            places.channels[i] = blocks.data() + 64 * kTileBlocks * i;
        }
        table.splitPixels(groups, places);
        KeepMemory();
    };
}

BenchmarkWork MakeSamples(SampleKernel kernel) {
    return [kernel, channels = std::vector<uint8_t>(3 * 64 * kTileBlocks, uint8_t{99}),
            samples = std::vector<int16_t>(64 * kTileBlocks)]() mutable {
        const uint8_t* const first = channels.data();
        kernel(samples.data(), {{first, first + 64 * kTileBlocks, first + 2 * 64 * kTileBlocks}, 0},
               kTileBlocks);
        KeepMemory();
    };
}

struct Conversion {
    const char* name;
    RowConverter RowConverterTable::*entry;
    uint8_t componentCount;
    bool fillFirstPlane;
};
constexpr Conversion kConversions[] = {
    {"components as coded", &RowConverterTable::native, 3, false},
    {"grey to ARGB", &RowConverterTable::greyToRGB, 1, true},
    {"Y'CbCr to ARGB", &RowConverterTable::yCbCrToRGB, 3, true},
    {"CMYK to ARGB", &RowConverterTable::cmykToRGB, 4, true},
    {"YCCK to ARGB", &RowConverterTable::ycckToRGB, 4, true},
    {"RGB to Y'CbCr", &RowConverterTable::rgbToYCbCr, 3, false},
    {"YCCK to Y'CbCr", &RowConverterTable::ycckToYCbCr, 4, false},
};

void CompareTransforms(const char* set, const InverseDCTTable& transforms) {
    for (const int32_t count : {1, 3, 10, 63}) {
        const std::string name =
            "transform, " + std::string(set) + ", end " + std::to_string(count);
        PrintSpeedRatio(name.c_str(), Transform(transforms, count),
                        Transform(kInverseDCTScalar, count));
    }
}

void CompareForwardTransforms(const char* set, const ForwardDCTTable& transforms) {
    PrintSpeedRatio(("forward transform, " + std::string(set)).c_str(),
                    TransformForward(transforms), TransformForward(kForwardDCTScalar));
}

void CompareSourceColors(const char* set, const SourceColorsTable& table) {
    const std::string ending = std::string(", ") + set;
    const SourceColorsTable& scalar = kSourceColorsScalar;
    PrintSpeedRatio(("RGB pixels to planes" + ending).c_str(), SplitPixels(table, 3),
                    SplitPixels(scalar, 3));
    PrintSpeedRatio(("RGBX pixels to planes" + ending).c_str(), SplitPixels(table, 4),
                    SplitPixels(scalar, 4));
    PrintSpeedRatio(("RGB to luma" + ending).c_str(), MakeSamples(table.luma),
                    MakeSamples(scalar.luma));
}

void CompareConverters(const char* set, const RowConverterTable& table) {
    for (const Conversion& test : kConversions)
        PrintSpeedRatio(
            (test.name + std::string(", ") + set).c_str(),
            Convert(table.*test.entry, test.componentCount, test.fillFirstPlane),
            Convert(kRowConvertersScalar.*test.entry, test.componentCount, test.fillFirstPlane));
}

} // namespace

int main() {
    PrintSpeedHeader("vector", "scalar");
    CompareTransforms("SSE2", kInverseDCTSSE2);
    CompareTransforms("fast SSE2", kInverseDCTFast16);
    CompareConverters("SSE2", kRowConvertersSSE2);
    CompareForwardTransforms("SSE2", kForwardDCTSSE2);
    CompareForwardTransforms("fast SSE2", kForwardDCTFast16SSE2);
    CompareSourceColors("SSE2", kSourceColorsSSE2);
    if (Processor::AvailableInstructionSet() != Processor::InstructionSet::AVX2)
        return 0;
    CompareTransforms("AVX2", kInverseDCTAVX2);
    CompareConverters("AVX2", kRowConvertersAVX2);
    if (Processor::HasFastAVX512())
        CompareConverters("AVX-512", kRowConvertersAVX512);
    CompareForwardTransforms("AVX2", kForwardDCTAVX2);
    CompareForwardTransforms("fast AVX2", kForwardDCTFast16AVX2);
    CompareSourceColors("AVX2", kSourceColorsAVX2);
}
