// What an encode is going to do, worked out and checked before its first byte.
#pragma once

#include "Coding/CodeTable.h"
#include "JexJPEG/Records.h"
#include "Quantization/QuantSettings.h"
#include "Syntax/Headers.h"

#include <cstdint>
#include <vector>

namespace JexJPEG::Impl {

// Where Huffman tables come from.
enum class TableOrigin : uint8_t { Sampled, Optimized, Preset, Custom };

// How the options ask for a stream to be coded.
struct CodingChoice {
    FrameType frameType = FrameType::Baseline;
    uint8_t progressiveMode = 0; // 0 to 3, which script
    TableOrigin tables = TableOrigin::Sampled;
};

// Throws -102 for combinations that no encoder has.
CodingChoice ChooseCoding(const EncoderOptions& options, uint32_t variant);

struct EncodeSetup {
    FrameHeader frame;
    uint32_t colorType = eJexJPEGColorNative;
    CodingChoice coding;
    QuantSettings quantization;
    bool choosesQuantization = false; // from the image: until then the settings are ones
    std::vector<ScanHeader> scans;    // in the order of the stream, with the tables that they use
};

// Throws -102 for what the image or the options can't be. Throws -108 for custom Huffman tables
// with a number that a baseline image doesn't have, and for quantisation tables from the image with
// Huffman tables that don't wait for its end.
EncodeSetup SetUpEncode(const EncoderOptions& options, const EncoderParameters& parameters,
                        const CodingChoice& coding, const JexJPEGImageInfo& info);
// The same with quantisation settings of the caller's.
EncodeSetup SetUpEncode(const EncoderOptions& options, const QuantSettings& quantization,
                        const CodingChoice& coding, const JexJPEGImageInfo& info);

// The table with a number, as the options or the statistics have it. "order" counts the tables of
// its class that the image uses before it.
CodeLists ChooseCodeLists(const EncoderOptions& options, TableOrigin tables, CodeClass codeClass,
                          uint32_t number, uint32_t order, const SymbolStatistics& statistics);

} // namespace JexJPEG::Impl
