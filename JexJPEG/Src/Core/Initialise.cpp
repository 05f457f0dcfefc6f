#include "Core/Initialise.h"

#include "Core/Allocation.h"

#include <mutex>

namespace JexJPEG::Impl {

namespace {

constinit std::mutex stateMutex;
constinit bool isInitialised = false;

} // namespace

void InitialiseLibrary(const JexJPEGAllocatorHooks& hooks) {
    const std::lock_guard lock(stateMutex);
    if (!isInitialised) {
        SetAllocatorHooks(hooks);
        isInitialised = true;
    }
}

void TerminateLibrary() {
    const std::lock_guard lock(stateMutex);
    isInitialised = false;
}

} // namespace JexJPEG::Impl
