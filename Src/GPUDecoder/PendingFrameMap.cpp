#include "GPUDecoder/PendingFrameMap.h"

#include <utility>

namespace Wendrix::GPUDecoder {

using quoncore::utility::Guid;
using Tarvel::VideoFrameRef;

PendingFrame PendingFrameMap::Find(const Guid& identifier) const {
    const std::scoped_lock lock(mMutex);
    const auto found = mEntries.find(identifier);
    return found == mEntries.end() ? PendingFrame() : found->second.frame;
}

bool PendingFrameMap::Insert(PendingFrame& frame, const Guid& identifier,
                             Tarvel::FrameCache& cache) {
    PendingFrame unused; // destroyed after the lock is gone
    const std::scoped_lock lock(mMutex);
    const auto found = mEntries.find(identifier);
    if (found != mEntries.end() && found->second.frame) {
        unused = std::exchange(frame, found->second.frame);
        return false;
    }
    if (found != mEntries.end()) {
        found->second.frame = frame;
        return false;
    }
    if (const VideoFrameRef cached = cache.FindFrame(identifier)) {
        unused = std::exchange(frame, {cached, nullptr});
        return false;
    }
    mEntries.emplace(identifier, Entry{frame});
    return true;
}

bool PendingFrameMap::NeedsDecoding(const Guid& identifier, const VideoFrameRef& frame) const {
    const std::scoped_lock lock(mMutex);
    const auto found = mEntries.find(identifier);
    return found != mEntries.end() && found->second.IsWaiting(frame);
}

PendingFrame PendingFrameMap::Remove(const Guid& identifier, const VideoFrameRef& frame) {
    const std::scoped_lock lock(mMutex);
    const auto found = mEntries.find(identifier);
    if (found == mEntries.end() || !found->second.IsWaiting(frame))
        return {};
    return std::move(mEntries.extract(found).mapped().frame);
}

bool PendingFrameMap::IsAbandoned(const Guid& identifier, const VideoFrameRef& frame) const {
    const std::scoped_lock lock(mMutex);
    const auto found = mEntries.find(identifier);
    return found != mEntries.end() && found->second.IsAbandoned(frame);
}

PendingFrame PendingFrameMap::RemoveAbandoned(const Guid& identifier, const VideoFrameRef& frame) {
    const std::scoped_lock lock(mMutex);
    const auto found = mEntries.find(identifier);
    if (found == mEntries.end() || !found->second.IsAbandoned(frame))
        return {};
    return std::move(mEntries.extract(found).mapped().frame);
}

bool PendingFrameMap::Expect(const Guid& identifier) {
    const std::scoped_lock lock(mMutex);
    return !std::exchange(mEntries[identifier].isExpected, true);
}

PendingFrame PendingFrameMap::FindOrGiveUp(const Guid& identifier) {
    const std::scoped_lock lock(mMutex);
    const auto found = mEntries.find(identifier);
    if (found->second.frame)
        return found->second.frame;
    mEntries.erase(found);
    return {};
}

PendingFrame PendingFrameMap::RemoveExpected(const Guid& identifier) {
    const std::scoped_lock lock(mMutex);
    return std::move(mEntries.extract(identifier).mapped().frame);
}

} // namespace Wendrix::GPUDecoder
