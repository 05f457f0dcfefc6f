#pragma once

#include "Core/Allocation.h"
#include "Stream/StreamReader.h"

#include <vector>

namespace JexJPEG::Impl {

// Restart intervals cut out of the stream for one band: their bytes without stuffing and markers.
// First it is filled; then a band's decoder reads it, one interval after the other, and can't stray
// from one into the next. Keeps its memory from band to band.
class InputBuffer final : public JPEGStreamReader {
public:
    enum class Interval : uint8_t {
        Complete,  // a marker followed
        Truncated, // the data ended instead
        Missing,   // its place is empty
    };

    void Clear();
    void Reserve(uint32_t capacity); // bytes
    void Append(std::span<const uint8_t> bytes);
    void EndInterval(Interval interval);
    uint32_t IntervalCount() const { return uint32_t(mIntervals.size()); }

    // Moves on to the next interval, at first to the first one. Past the last one all are missing.
    Interval OpenNextInterval();
    Interval CurrentInterval() const { return mCurrent; }
    // In place of intervals of its own: what another buffer has open, without the first bytes. That
    // must stay as it is meanwhile.
    void Borrow(const InputBuffer& other, uint64_t firstByte);

    bool Ensure(uint32_t count) override { return Window().size() >= count; }

private:
    struct Entry {
        uint32_t end;
        Interval interval;
    };

    std::unique_ptr<uint8_t[], DataDeleter> mBytes;
    uint32_t mCapacity = 0;
    uint32_t mSize = 0;
    std::vector<Entry> mIntervals;
    size_t mNextInterval = 0;
    Interval mCurrent = Interval::Missing;
};

} // namespace JexJPEG::Impl
