#include "BufferMemory.h"

#include "MediaFoundation/Machine.h"

#include <quoncore/neverdestroyed.h>

#include <algorithm>
#include <mutex>
#include <new>

namespace MediaFoundation {

namespace {

struct Shelf {
    const uint32_t size;
    std::unique_ptr<uint8_t[]> bytes{}; // while they wait
};

struct Shelves {
    std::mutex mutex;
    std::vector<Shelf*> all;

    // One for this size that holds something, or nothing.
    Shelf* Find(uint32_t size, bool isFull) {
        const auto found = std::ranges::find_if(all, [&](const Shelf* shelf) {
            return shelf->size == size && (shelf->bytes != nullptr) == isFull;
        });
        return found == all.end() ? nullptr : *found;
    }
};

Shelves& GetShelves() {
    static quoncore::NeverDestroyed<Shelves> shelves;
    return *shelves;
}

} // namespace

std::shared_ptr<void> KeepBufferMemory(uint32_t size) {
    const std::shared_ptr<Shelf> shelf(new Shelf{size}, [](Shelf* ended) {
        {
            const std::scoped_lock lock(GetShelves().mutex);
            std::erase(GetShelves().all, ended);
        }
        delete ended;
    });
    const std::scoped_lock lock(GetShelves().mutex);
    GetShelves().all.push_back(shelf.get());
    return shelf;
}

BufferMemory::BufferMemory(uint32_t size) : mSize(size) {
    {
        const std::scoped_lock lock(GetShelves().mutex);
        if (Shelf* const shelf = GetShelves().Find(size, true))
            mBytes = std::move(shelf->bytes);
    }
    if (!mBytes)
        mBytes.reset(new (std::nothrow) uint8_t[size]);
}

BufferMemory::~BufferMemory() {
    const std::scoped_lock lock(GetShelves().mutex);
    if (Shelf* const shelf = GetShelves().Find(mSize, false))
        shelf->bytes = std::move(mBytes);
}

} // namespace MediaFoundation
