#include "Coding/SequentialCoder.h"

#include "Coding/SymbolOutput.h"
#include "Entropy/NonZeroCoefficients.h"
#include "Syntax/Zigzag.h"

#include <bit>

namespace JexJPEG::Impl {

namespace {

template<class Output>
[[gnu::always_inline]] inline void PutBlock(const int16_t* block, int16_t prediction,
                                            uint64_t nonZero, typename Output::Table& dcTable,
                                            typename Output::Table& acTable, Output& output) {
    output.MakeRoom();
    output.PutValue(dcTable, 0, int16_t(block[0] - prediction));
    uint64_t toCome = nonZero >> 1;
    int position = 0;
    while (toCome != 0) {
        uint32_t run = uint32_t(std::countr_zero(toCome));
        position += int(run) + 1;
        toCome >>= run + 1;
        for (; run > 15; run -= 16)
            output.PutSymbol(acTable, 15, 0);
        output.PutValue(acTable, run, block[kZigzagToNatural[position]]);
    }
    if (position < 63)
        output.PutSymbol(acTable, 0, 0); // the end of the block
}

template<class Output>
void PutMCUs(std::span<ScanBlocks> components, uint32_t mcuCount, typename Output::Tables& tables,
             Output output) {
    constexpr size_t kMostBlocks = 4 * 16;
    for (uint32_t mcu = 0; mcu < mcuCount; ++mcu) {
        // For all blocks first: a processor can't run ahead from one to the next, because it seldom
        // guesses right where the coefficients end.
        uint64_t nonZero[kMostBlocks];
        uint64_t* next = nonZero;
        for (const ScanBlocks& component : components)
            for (int i = 0; i < component.blocksPerMcu; ++i)
                *next++ = FindNonZeroSSE2(component.blocks + 64 * i);
        next = nonZero;
        for (ScanBlocks& component : components)
            for (int i = 0; i < component.blocksPerMcu; ++i, component.blocks += 64) {
                PutBlock(component.blocks, component.prediction, *next++,
                         tables.dc[component.dcTable], tables.ac[component.acTable], output);
                component.prediction = component.blocks[0];
            }
    }
    output.Finish();
}

} // namespace

void CodeMCUs(std::span<ScanBlocks> components, uint32_t mcuCount, const CodeTables& tables,
              BitWriter& writer) {
    PutMCUs(components, mcuCount, tables, SymbolWriter(writer));
}

void CountMCUs(std::span<ScanBlocks> components, uint32_t mcuCount, SymbolStatistics& statistics) {
    PutMCUs(components, mcuCount, statistics, SymbolCounter());
}

} // namespace JexJPEG::Impl
