#pragma once

#include "Core/Recovery.h"
#include "Parsing/ContentHandler.h"
#include "Parsing/HuffmanTable.h"
#include "Stream/InputBuffer.h"
#include "Stream/StreamReader.h"
#include "Syntax/Headers.h"

#include <cstdint>

namespace JexJPEG::Impl {

// What decoding a scan reads and never changes; bands share it. Make it anew for every scan.
struct ScanContext {
    const FrameHeader& frame;
    const ScanHeader& scan;
    const HuffmanTables& tables;
    uint32_t restartInterval; // in MCUs, 0 for none
    Recovery& recovery;
    // Null for the default handler. Bands that decode side by side call it unordered and unlocked.
    DecodeContentHandler* blockHandler = nullptr;

    // The scan's own MCUs. With one component they are single blocks, and stop where the image
    // does; a progressive AC scan never has more.
    bool IsInterleaved() const {
        return scan.componentCount > 1 && !(frame.IsProgressive() && scan.spectralStart > 0);
    }
    uint32_t McusPerRow() const;
    uint32_t McuRows() const;
    uint32_t BlocksPerMcu() const;
};

// Where one thread of control stands in the entropy-coded data.
struct EntropyState {
    JPEGStreamReader* reader = nullptr;
    InputBuffer* band = nullptr; // the reader, when intervals were cut out beforehand

    // The data's next bit is the top one, and zeros follow its last one. Fewer than 0 bits held
    // means that zeros were taken for data.
    uint64_t bits = 0;
    int32_t bitsHeld = 0;

    uint32_t mcusToGo = 0;     // in the scan or band
    uint32_t restartsToGo = 0; // MCUs in the interval, which is the whole scan when there are none
    uint32_t mcusToSkip = 0;   // MCUs whose data is lost, before the interval goes on
    uint8_t lastRestart = 7;

    int16_t predictions[kMaxComponents] = {}; // by scan component
    uint32_t endOfBandRun = 0;                // blocks to come without new coefficients

    int32_t error = eJexJPEGErrorNone; // final once set
};

// At a scan's first byte, and at the first interval of a band that was filled.
void StartScan(const ScanContext& context, JPEGStreamReader& reader, EntropyState& state);
void StartBand(InputBuffer& band, uint32_t mcuCount, EntropyState& state);

// False, and the state's error set, when the problem ends decoding.
bool ReportRecoverable(int32_t code, const ScanContext& context, EntropyState& state);

} // namespace JexJPEG::Impl
