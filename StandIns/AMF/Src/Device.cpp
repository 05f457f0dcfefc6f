/*
 * Counts removals: a DeviceLink made at count 3 is gone once the count is 4, even after the last
 * DeviceRemoval has ended.
 */
#include "Device.h"

#include <atomic>

namespace AMFRuntime {

namespace {

std::atomic<uint32_t> gRemovals = 0;
std::atomic<int> gRemovalsInForce = 0;

} // namespace

DeviceRemoval::DeviceRemoval() {
    ++gRemovalsInForce;
    ++gRemovals;
}

DeviceRemoval::~DeviceRemoval() {
    --gRemovalsInForce;
}

DeviceLink::DeviceLink() : mRemovals(gRemovals) {}

bool DeviceLink::IsGone() const {
    return gRemovalsInForce > 0 || mRemovals != gRemovals;
}

} // namespace AMFRuntime
