#pragma once

#include "Coding/BitWriter.h"
#include "Coding/CodeTable.h"

#include <cstdint>
#include <span>

namespace JexJPEG::Impl {

// A component of an interleaved scan: where its next blocks stand, MCU after MCU. A block is 64
// quantised coefficients in natural order.
struct ScanBlocks {
    const int16_t* blocks = nullptr;
    uint8_t blocksPerMcu = 1;
    uint8_t dcTable = 0;
    uint8_t acTable = 0;
    int16_t prediction = 0; // the DC value before; 0 where a scan or restart interval begins
};

// Both leave the components behind their last block. Coding throws eJexJPEGErrorForeignException
// for a symbol that has no code, and what the stream throws.
void CodeMCUs(std::span<ScanBlocks> components, uint32_t mcuCount, const CodeTables& tables,
              BitWriter& writer);
void CountMCUs(std::span<ScanBlocks> components, uint32_t mcuCount, SymbolStatistics& statistics);

} // namespace JexJPEG::Impl
