// Where an encode's bytes go: to the caller, into memory, or nowhere but into a count.
#pragma once

#include "Core/Allocation.h"

#include <cstdint>
#include <memory>
#include <span>

namespace JexJPEG::Impl {

// Gathers bytes and hands them to the caller's writer, a buffer at a time. What is left in the
// buffer when the object goes is lost. Throws -105 when the writer refuses.
class JPEGOutputStream : public JPEGAllocator {
public:
    explicit JPEGOutputStream(const JexJPEGWriter& writer);
    // Only counts.
    JPEGOutputStream();
    JPEGOutputStream(const JPEGOutputStream&) = delete;
    JPEGOutputStream& operator=(const JPEGOutputStream&) = delete;

    // Room for so many bytes, to be filled in place and then advanced over.
    uint8_t* Reserve(uint32_t size) {
        if (mCapacity - mPending < size) [[unlikely]]
            MakeRoom(size);
        return mBuffer.get() + mPending;
    }
    void Advance(uint32_t size) { mPending += size; }

    void PutByte(uint8_t byte) {
        *Reserve(1) = byte;
        Advance(1);
    }
    void PutU16(uint32_t value) {
        PutByte(uint8_t(value >> 8));
        PutByte(uint8_t(value));
    }
    virtual void Write(const void* data, uint32_t size);
    virtual void Flush();

    uint64_t GetByteCount() const { return mFlushed + mPending; }

protected:
    explicit JPEGOutputStream(uint32_t capacity);

    virtual void MakeRoom(uint32_t size);
    void Enlarge(uint64_t capacity); // keeps what is pending

    std::span<const uint8_t> Pending() const { return {mBuffer.get(), mPending}; }
    uint32_t Capacity() const { return mCapacity; }
    void Clear() { mPending = 0; }

private:
    void HandOn(const void* data, uint32_t size);

    JexJPEGWriter mWriter = {};
    bool mOnlyCounts = true;
    std::unique_ptr<uint8_t, DataDeleter> mBuffer;
    uint32_t mCapacity = 0;
    uint32_t mPending = 0;
    uint64_t mFlushed = 0;
};

// Keeps its bytes until they are drained. Its memory stays for the next ones.
class JPEGOutputByteStream final : public JPEGOutputStream {
public:
    JPEGOutputByteStream();

    void Drain(JPEGOutputStream& target);
    void Write(const void* data, uint32_t size) override;
    void Flush() override {}

private:
    void MakeRoom(uint32_t size) override;
};

} // namespace JexJPEG::Impl
