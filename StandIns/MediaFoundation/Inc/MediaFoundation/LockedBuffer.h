/*
 * Locks a media buffer for the life of an object, so that no early return leaves it locked.
 * Callers check the result before they touch the memory.
 */
#pragma once

#include "MediaFoundation/Samples.h"

#include <COM/Ref.h>

#include <span>
#include <utility>

namespace MediaFoundation {

// A buffer's memory, while this lives.
class LockedBuffer {
public:
    explicit LockedBuffer(COM::Ref<IMFMediaBuffer> buffer) : mBuffer(std::move(buffer)) {
        mResult = mBuffer->Lock(&mData, &mSize, &mLength);
    }
    ~LockedBuffer() {
        // A lock that failed must not be paired with an unlock.
        if (SUCCEEDED(mResult))
            mBuffer->Unlock();
    }
    // A copy would unlock the same buffer a second time.
    LockedBuffer(const LockedBuffer&) = delete;
    LockedBuffer& operator=(const LockedBuffer&) = delete;

    HRESULT Result() const { return mResult; } // after a failure there is no memory
    std::span<uint8_t> Content() const { return {mData, mLength}; }
    // The whole capacity, for writing; the buffer's current length doesn't change with it.
    std::span<uint8_t> Room() const { return {mData, mSize}; }

private:
    const COM::Ref<IMFMediaBuffer> mBuffer;
    uint8_t* mData = nullptr;
    uint32_t mSize = 0;
    uint32_t mLength = 0;
    HRESULT mResult;
};

} // namespace MediaFoundation
