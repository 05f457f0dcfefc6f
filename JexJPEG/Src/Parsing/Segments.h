// One function for each marker segment that describes an image. They take the payload (what follows
// the length) and throw an Exception with the segment's code when it is malformed.
#pragma once

#include "Parsing/ContentHandler.h"
#include "Parsing/HuffmanTable.h"
#include "Parsing/QuantTables.h"
#include "Syntax/Headers.h"

#include <cstdint>
#include <span>

namespace JexJPEG::Impl {

using SegmentPayload = std::span<const uint8_t>;

// What a stream's segments have said so far. Tables of a separate tables stream come first.
struct ParsedStream {
    FrameHeader frame;
    ScanHeader scan;
    uint32_t scanCount = 0;
    uint16_t restartInterval = 0;                            // in MCUs; 0 means none
    ColorTransform colorTransform = ColorTransform::Unknown; // as its segment says

    QuantTableRecord quantTables[4]; // by the number that a component selects
    HuffmanTables huffmanTables;
    bool hasQuantTable = false;
    bool hasHuffmanTable = false;

    // By component, as they were at its first scan: the stream may redefine a number afterwards.
    QuantTableRecord componentTables[kMaxComponents];

    bool HasFrame() const { return frame.type != FrameType::None; }
    // Components named R, G and B are RGB unless a segment says otherwise.
    ColorTransform GetColorTransform() const;
};

// The handler hears of every table as soon as it is read.
void ReadDQT(SegmentPayload payload, ParsedStream& stream, DecodeContentHandler& handler);
void ReadDHT(SegmentPayload payload, ParsedStream& stream, DecodeContentHandler& handler);
void ReadSOF(SegmentPayload payload, FrameType type, ParsedStream& stream);
void ReadSOS(SegmentPayload payload, ParsedStream& stream);
void ReadDRI(SegmentPayload payload, ParsedStream& stream);
// A colour-transform segment; any other application segment with the same number changes nothing.
void ReadAPP14(SegmentPayload payload, ParsedStream& stream);

} // namespace JexJPEG::Impl
