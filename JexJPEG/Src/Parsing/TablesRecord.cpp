#include "Parsing/TablesRecord.h"

#include "Syntax/Zigzag.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

// The two halves of the record, for one class of Huffman table.
struct HuffmanRecord {
    uint8_t (&codeCounts)[4][16];
    uint8_t (&symbols)[4][256];
    uint8_t (&sharing)[4];
};

void FillHuffmanTables(const ScanHeader& scan, const HuffmanTable (&tables)[4],
                       uint8_t ScanComponent::*selector, HuffmanRecord record) {
    const auto selected = [&](uint8_t j) { return scan.components[j].*selector; };
    for (uint8_t j = 0; j < scan.componentCount; ++j) {
        const HuffmanTable& table = tables[selected(j)];
        std::ranges::copy(table.Counts(), record.codeCounts[j]);
        std::ranges::copy(table.Symbols(), record.symbols[j]);
        uint8_t first = 0;
        while (selected(first) != selected(j))
            ++first;
        record.sharing[j] = first;
    }
}

} // namespace

void FillTablesRecord(const ParsedStream& stream, JexJPEGTables& tables) {
    tables = {};
    const FrameHeader& frame = stream.frame;
    for (uint32_t i = 0; i < frame.componentCount; ++i) {
        for (uint32_t k = 0; k < 64; ++k)
            tables.quantization[i][k] = stream.quantTables[i].dequant.values[kZigzagToNatural[k]];
        tables.horizontalSampling[i] = frame.components[i].horizontal;
        tables.verticalSampling[i] = frame.components[i].vertical;
        tables.quantizationSelector[i] = frame.components[i].quantTable;
    }
    tables.componentCount = frame.componentCount;
    tables.frameKind = uint32_t(frame.type);

    const ScanHeader& scan = stream.scan;
    FillHuffmanTables(scan, stream.huffmanTables.dc, &ScanComponent::dcTable,
                      {tables.dcCodeCounts, tables.dcSymbols, tables.dcSharing});
    FillHuffmanTables(scan, stream.huffmanTables.ac, &ScanComponent::acTable,
                      {tables.acCodeCounts, tables.acSymbols, tables.acSharing});
    tables.dcComponentCount = scan.componentCount;
    tables.acComponentCount = scan.componentCount;
}

} // namespace JexJPEG::Impl
