// How the runtime's functions begin, which the dispatcher finds by name.
#pragma once

#include <Calls/Calls.h>
#include <vpl/mfx.h>

#include <new>

#define EXPORTED extern "C" __attribute__((visibility("default")))

namespace VPLRuntime {

// On a session, with all that has to be there.
template<class Work>
mfxStatus Enter(const char* name, bool hasArguments, const Work& work) {
    if (const auto answer = Calls::Enter(name, MFX_ERR_DEVICE_FAILED))
        return mfxStatus(*answer);
    if (!hasArguments)
        return MFX_ERR_NULL_PTR;
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return MFX_ERR_MEMORY_ALLOC;
    }
}

// Functions that end something do it in any case: nobody can try again.
template<class Work>
mfxStatus EnterEnd(const char* name, mfxSession session, const Work& work) {
    const auto answer = Calls::Enter(name, MFX_ERR_DEVICE_FAILED);
    const mfxStatus result = session ? work() : MFX_ERR_INVALID_HANDLE;
    return answer ? mfxStatus(*answer) : result;
}

} // namespace VPLRuntime
