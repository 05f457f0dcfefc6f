#pragma once

#include "JexJPEG/Records.h"

#include <cstddef>
#include <cstdint>
#include <span>

namespace JexJPEG::Impl {

// Hands out a byte source's bytes in order. Those already fetched lie in a window in memory;
// whoever needs many of them may walk the window directly. This base reader fetches no more than it
// is asked for, two bytes at most. The source record must outlive the reader.
class JPEGStreamReader {
public:
    explicit JPEGStreamReader(const JexJPEGReader& source) : mSource(&source) {}
    virtual ~JPEGStreamReader() = default;
    JPEGStreamReader(const JPEGStreamReader&) = delete;
    JPEGStreamReader& operator=(const JPEGStreamReader&) = delete;

    // Whether count bytes can still be had. Brings them into the window, but here only the first
    // two: what lies beyond can't be known, and the answer is then true. Never throws for a source
    // that has ended or failed.
    virtual bool Ensure(uint32_t count);
    // Bytes at hand; 0 only at the end of the data.
    uint32_t BytesAvailable() {
        Ensure(1);
        return uint32_t(Window().size());
    }

    // Each throws -106 when the source ends or fails first.
    uint8_t PeekSecondByte() { return Need(2)[1]; }
    void DropByte() { mNext = Need(1) + 1; }
    void DropTwoBytes() { mNext = Need(2) + 2; }
    uint8_t ReadByte() {
        DropByte();
        return mNext[-1];
    }
    uint16_t ReadU16() {
        DropTwoBytes();
        return uint16_t(mNext[-2] << 8 | mNext[-1]);
    }
    void Read(void* buffer, uint32_t count);
    // Throws -107 when the source can't skip that far.
    void Skip(uint32_t count);

    std::span<const uint8_t> Window() const { return {mNext, mEnd}; }
    void Advance(size_t count) { mNext += count; }

protected:
    JPEGStreamReader() = default; // without a source: the window is all there is

    void SetWindow(const uint8_t* next, const uint8_t* end) {
        mNext = next;
        mEnd = end;
    }
    // One call of the source. The answer is the number of bytes delivered, 0 once it ended or
    // failed.
    uint32_t ReadSource(uint8_t* buffer, uint32_t count);

private:
    const uint8_t* Need(uint32_t count) {
        if (Window().size() < count)
            Fetch(count);
        return mNext;
    }
    void Fetch(uint32_t count);

    const JexJPEGReader* mSource = nullptr;
    const uint8_t* mNext = nullptr;
    const uint8_t* mEnd = nullptr;
    bool mSourceFailed = false;
    uint8_t mLookahead[2] = {};
};

} // namespace JexJPEG::Impl
