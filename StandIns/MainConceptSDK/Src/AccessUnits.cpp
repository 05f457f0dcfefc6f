/*
 * Cuts a stream into pictures by looking for the unit that can no longer belong to the current
 * one. Next alternates between FindEnd, which scans the buffered bytes, and ReadMore, which
 * fetches others, until an end is seen or the input gives out. Positions count from mBegin, so
 * they survive the move of the buffer's contents.
 */
#include "AccessUnits.h"

#include <FFmpegBridge/StreamUnits.h>

#include <algorithm>
#include <cstring>

namespace MainConceptSDK {

using FFmpegBridge::StreamUnit;
using FFmpegBridge::StreamUnits;
using FFmpegBridge::UnitRole;

namespace {

constexpr size_t kFirstBuffer = 1 << 16;
constexpr size_t kLargestUnit = 256 << 20; // beyond this it is no stream of pictures
constexpr size_t kSliceHeader = 1024;

} // namespace

std::optional<size_t> AccessUnitReader::FindEnd() {
    const std::span<const uint8_t> bytes(mBuffer.data() + mBegin, mEnd - mBegin);
    StreamUnits units(mCodec, bytes.subspan(mScanned));
    while (const std::optional<StreamUnit> unit = units.Next()) {
        const auto at = size_t(unit->bytes.data() - bytes.data());
        mScanned = at;
        // A unit that touches the end of the buffer may go on in bytes not yet read. mScanned
        // already points at it, so the next scan begins there again.
        const bool isWhole = at + unit->bytes.size() < bytes.size();
        if (!isWhole && !mIsAtEnd)
            return std::nullopt;
        // Parameter sets and the like after a slice open the next picture, as its first slice
        // does; other units stay with this one.
        if (mFirstSlice && unit->role != UnitRole::Other)
            return at;
        if (unit->role == UnitRole::FirstSlice)
            mFirstSlice = at;
    }
    return std::nullopt;
}

bool AccessUnitReader::ReadMore() {
    if (mIsAtEnd || mEnd - mBegin >= kLargestUnit)
        return false;
    std::copy(mBuffer.begin() + ptrdiff_t(mBegin), mBuffer.begin() + ptrdiff_t(mEnd),
              mBuffer.begin());
    mEnd -= mBegin;
    mBegin = 0;
    // At least half of the buffer is free afterwards: 40,000 kept bytes make 65,536 grow to
    // 80,000. A read without room would answer 0 and look like the end.
    if (mBuffer.size() < 2 * mEnd || mBuffer.empty())
        mBuffer.resize(std::max(kFirstBuffer, 2 * mEnd));
    const uint32_t size = mInput.read(mBuffer.data() + mEnd, uint32_t(mBuffer.size() - mEnd));
    mIsAtEnd = size == 0;
    mEnd += size;
    // True even when nothing came, so that FindEnd runs once more and accepts the last unit, which
    // touches the end.
    return true;
}

bool AccessUnitReader::Rewind() {
    mBegin = mEnd = mScanned = 0;
    mFirstSlice.reset();
    mIsAtEnd = false;
    return mInput.seek(0);
}

std::optional<AccessUnit> AccessUnitReader::Next() {
    std::optional<size_t> end;
    while (!(end = FindEnd()))
        if (!ReadMore())
            break;
    // Without an end before the input's own, the unit has outgrown kLargestUnit.
    if (!mFirstSlice || (!end && !mIsAtEnd))
        return std::nullopt;
    const size_t size = end.value_or(mEnd - mBegin);
    std::span<const uint8_t> data(mBuffer.data() + mBegin, size);
    const size_t headerSize = std::min(size, *mFirstSlice + kSliceHeader);
    mBegin += size;
    mScanned = 0;
    mFirstSlice.reset();
    // A zero before the next start code may belong to it.
    while (data.back() == 0)
        data = data.first(data.size() - 1);
    return AccessUnit{data, data.first(std::min(headerSize, data.size()))};
}

} // namespace MainConceptSDK
