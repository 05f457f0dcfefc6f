// A picture that ends, or begins, at a page that may not be touched.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <random>
#include <sys/mman.h>
#include <vector>

enum class GuardedEnd { First, Last };

// Around the ends of vectors, groups and pairs of pixels.
inline constexpr int32_t kGuardedWidths[] = {1,  2,  3,  4,  5,  6,  7,  8,  9,  11,
                                             12, 13, 15, 16, 17, 18, 31, 48, 717};

class GuardedPicture {
public:
    // `usedRowBytes` are the bytes that belong to each row, the last one's included; a negative
    // `rowBytes` puts the top row at the end.
    GuardedPicture(size_t usedRowBytes, int32_t rows, int32_t rowBytes, GuardedEnd end)
        : mUsedRowBytes(usedRowBytes), mRows(rows), mRowBytes(rowBytes) {
        const size_t stride = size_t(std::abs(rowBytes));
        const size_t bytes = stride * size_t(rows - 1) + usedRowBytes;
        mInnerBytes = (bytes + kPage - 1) / kPage * kPage;
        void* memory =
            mmap(nullptr, mInnerBytes + 2 * kPage, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (memory == MAP_FAILED)
            throw std::bad_alloc();
        mMemory = static_cast<uint8_t*>(memory);
        Protect(PROT_READ | PROT_WRITE);
        uint8_t* lowest = mMemory + kPage + (end == GuardedEnd::Last ? mInnerBytes - bytes : 0);
        mTop = rowBytes < 0 ? lowest + stride * size_t(rows - 1) : lowest;
    }
    ~GuardedPicture() { munmap(mMemory, mInnerBytes + 2 * kPage); }
    GuardedPicture(const GuardedPicture&) = delete;
    GuardedPicture& operator=(const GuardedPicture&) = delete;

    uint8_t* Row(int32_t row) { return mTop + ptrdiff_t(row) * mRowBytes; }
    int32_t RowBytes() const { return mRowBytes; }

    void FillRandomly(std::mt19937& random) {
        for (int32_t row = 0; row < mRows; ++row)
            for (size_t i = 0; i < mUsedRowBytes; ++i)
                Row(row)[i] = uint8_t(random());
    }
    // What saturates, saturates here.
    void FillWithExtremes(std::mt19937& random) {
        for (int32_t row = 0; row < mRows; ++row)
            for (size_t i = 0; i < mUsedRowBytes; ++i)
                Row(row)[i] = random() % 2 ? 255 : 0;
    }
    std::vector<uint8_t> Bytes() {
        std::vector<uint8_t> bytes;
        for (int32_t row = 0; row < mRows; ++row)
            bytes.insert(bytes.end(), Row(row), Row(row) + mUsedRowBytes);
        return bytes;
    }
    void MakeReadOnly() { Protect(PROT_READ); }

private:
    static constexpr size_t kPage = 4096;
    void Protect(int access) {
        if (mprotect(mMemory + kPage, mInnerBytes, access) != 0)
            throw std::bad_alloc();
    }

    size_t mUsedRowBytes;
    int32_t mRows;
    int32_t mRowBytes;
    size_t mInnerBytes = 0;
    uint8_t* mMemory = nullptr;
    uint8_t* mTop = nullptr;
};
