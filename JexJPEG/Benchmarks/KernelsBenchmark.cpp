// The forms of every kernel family beside its scalar one.
#include "Kernels/InverseDCT.h"
#include "Kernels/Rows.h"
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
BenchmarkWork InverseDCT(IDCTEntry entry, int32_t count) {
    constexpr int kBlocks = 120;
    std::mt19937 random(1);
    std::array<uint16_t, 64> values;
    values.fill(16);
    std::vector<int16_t> coefficients(64 * kBlocks);
    const int corner = count > 10 ? 8 : count > 3 ? 4 : count > 1 ? 2 : 1;
    for (int i = 0; i < 64 * kBlocks; ++i)
        if (i % 64 / 8 < corner && i % 8 < corner)
            coefficients[size_t(i)] = int16_t(int(random() % 21) - 10);
    return [=, record = BuildQuantTableRecord(values),
            out = std::vector<int16_t>(64 * kBlocks)]() mutable {
        for (int block = 0; block < kBlocks; ++block)
            entry(&out[size_t(8 * block)], &coefficients[size_t(64 * block)], 8 * kBlocks,
                  record.dequant, count, 1, 1);
        KeepMemory();
    };
}

BenchmarkWork Rows(RowConverter converter, bool isYCbCr) {
    constexpr int kWidth = 960, kRows = 16;
    const auto samples = std::make_shared<std::vector<int16_t>>(kWidth * kRows * 3, int16_t(100));
    const auto pixels = std::make_shared<std::vector<uint8_t>>(kWidth * kRows * 4);
    return [=] {
        JexJPEGPlaneLayout planes{{}, 4, int64_t{kWidth} * 4, 4};
        for (int i = 0; i < 4; ++i)
            planes.planes[i] = pixels->data() + i;
        RowConversion rows;
        for (int i = 0; i < 3; ++i)
            rows.components[i] = samples->data() + i * kWidth * kRows;
        rows.step = kWidth;
        rows.count = kWidth;
        rows.rows = kRows;
        rows.planes = &planes;
        rows.componentCount = 3;
        rows.fillFirstPlane = isYCbCr;
        converter(rows);
        KeepMemory();
    };
}

} // namespace

int main() {
    const bool hasAVX2 = AvailableInstructionSet() == InstructionSet::AVX2;
    PrintSpeedHeader("vector", "scalar");
    for (const int32_t count : {1, 3, 10, 63}) {
        const auto compare = [count](const char* form, IDCTEntry entry) {
            const std::string name =
                std::string("transform, ") + form + ", end " + std::to_string(count);
            PrintSpeedRatio(name.c_str(), InverseDCT(entry, count),
                            InverseDCT(IDCTDispatchScalar, count));
        };
        compare("SSE2", IDCTDispatchVector);
        compare("fast SSE2", IDCTDispatchFast16);
        if (hasAVX2)
            compare("AVX2", IDCTDispatchVectorAVX2);
    }
    const BenchmarkWork scalar = Rows(ConvertRowsYCbCrToRGB, true);
    PrintSpeedRatio("Y'CbCr to ARGB, SSE2", Rows(ConvertRowsYCbCrToRGBVector, true), scalar);
    if (hasAVX2)
        PrintSpeedRatio("Y'CbCr to ARGB, AVX2", Rows(ConvertRowsYCbCrToRGBVectorAVX2, true),
                        scalar);
    PrintSpeedRatio("components as coded, SSE2", Rows(ConvertRowsNativeVector, false),
                    Rows(ConvertRowsNative, false));
}
