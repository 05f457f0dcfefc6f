#pragma once

#include "Core/Allocation.h"
#include "Syntax/Headers.h"

#include <cstdint>

namespace JexJPEG::Impl {

class HuffmanTable;

// Hears what a decoder finds in its stream, in the order of the stream. Every operation does
// nothing unless it is overridden. Calls come one at a time, though not always from one thread.
class DecodeContentHandler : public JPEGAllocator {
public:
    virtual void OnStartOfImage() {}
    virtual void OnEndOfImage() {}
    // 64 values in natural order; precision 0 stands for 8-bit, 1 for 16-bit values.
    virtual void OnQuantTable(uint8_t /*precision*/, const uint16_t* /*values*/,
                              uint8_t /*number*/) {}
    virtual void OnRestartInterval(uint16_t /*interval*/) {}
    virtual void OnFrameHeader(const FrameHeader& /*frame*/) {}
    virtual void OnDCTable(const HuffmanTable& /*table*/) {}
    virtual void OnACTable(const HuffmanTable& /*table*/) {}
    virtual void OnScanHeader(const ScanHeader& /*scan*/) {}

    // 64 quantised coefficients in natural order: as a sequential scan delivers them, and once more
    // when a whole image is gone through without output.
    virtual void OnBlockDecoded(const int16_t* /*block*/, uint8_t /*component*/) {}
    virtual void OnBlockOutput(const int16_t* /*block*/, uint8_t /*component*/) {}

    // Asked after each frame header; any other answer than 0 ends the parse with that code.
    virtual int32_t GetAbortCode() { return 0; }
};

// The handler of every decoder that hasn't been given another one.
class DefaultDecodeContentHandler final : public DecodeContentHandler {
public:
    static DefaultDecodeContentHandler& Instance();
};

} // namespace JexJPEG::Impl
