#pragma once

#include "quoncore/Export.h"

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>

namespace Dravik {

// Those who hold something of a device and give it back when they are asked.
class QUON_API ReleaseRequests {
public:
    // The device leaves: everything has to go. Other requests have no meaning yet.
    static constexpr uint64_t kEverything = ~uint64_t(0);

    using Callback = std::function<uint64_t(uint64_t request)>;

    // The number for Remove, never 0.
    uint32_t Register(Callback callback);
    void Remove(uint32_t registration, uint32_t = 0);

    // Calls everybody on this thread, and holds no lock meanwhile: a callback may remove itself and
    // others. Answers the sum of their answers.
    uint64_t Call(uint64_t request);

private:
    std::mutex mMutex;
    std::map<uint32_t, Callback> mCallbacks;
    uint32_t mLast = 0;
};

} // namespace Dravik
