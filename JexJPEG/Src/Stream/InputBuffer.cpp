#include "Stream/InputBuffer.h"

#include "Core/Exceptions.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

constexpr uint64_t kFirstCapacity = 4096;

} // namespace

void InputBuffer::Clear() {
    mSize = 0;
    mIntervals.clear();
    mNextInterval = 0;
    SetWindow(nullptr, nullptr);
}

void InputBuffer::Reserve(uint32_t capacity) {
    if (capacity <= mCapacity)
        return;
    void* grown = ReallocateMemory(mBytes.get(), mSize, capacity);
    mBytes.release(); // freed when it was copied
    mBytes.reset(static_cast<uint8_t*>(grown));
    mCapacity = capacity;
}

void InputBuffer::Append(std::span<const uint8_t> bytes) {
    const uint64_t needed = uint64_t{mSize} + bytes.size();
    if (needed > mCapacity) {
        if (needed > UINT32_MAX)
            ThrowError(eJexJPEGErrorForeignException);
        Reserve(uint32_t(std::clamp<uint64_t>(2 * needed, kFirstCapacity, UINT32_MAX)));
    }
    std::copy(bytes.begin(), bytes.end(), mBytes.get() + mSize);
    mSize = uint32_t(needed);
}

void InputBuffer::EndInterval(Interval interval) {
    mIntervals.push_back({mSize, interval});
}

InputBuffer::Interval InputBuffer::OpenNextInterval() {
    if (mNextInterval == mIntervals.size()) {
        SetWindow(nullptr, nullptr);
        return mCurrent = Interval::Missing;
    }
    const uint32_t start = mNextInterval > 0 ? mIntervals[mNextInterval - 1].end : 0;
    const Entry& entry = mIntervals[mNextInterval++];
    SetWindow(mBytes.get() + start, mBytes.get() + entry.end);
    return mCurrent = entry.interval;
}

void InputBuffer::Borrow(const InputBuffer& other, uint64_t firstByte) {
    const std::span<const uint8_t> window = other.Window();
    SetWindow(window.data() + std::min<uint64_t>(firstByte, window.size()),
              window.data() + window.size());
    mCurrent = other.mCurrent;
}

} // namespace JexJPEG::Impl
