#include "Encoding/SegmentWriter.h"

#include "Syntax/Zigzag.h"

namespace JexJPEG::Impl {

namespace {

void BeginSegment(JPEGOutputStream& stream, uint8_t marker, uint32_t size) {
    WriteMarker(stream, marker);
    stream.PutU16(size + 2); // the length counts itself
}

uint8_t TwoNibbles(uint32_t high, uint32_t low) {
    return uint8_t(high << 4 | low);
}

} // namespace

void WriteMarker(JPEGOutputStream& stream, uint8_t marker) {
    stream.PutByte(0xFF);
    stream.PutByte(marker);
}

void WriteSegment(JPEGOutputStream& stream, uint8_t marker, const void* data, uint32_t size) {
    BeginSegment(stream, marker, size);
    stream.Write(data, size);
}

void WriteAPP14(JPEGOutputStream& stream, CodedColors colors) {
    // Tag, version 100, two words of flags.
    const uint8_t payload[] = {'Z', 'a', 'v', 'e', 'l', 0, 100, 0xC0, 0, 0, 0, uint8_t(colors)};
    WriteSegment(stream, kAPP0 + 14, payload, sizeof(payload));
}

void WriteDQT(JPEGOutputStream& stream, std::span<const QuantSettings::Table> tables) {
    BeginSegment(stream, kDQT, uint32_t(65 * tables.size()));
    for (size_t t = 0; t < tables.size(); ++t) {
        stream.PutByte(uint8_t(t)); // and 0 for values of 8 bits
        for (const uint8_t position : kZigzagToNatural)
            stream.PutByte(uint8_t(tables[t].values[position]));
    }
}

void WriteDRI(JPEGOutputStream& stream, uint32_t interval) {
    BeginSegment(stream, kDRI, 2);
    stream.PutU16(interval);
}

void WriteSOF(JPEGOutputStream& stream, const FrameHeader& frame) {
    constexpr uint8_t kSampleBits = 8;
    constexpr uint8_t kMarkers[] = {0, kSOF0, kSOF1, kSOF2}; // by FrameType
    BeginSegment(stream, kMarkers[uint32_t(frame.type)], 6 + 3u * frame.componentCount);
    stream.PutByte(kSampleBits);
    stream.PutU16(frame.height);
    stream.PutU16(frame.width);
    stream.PutByte(frame.componentCount);
    for (uint32_t c = 0; c < frame.componentCount; ++c) {
        const FrameComponent& component = frame.components[c];
        stream.PutByte(component.identifier);
        stream.PutByte(TwoNibbles(component.horizontal, component.vertical));
        stream.PutByte(component.quantTable);
    }
}

void WriteSOS(JPEGOutputStream& stream, const ScanHeader& scan) {
    BeginSegment(stream, kSOS, 4 + 2u * scan.componentCount);
    stream.PutByte(scan.componentCount);
    for (uint32_t i = 0; i < scan.componentCount; ++i) {
        const ScanComponent& component = scan.components[i];
        stream.PutByte(component.component); // identifiers are the frame's indexes
        stream.PutByte(TwoNibbles(component.dcTable, component.acTable));
    }
    stream.PutByte(scan.spectralStart);
    stream.PutByte(scan.spectralEnd);
    stream.PutByte(TwoNibbles(scan.approximationHigh, scan.approximationLow));
}

void WriteDHT(JPEGOutputStream& stream, std::span<const NumberedLists> tables) {
    uint32_t size = 0;
    for (const NumberedLists& table : tables)
        size += 17 + table.lists.SymbolCount();
    BeginSegment(stream, kDHT, size);
    for (const auto& [codeClass, number, lists] : tables) {
        stream.PutByte(TwoNibbles(uint32_t(codeClass), number));
        stream.Write(lists.counts.data(), lists.counts.size());
        stream.Write(lists.symbols.data(), lists.SymbolCount());
    }
}

} // namespace JexJPEG::Impl
