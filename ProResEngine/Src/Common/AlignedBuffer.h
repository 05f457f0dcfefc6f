/*
 * Provides scratch storage whose old contents don't matter. Reserve comes before Data, which is
 * null until then, and new memory is uninitialised.
 */
#pragma once

#include <cstddef>
#include <cstdlib>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

// Memory that grows and never shrinks, aligned for vector code. Growing drops the contents.
template<typename T>
class AlignedBuffer {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    static constexpr size_t kAlignment = 64;

    AlignedBuffer() = default;
    // The source's capacity has to become 0 with its pointer null, or a later Reserve on it would
    // return without allocating.
    AlignedBuffer(AlignedBuffer&& other) noexcept
        : mData(std::move(other.mData)), mCapacity(std::exchange(other.mCapacity, 0)) {}

    void Reserve(size_t count) {
        if (count <= mCapacity)
            return;
        // Keeps both the product and the rounding up below from overflowing.
        if (count > (SIZE_MAX - kAlignment) / sizeof(T))
            throw std::bad_alloc();
        mData.reset(); // first, so that old and new never exist together
        mCapacity = 0;
        // Rounds up to a multiple of the alignment, as aligned_alloc asks: 100 bytes become 128.
        const size_t bytes = (count * sizeof(T) + kAlignment - 1) / kAlignment * kAlignment;
        mData.reset(static_cast<T*>(std::aligned_alloc(kAlignment, bytes)));
        if (!mData)
            throw std::bad_alloc();
        mCapacity = count;
    }

    T* Data() { return mData.get(); }
    const T* Data() const { return mData.get(); }
    size_t Capacity() const { return mCapacity; }

private:
    struct Free {
        void operator()(T* data) const { std::free(data); }
    };
    std::unique_ptr<T, Free> mData;
    size_t mCapacity = 0;
};
