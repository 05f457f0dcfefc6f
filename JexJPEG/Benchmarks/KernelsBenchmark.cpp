// The kernel families side by side: blocks and pixels a second.
#include "Decoding/Upsampling.h"
#include "Kernels/InverseDCT.h"
#include "Kernels/Rows.h"
#include "Parsing/QuantTables.h"

#include <benchmark/benchmark.h>

#include <array>
#include <random>
#include <vector>

using namespace JexJPEG::Impl;

namespace {

void InverseDCT(benchmark::State& state, IDCTEntry entry) {
    constexpr int kBlocks = 120;
    const auto count = static_cast<int32_t>(state.range(0));
    std::mt19937 random(1);
    std::array<uint16_t, 64> values;
    values.fill(16);
    const QuantTableRecord record = BuildQuantTableRecord(values);
    std::vector<int16_t> coefficients(64 * kBlocks), out(64 * kBlocks);
    const int corner = count > 10 ? 8 : count > 3 ? 4 : count > 1 ? 2 : 1;
    for (int i = 0; i < 64 * kBlocks; ++i)
        if (i % 64 / 8 < corner && i % 8 < corner)
            coefficients[i] = static_cast<int16_t>(random() % 21) - 10;
    for (auto _ : state) {
        for (int block = 0; block < kBlocks; ++block)
            entry(&out[8 * block], &coefficients[64 * block], 8 * kBlocks, record.dequant, count, 1,
                  1);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kBlocks);
}
BENCHMARK_CAPTURE(InverseDCT, Scalar, IDCTDispatchScalar)->Arg(1)->Arg(3)->Arg(10)->Arg(63);
BENCHMARK_CAPTURE(InverseDCT, Vector, IDCTDispatchVector)->Arg(1)->Arg(3)->Arg(10)->Arg(63);
BENCHMARK_CAPTURE(InverseDCT, Fast16, IDCTDispatchFast16)->Arg(1)->Arg(3)->Arg(10)->Arg(63);

void Rows(benchmark::State& state, RowConverter converter, uint32_t columnStep) {
    constexpr int kWidth = 960, kRows = 16;
    std::vector<int16_t> samples(kWidth * kRows * 3, 100);
    std::vector<uint8_t> pixels(kWidth * kRows * 4);
    JexJPEGPlaneLayout planes{};
    for (int i = 0; i < 4; ++i)
        planes.planes[i] = pixels.data() + i * (columnStep == 4 ? 1 : kWidth * kRows);
    planes.columnStep = columnStep;
    planes.rowStep = int64_t{kWidth} * columnStep;
    RowConversion rows;
    for (int i = 0; i < 3; ++i)
        rows.components[i] = samples.data() + i * kWidth * kRows;
    rows.step = kWidth;
    rows.count = kWidth;
    rows.rows = kRows;
    rows.planes = &planes;
    rows.componentCount = 3;
    rows.fillFirstPlane = converter != ConvertRowsNativeVector && converter != ConvertRowsNative;
    for (auto _ : state) {
        converter(rows);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * kWidth * kRows);
}
BENCHMARK_CAPTURE(Rows, YCbCrScalarARGB, ConvertRowsYCbCrToRGB, 4);
BENCHMARK_CAPTURE(Rows, YCbCrVectorARGB, ConvertRowsYCbCrToRGBVector, 4);
BENCHMARK_CAPTURE(Rows, YCbCrVectorPlanar, ConvertRowsYCbCrToRGBVectorPlanar, 1);
BENCHMARK_CAPTURE(Rows, NativeScalarOfFourBytes, ConvertRowsNative, 4);
BENCHMARK_CAPTURE(Rows, NativeVectorOfFourBytes, ConvertRowsNativeVector, 4);

void Upsample(benchmark::State& state) {
    std::vector<int16_t> in(1000, 7), out(2000);
    for (auto _ : state) {
        UpsampleRow(out.data(), in.data(), 1000, 2, UpsamplingMode(state.range(0)), 0, 0);
        benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(state.iterations() * 2000);
}
BENCHMARK(Upsample)->Arg(0)->Arg(211)->Arg(212);

} // namespace

int main(int argc, char** argv) {
    if (AvailableInstructionSet() == InstructionSet::AVX2) {
        benchmark::RegisterBenchmark("Rows/YCbCrVectorARGBAVX2", Rows,
                                     ConvertRowsYCbCrToRGBVectorAVX2, 4);
        for (const int count : {1, 3, 10, 63})
            benchmark::RegisterBenchmark("InverseDCT/VectorAVX2", InverseDCT,
                                         IDCTDispatchVectorAVX2)
                ->Arg(count);
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
