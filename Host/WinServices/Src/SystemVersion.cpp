/*
 * Keeps one system version for the whole process behind a mutex; readers get a copy that later
 * changes don't touch.
 */
#include "WinServices/SystemVersion.h"

#include <mutex>

namespace WinServices {

namespace {

// Both are initialized at compile time, so static objects elsewhere may ask during their own
// construction.
constinit std::mutex mutex;
constinit std::optional<SystemVersion> current = SystemVersion{10, 0, 19045, 0};

} // namespace

std::optional<SystemVersion> GetSystemVersion() {
    const std::scoped_lock lock(mutex);
    return current;
}

void SetSystemVersion(std::optional<SystemVersion> version) {
    const std::scoped_lock lock(mutex);
    current = version;
}

} // namespace WinServices
