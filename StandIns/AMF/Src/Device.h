#pragma once

#include "AMFRuntime/Installation.h"

#include <cstdint>

namespace AMFRuntime {

// The card that an object was made with.
class DeviceLink {
public:
    DeviceLink();
    // Once it has been pulled out it stays gone, for this object.
    bool IsGone() const;

private:
    const uint32_t mRemovals;
};

} // namespace AMFRuntime
