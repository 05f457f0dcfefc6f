#include "quoncore/allocator.h"

#include <bit>
#include <limits>
#include <map>
#include <mutex>
#include <new>

namespace quoncore::allocator {

namespace {

constexpr std::align_val_t kBlockAlignment{RecycledMemory::kAlignment};

// Smaller blocks are cheap to allocate anew.
constexpr size_t kSmallestKept = 64 * 1024;

// Under AddressSanitizer nothing is kept, so that it sees the use of freed blocks.
#if defined(__SANITIZE_ADDRESS__)
constexpr size_t kMostKept = 0;
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
constexpr size_t kMostKept = 0;
#else
constexpr size_t kMostKept = 256 * 1024 * 1024;
#endif
#else
constexpr size_t kMostKept = 256 * 1024 * 1024;
#endif

// Four sizes between two powers of two: at most a quarter is wasted, and pictures of about the same
// size share their blocks. A block that won't be kept has no slack that could hide an overrun.
size_t CapacityFor(size_t size) {
    if (kMostKept == 0 || size < kSmallestKept)
        return size;
    const size_t step = std::bit_floor(size) / 4;
    return (size + step - 1) / step * step;
}

// Freed blocks, to spare the system from clearing and mapping them again for every picture.
class FreeBlocks {
public:
    static FreeBlocks& Instance() {
        static auto& blocks = *new FreeBlocks;
        return blocks;
    }

    void* Take(size_t capacity) {
        const std::scoped_lock lock(mMutex);
        const auto found = mBlocks.find(capacity);
        if (found == mBlocks.end())
            return nullptr;
        void* const block = found->second;
        mBlocks.erase(found);
        mKept -= capacity;
        return block;
    }

    bool Keep(void* block, size_t capacity) {
        const std::scoped_lock lock(mMutex);
        if (capacity < kSmallestKept || capacity > kMostKept - mKept)
            return false;
        mBlocks.emplace(capacity, block);
        mKept += capacity;
        return true;
    }

    void Clear() {
        const std::scoped_lock lock(mMutex);
        for (const auto& [capacity, block] : mBlocks)
            ::operator delete(block, kBlockAlignment);
        mBlocks.clear();
        mKept = 0;
    }

private:
    std::mutex mMutex;
    std::multimap<size_t, void*> mBlocks;
    size_t mKept = 0;
};

void* NewBlock(size_t capacity) {
    return ::operator new(capacity, kBlockAlignment, std::nothrow);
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
        FreeBlocks::Instance().Clear();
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
    if (mCapacity > 0 && !FreeBlocks::Instance().Keep(mData, mCapacity))
        ::operator delete(mData, kBlockAlignment);
    mData = nullptr;
    mSize = 0;
    mCapacity = 0;
    mOwner.reset();
}

} // namespace quoncore::allocator
