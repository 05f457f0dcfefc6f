#pragma once

#include "quoncore/guid.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

namespace Dravik {

struct DeviceMemoryUse {
    // Memory may outlive the device.
    const std::shared_ptr<std::atomic<size_t>> allocated = std::make_shared<std::atomic<size_t>>(0);

    struct Asset {
        quoncore::utility::Guid guid;
        size_t size = 0;
        std::shared_ptr<void> memory;
    };
    std::mutex mutex;
    std::map<int32_t, Asset> assets; // the last of each type
};

} // namespace Dravik
