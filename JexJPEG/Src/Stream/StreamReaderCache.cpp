#include "Stream/StreamReaderCache.h"

#include "Core/Exceptions.h"

#include <algorithm>
#include <cstring>

namespace JexJPEG::Impl {

JPEGStreamReaderCache::JPEGStreamReaderCache(const JexJPEGReader& source, uint32_t bufferSize)
    : JPEGStreamReader(source) {
    Grow(bufferSize);
}

bool JPEGStreamReaderCache::Ensure(uint32_t count) {
    uint32_t held = uint32_t(Window().size());
    if (held >= count)
        return true;
    if (!mMore)
        return false;
    if (count > mCapacity)
        Grow(count);
    if (held > 0)
        std::memmove(mBuffer.get(), Window().data(), held);
    while (mMore && held < mCapacity) {
        const uint32_t delivered = ReadSource(mBuffer.get() + held, mCapacity - held);
        mMore = delivered > 0;
        held += delivered;
    }
    SetWindow(mBuffer.get(), mBuffer.get() + held);
    return held >= count;
}

// Doubles the buffer until it holds that many bytes, and keeps the unread ones.
void JPEGStreamReaderCache::Grow(uint64_t needed) {
    uint64_t capacity = mCapacity > 0 ? mCapacity : needed;
    while (capacity < needed)
        capacity *= 2;
    if (capacity > UINT32_MAX)
        ThrowError(eJexJPEGErrorForeignException);
    std::unique_ptr<uint8_t[], DataDeleter> grown(
        static_cast<uint8_t*>(AllocateMemory(capacity, kDataMemory)));
    const std::span<const uint8_t> unread = Window();
    std::copy(unread.begin(), unread.end(), grown.get());
    SetWindow(grown.get(), grown.get() + unread.size());
    mBuffer = std::move(grown);
    mCapacity = uint32_t(capacity);
}

} // namespace JexJPEG::Impl
