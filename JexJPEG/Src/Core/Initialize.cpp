#include "Core/Initialize.h"

#include "Core/Allocation.h"

#include <mutex>

namespace JexJPEG::Impl {

namespace {

constinit std::mutex stateMutex;
constinit bool isInitialized = false;

} // namespace

void InitializeLibrary(const JexJPEGAllocatorHooks& hooks) {
    const std::lock_guard lock(stateMutex);
    if (!isInitialized) {
        SetAllocatorHooks(hooks);
        isInitialized = true;
    }
}

void TerminateLibrary() {
    const std::lock_guard lock(stateMutex);
    isInitialized = false;
}

} // namespace JexJPEG::Impl
