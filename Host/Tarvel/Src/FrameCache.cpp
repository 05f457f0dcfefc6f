#include "Tarvel/FrameCache.h"

#include "Dravik/ReleaseRequests.h"
#include "quoncore/neverdestroyed.h"
#include "Tarvel/GPUFrames.h"

#include <algorithm>
#include <utility>

namespace Tarvel {

using quoncore::utility::Guid;

// Frames are destroyed after the lock is gone: that may end their device.

FrameCache::FrameCache(const std::shared_ptr<Dravik::Device>& device)
    : mDevice(device), mLimit(std::max(device->GetMemorySize() / 4, uint64_t(256) << 20)) {}

VideoFrameRef FrameCache::FindFrame(const Guid& identifier) {
    const std::scoped_lock lock(mMutex);
    const auto found = mByIdentifier.find(identifier);
    if (found == mByIdentifier.end())
        return {};
    mEntries.splice(mEntries.begin(), mEntries, found->second);
    return found->second->frame;
}

void FrameCache::CacheFrame(const Guid& identifier, const VideoFrameRef& frame, const Guid&) {
    const auto memory = quoncore::classref::Query<IGPUVideoFrameMemoryAccess>(frame);
    if (!memory)
        return;
    Entries removed;
    const std::scoped_lock lock(mMutex);
    if (const auto found = mByIdentifier.find(identifier); found != mByIdentifier.end())
        Remove(found->second, removed);
    const std::shared_ptr<Dravik::Device> device = mDevice.lock();
    if (!device || device->IsShuttingDown())
        return;
    mEntries.push_front({identifier, frame, memory->GetSize()});
    mByIdentifier.emplace(identifier, mEntries.begin());
    mUsedBytes += memory->GetSize();
    KeepLimit(removed);
}

void FrameCache::Clear() {
    Entries removed;
    const std::scoped_lock lock(mMutex);
    removed.swap(mEntries);
    mByIdentifier.clear();
    mUsedBytes = 0;
}

void FrameCache::SetLimit(uint64_t bytes) {
    Entries removed;
    const std::scoped_lock lock(mMutex);
    mLimit = bytes;
    KeepLimit(removed);
}

uint64_t FrameCache::GetLimit() const {
    const std::scoped_lock lock(mMutex);
    return mLimit;
}

uint64_t FrameCache::GetUsedBytes() const {
    const std::scoped_lock lock(mMutex);
    return mUsedBytes;
}

void FrameCache::Remove(Entries::iterator entry, Entries& removed) {
    mByIdentifier.erase(entry->identifier);
    mUsedBytes -= entry->bytes;
    removed.splice(removed.end(), mEntries, entry);
}

void FrameCache::KeepLimit(Entries& removed) {
    while (mUsedBytes > mLimit)
        Remove(std::prev(mEntries.end()), removed);
}

namespace {

struct DeviceCaches {
    std::mutex mutex;
    std::map<uint64_t, std::weak_ptr<FrameCache>> byIdentity; // devices own them
};

DeviceCaches& GetDeviceCaches() {
    static quoncore::NeverDestroyed<DeviceCaches> caches;
    return *caches;
}

} // namespace

std::shared_ptr<FrameCache> GetDeviceFrameCache(const std::shared_ptr<Dravik::Device>& device) {
    if (!device)
        return nullptr;
    DeviceCaches& caches = GetDeviceCaches();
    const std::scoped_lock lock(caches.mutex);
    std::shared_ptr<FrameCache> cache = caches.byIdentity[device->GetIdentity()].lock();
    if (!cache) {
        std::erase_if(caches.byIdentity, [](const auto& entry) { return entry.second.expired(); });
        cache = std::make_shared<FrameCache>(device);
        caches.byIdentity[device->GetIdentity()] = cache;
        device->GetReleaseRequests()->Register([cache](uint64_t request) -> uint64_t {
            if (request == Dravik::ReleaseRequests::kEverything)
                cache->Clear();
            return 0;
        });
    }
    return cache;
}

} // namespace Tarvel
