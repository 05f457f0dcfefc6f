#pragma once

#include "Core/Allocation.h"
#include "Core/Recovery.h"
#include "Parsing/Segments.h"
#include "Stream/StreamReader.h"

#include <optional>
#include <span>

namespace JexJPEG::Impl {

// Walks a stream from marker to marker. Fills what it is given with what the segments say, and
// stops wherever a scan's entropy-coded data begins. Malformed segments are thrown as Exception;
// the parser is of no use after that.
class MarkerParser {
public:
    MarkerParser(JPEGStreamReader& reader, Recovery& recovery, ParsedStream& stream)
        : mReader(reader), mRecovery(recovery), mStream(stream) {}

    // Null removes the handler.
    void SetMetaDataHandler(const JexJPEGMetaDataHandler* handler) { mMetaData = handler; }
    void SetContentHandler(DecodeContentHandler& handler) { mContent = &handler; }

    // Up to and including the next scan header. False when the image ends first: at its end marker,
    // at a frame that can't be decoded, or where the data ends and that is tolerated.
    bool ReadMarkers();

    // From the last scan's data to what follows the image. Any marker but the end marker stays.
    void PassEndOfImage();

    // A stream that holds tables for the image streams to come, and nothing else.
    void ReadTables();

private:
    enum class Next { Marker, ScanData, End };

    bool PassStartOfImage();
    std::optional<uint8_t> FindNextMarker();
    Next ReadSegment(uint8_t marker);
    Next DispatchSegment(uint8_t marker, uint32_t length);
    void ReadFrameHeader(uint8_t marker, uint32_t length);
    void ReadScanHeader(uint32_t length);
    void ReadApplicationSegment(uint8_t number, uint32_t length);

    // The payload's length, once all of it can be read.
    std::optional<uint32_t> OpenSegment();
    SegmentPayload ReadPayload(uint32_t length);

    JPEGStreamReader& mReader;
    Recovery& mRecovery;
    ParsedStream& mStream;
    DecodeContentHandler* mContent = &DefaultDecodeContentHandler::Instance();
    const JexJPEGMetaDataHandler* mMetaData = nullptr;
    DataArray<uint8_t> mPayload;
    bool mTablesOnly = false;
    bool mStarted = false;
    bool mEnded = false;
};

// Cuts off what stands before an image in memory, and its start marker. False, and no change, when
// there is none.
bool FindStartOfImage(std::span<const uint8_t>& bytes);

} // namespace JexJPEG::Impl
