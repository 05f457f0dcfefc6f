#pragma once

#include "Dravik/Device.h"
#include "quoncore/guid.h"
#include "Tarvel/Frames.h"

#include <cstddef>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>

namespace Tarvel {

// GPU frames of one device that may be wanted again. When the limit is reached, those that nobody
// asked for the longest go first. Any thread may call.
class QUON_API FrameCache {
public:
    // A quarter of the device's memory, at least 256 MB.
    explicit FrameCache(const std::shared_ptr<Dravik::Device>& device);

    VideoFrameRef FindFrame(const quoncore::utility::Guid& identifier); // or empty
    // Replaces the frame of that identifier. A frame without GPU memory, or larger than the limit,
    // isn't kept, and none of a device that shuts down. Who asked for it has no effect.
    void CacheFrame(const quoncore::utility::Guid& identifier, const VideoFrameRef& frame,
                    const quoncore::utility::Guid& request);
    void Clear();

    void SetLimit(uint64_t bytes);
    uint64_t GetLimit() const;
    uint64_t GetUsedBytes() const;

private:
    struct Entry {
        quoncore::utility::Guid identifier;
        VideoFrameRef frame;
        uint64_t bytes;
    };
    using Entries = std::list<Entry>; // the latest use first

    void Remove(Entries::iterator entry, Entries& removed);
    void KeepLimit(Entries& removed);

    const std::weak_ptr<Dravik::Device> mDevice;
    mutable std::mutex mMutex;
    uint64_t mLimit;
    uint64_t mUsedBytes = 0;
    Entries mEntries;
    std::map<quoncore::utility::Guid, Entries::iterator> mByIdentifier;
};

// The device's one cache. It empties itself when the device leaves, since its frames would keep the
// device alive. Empty without a device.
QUON_API std::shared_ptr<FrameCache>
GetDeviceFrameCache(const std::shared_ptr<Dravik::Device>& device);

} // namespace Tarvel
