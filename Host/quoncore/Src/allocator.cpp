#include "quoncore/allocator.h"
#include "quoncore/neverdestroyed.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <mutex>
#include <new>
#include <vector>

namespace quoncore::allocator {

namespace {

constexpr std::align_val_t kBlockAlignment{RecycledMemory::kAlignment};

// Smaller blocks are cheap to allocate anew.
constexpr size_t kSmallestKept = 64 * 1024;

#ifndef __has_feature // only clang has it
#define __has_feature(feature) 0
#endif

// Under AddressSanitizer nothing is kept, so that it sees the use of freed blocks.
#if defined(__SANITIZE_ADDRESS__) || __has_feature(address_sanitizer)
constexpr size_t kMostKept = 0;
#else
constexpr size_t kMostKept = 256 * 1024 * 1024;
#endif

// Four sizes between two powers of two: at most a quarter is wasted, and pictures of about the same
// size share their blocks. A block that won't be kept has no slack that could hide an overrun.
size_t CapacityFor(size_t size) {
    if (size < kSmallestKept || size > kMostKept)
        return size;
    const size_t step = std::bit_floor(size) / 4;
    return (size + step - 1) / step * step;
}

// Freed blocks, to spare the system from clearing and mapping them again for every picture.
class FreeBlocks {
public:
    static FreeBlocks& Instance() {
        static NeverDestroyed<FreeBlocks> blocks;
        return *blocks;
    }

    void* Take(size_t capacity) {
        const std::scoped_lock lock(mMutex);
        return Remove(std::ranges::find(mBlocks, capacity, &Block::capacity));
    }
    void* TakeOldest() {
        const std::scoped_lock lock(mMutex);
        return Remove(mBlocks.begin());
    }

    // False when others have to go first.
    bool Keep(void* address, size_t capacity) {
        const std::scoped_lock lock(mMutex);
        if (capacity > kMostKept - mKept)
            return false;
        mBlocks.push_back({address, capacity});
        mKept += capacity;
        return true;
    }

private:
    friend class NeverDestroyed<FreeBlocks>;

    struct Block {
        void* address;
        size_t capacity;
    };
    using Blocks = std::vector<Block>;

    // Room for all there can be: memory is often released because none is left.
    FreeBlocks() { mBlocks.reserve(kMostKept / kSmallestKept); }

    void* Remove(Blocks::iterator block) {
        if (block == mBlocks.end())
            return nullptr;
        void* const address = block->address;
        mKept -= block->capacity;
        mBlocks.erase(block);
        return address;
    }

    std::mutex mMutex;
    Blocks mBlocks; // the oldest first
    size_t mKept = 0;
};

void* NewBlock(size_t capacity) {
    return ::operator new(capacity, kBlockAlignment, std::nothrow);
}

void DeleteBlock(void* block) {
    ::operator delete(block, kBlockAlignment);
}

// The oldest blocks make room, so that pictures of a new size are recycled too.
void Recycle(void* block, size_t capacity) {
    if (capacity < kSmallestKept || capacity > kMostKept) {
        DeleteBlock(block);
        return;
    }
    while (!FreeBlocks::Instance().Keep(block, capacity))
        DeleteBlock(FreeBlocks::Instance().TakeOldest());
}

} // namespace

std::shared_ptr<RecycledMemory> RecycledMemory::Create(size_t size) {
    auto memory = MakeShared<RecycledMemory>();
    memory->Allocate(size);
    return memory;
}

RecycledMemory::~RecycledMemory() {
    Release();
}

bool RecycledMemory::Allocate(size_t size) {
    Release();
    if (size == 0)
        return true;
    if (size > size_t(std::numeric_limits<ptrdiff_t>::max()) / 2)
        return false;
    const size_t capacity = CapacityFor(size);
    void* block = FreeBlocks::Instance().Take(capacity);
    if (!block)
        block = NewBlock(capacity);
    if (!block) {
        while (void* const oldest = FreeBlocks::Instance().TakeOldest())
            DeleteBlock(oldest);
        block = NewBlock(capacity);
    }
    if (!block)
        return false;
    mData = static_cast<std::byte*>(block);
    mSize = size;
    mCapacity = capacity;
    return true;
}

void RecycledMemory::AttachToExternalBuffer(void* data, size_t size,
                                            std::shared_ptr<const void> owner) {
    Release();
    mData = static_cast<std::byte*>(data);
    mSize = size;
    mOwner = std::move(owner);
}

void RecycledMemory::Release() {
    if (mCapacity > 0)
        Recycle(mData, mCapacity);
    mData = nullptr;
    mSize = 0;
    mCapacity = 0;
    mOwner.reset();
}

} // namespace quoncore::allocator
