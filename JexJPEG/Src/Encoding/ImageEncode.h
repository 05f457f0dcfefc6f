#pragma once

#include "Coding/SequentialCoder.h"
#include "Core/Allocation.h"
#include "Encoding/EncodeSetup.h"
#include "Encoding/Preview.h"
#include "Encoding/SourceBlocks.h"
#include "Stream/OutputStream.h"

#include <memory>
#include <span>

namespace JexJPEG::Impl {

// What becomes of an image besides its coefficients.
struct EncodeResults {
    bool takesBlocks = false; // the caller's planes hold coefficients
    bool writesTables = true; // those of the stream; else they stand elsewhere
    bool writesScans = true;  // not for a preview alone
    bool showsPreview = false;
};

// One image on its way into the stream, as it was set up: what its driver works with.
struct ImageEncode final : JPEGAllocator {
    ImageEncode(const EncoderOptions& encoderOptions, const EncoderParameters& encoderParameters,
                const EncodeSetup& encodeSetup, const EncodeResults& wanted,
                JPEGOutputStream& stream);

    const FrameHeader& Frame() const { return setup.frame; }
    uint32_t McuRowHeight() const { return 8u * setup.frame.maxVertical; }

    // A row of coefficients from the caller is as long as one of pixels, and comes in whole MCU
    // rows.
    uint32_t SourceHeight() const;
    uint32_t SourceRowCount(uint32_t rowCount) const; // of a band with so many image rows
    uint32_t SourceBytesPerRow() const;
    // Rows in planes of the caller's. Throws -102 when a plane is missing.
    SourceRows Locate(const JexJPEGPlaneLayout& layout, uint32_t firstRow, uint32_t rowCount) const;

    // Quantised blocks, which are shown as well if that is wanted.
    void MakeBlocks(const SourceRows& rows, uint32_t imageRow, const McuRange& mcus,
                    const BlockPointers& to) const;
    // Chooses the Huffman tables that the scans use, and writes them.
    std::unique_ptr<CodeTables> WriteHuffmanTables(const SymbolStatistics& statistics) const;
    void WriteQuantTables() const;

    const EncoderOptions options;
    const EncoderParameters parameters;
    EncodeSetup setup;
    const EncodeResults results;
    SourceBlocks blocks;
    std::unique_ptr<EncodePreviewGenerator> preview;
    JPEGOutputStream& output;
};

// The components of a sequential scan, from the start of a restart interval on. Every MCU row is
// an interval of its own.
class IntervalComponents {
public:
    explicit IntervalComponents(const ScanHeader& scan);

    // For the next MCUs, whose blocks stand there.
    std::span<ScanBlocks> At(const BlockPointers& blocks);

private:
    ScanBlocks mComponents[kMaxComponents];
    uint32_t mCount;
};

} // namespace JexJPEG::Impl
