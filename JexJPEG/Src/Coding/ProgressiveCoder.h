#pragma once

#include "Coding/BitWriter.h"
#include "Coding/CodeTable.h"
#include "Syntax/Headers.h"

#include <cstdint>
#include <span>
#include <vector>

namespace JexJPEG::Impl {

// The scans of a progressive image, in their order. The scripts differ in how they cut the
// frequencies and in how many bits come late:
//     0  two bands          2  two bands, the last bit of AC coefficients later
//     1  four bands         3  two bands, the last two bits later, and the last one of DC values
std::vector<ScanHeader> ProgressiveScript(uint32_t script, const FrameHeader& frame);

// One scan over the whole image: by frame component, all its quantised blocks as BlockIndex orders
// them. Coding throws eJexJPEGErrorForeignException for a symbol that has no code, and what the
// stream throws.
using ImageBlocks = std::span<const int16_t* const>;
void CodeScan(const FrameHeader& frame, const ScanHeader& scan, ImageBlocks blocks,
              const CodeTables& tables, BitWriter& writer);
void CountScan(const FrameHeader& frame, const ScanHeader& scan, ImageBlocks blocks,
               SymbolStatistics& statistics);

} // namespace JexJPEG::Impl
