#include "Stream/OutputStream.h"

#include "Core/Exceptions.h"

#include <algorithm>
#include <limits>

namespace JexJPEG::Impl {

namespace {

constexpr uint32_t kBufferSize = 65536;
constexpr uint32_t kFirstMemory = 32768;

} // namespace

JPEGOutputStream::JPEGOutputStream(uint32_t capacity) {
    Enlarge(capacity);
}

JPEGOutputStream::JPEGOutputStream() : JPEGOutputStream(kBufferSize) {}

JPEGOutputStream::JPEGOutputStream(const JexJPEGWriter& writer) : JPEGOutputStream(kBufferSize) {
    mWriter = writer;
    mOnlyCounts = false;
}

void JPEGOutputStream::Write(const void* data, uint32_t size) {
    if (size <= mCapacity) {
        std::copy_n(static_cast<const uint8_t*>(data), size, Reserve(size));
        Advance(size);
    } else {
        Flush();
        HandOn(data, size);
    }
}

void JPEGOutputStream::Flush() {
    HandOn(mBuffer.get(), mPending);
    mPending = 0;
}

// Writers may take no bytes at all for the end of their medium, so they are never offered none.
void JPEGOutputStream::HandOn(const void* data, uint32_t size) {
    if (size > 0 && !mOnlyCounts &&
        (!mWriter.write || !mWriter.write(mWriter.context, data, size, 0)))
        ThrowError(eJexJPEGErrorWriteFailed);
    mFlushed += size;
}

void JPEGOutputStream::MakeRoom(uint32_t size) {
    Flush();
    if (size > mCapacity)
        Enlarge(size);
}

void JPEGOutputStream::Enlarge(uint64_t capacity) {
    if (capacity > std::numeric_limits<uint32_t>::max())
        ThrowInsufficientMemory();
    void* larger = ReallocateMemory(mBuffer.get(), mPending, capacity);
    static_cast<void>(mBuffer.release());
    mBuffer.reset(static_cast<uint8_t*>(larger));
    mCapacity = uint32_t(capacity);
}

JPEGOutputByteStream::JPEGOutputByteStream() : JPEGOutputStream(kFirstMemory) {}

void JPEGOutputByteStream::Drain(JPEGOutputStream& target) {
    target.Write(Pending().data(), uint32_t(Pending().size()));
    Clear();
}

void JPEGOutputByteStream::Write(const void* data, uint32_t size) {
    std::copy_n(static_cast<const uint8_t*>(data), size, Reserve(size));
    Advance(size);
}

void JPEGOutputByteStream::MakeRoom(uint32_t size) {
    Enlarge(std::max(uint64_t{2} * Capacity(), Pending().size() + uint64_t{size}));
}

} // namespace JexJPEG::Impl
