/*
 * Opens, describes, equips and closes sessions through exported C functions. The values that
 * VPLRuntimeDescribeMachine stores in gMachine come first: without a major version, MFXInitialize
 * refuses, and the thread limit is taken over when a session is made. Afterwards the program hands
 * the session its device and allocator, which stay there for later work, and waits on its sync
 * points. Functions that take or make a session run inside Enter or EnterEnd, where Calls can put
 * another answer in place of the result.
 */
#include "Entries.h"
#include "MachineValues.h"
#include "Session.h"

#include <algorithm>
#include <atomic>
#include <thread>

using namespace VPLRuntime;

namespace {

// Read and replaced as a whole, so that a load can't mix the values of two descriptions.
std::atomic<MachineValues> gMachine;

// The first matching buffer counts, and null entries are skipped. 0 means that the program asked
// for nothing.
int ThreadsAskedFor(const mfxInitializationParam& parameters) {
    for (mfxU16 i = 0; i < parameters.NumExtParam; ++i)
        if (const mfxExtBuffer* const buffer = parameters.ExtParam[i];
            buffer && buffer->BufferId == MFX_EXTBUFF_THREADS_PARAM)
            return reinterpret_cast<const mfxExtThreadsParam*>(buffer)->NumThread;
    return 0;
}

// More than there are processors would only wait for each other.
int ThreadsFor(const mfxInitializationParam& parameters) {
    int threads = int(std::thread::hardware_concurrency());
    // A limit of 0 is none. With 16 processors, 8 threads asked for and a machine limit of 4, the
    // result is 4; without the machine limit it is 8.
    for (const int limit : {ThreadsAskedFor(parameters), int(gMachine.load().mostThreads)})
        if (limit > 0)
            threads = std::min(threads, limit);
    return threads;
}

} // namespace

// Sessions that are open keep their thread count, but their next query for version or platform
// tells the new values.
EXPORTED void VPLRuntimeDescribeMachine(const MachineValues& values) {
    gMachine = values;
}

// The dispatcher does without.
EXPORTED mfxHDL* MFXQueryImplsDescription(mfxImplCapsDeliveryFormat, mfxU32* count) {
    *count = 0;
    return nullptr;
}

// Nothing was allocated for the description, so there is nothing to free.
EXPORTED mfxStatus MFXReleaseImplDescription(mfxHDL) {
    return MFX_ERR_NONE;
}

EXPORTED mfxStatus MFXInitialize(mfxInitializationParam parameters, mfxSession* session) {
    return Enter("MFXInitialize", session, [&] {
        // The system may keep the library loaded when the machine is gone.
        const bool hasMachine = gMachine.load().majorVersion > 0;
        // A major version of 0 stands for no machine, which is also the state before the first
        // description.
        if (!hasMachine || parameters.AccelerationMode != MFX_ACCEL_MODE_VIA_D3D11)
            return MFX_ERR_UNSUPPORTED;
        *session = new _mfxSession(ThreadsFor(parameters));
        return MFX_ERR_NONE;
    });
}

EXPORTED mfxStatus MFXClose(mfxSession session) {
    return EnterEnd("MFXClose", session, [&] {
        // Members go in reverse order: processing and encoding before the frame queue, and that
        // before the sync points. Work that is still queued can thus settle its promises.
        delete session;
        return MFX_ERR_NONE;
    });
}

EXPORTED mfxStatus MFXQueryVersion(mfxSession session, mfxVersion* version) {
    return Enter("MFXQueryVersion", session && version, [&] {
        // One load for both numbers, so that they belong to the same description.
        const MachineValues machine = gMachine;
        version->Major = machine.majorVersion;
        version->Minor = machine.minorVersion;
        return MFX_ERR_NONE;
    });
}

EXPORTED mfxStatus MFXQueryIMPL(mfxSession session, mfxIMPL* implementation) {
    return Enter("MFXQueryIMPL", session && implementation, [&] {
        *implementation = MFX_IMPL_HARDWARE | MFX_IMPL_VIA_D3D11;
        return MFX_ERR_NONE;
    });
}

EXPORTED mfxStatus MFXVideoCORE_SetHandle(mfxSession session, mfxHandleType type, mfxHDL handle) {
    return Enter("MFXVideoCORE_SetHandle", session && handle, [&] {
        if (type != MFX_HANDLE_D3D11_DEVICE)
            return MFX_ERR_UNSUPPORTED;
        session->device = COM::Ref<ID3D11Device>::Share(static_cast<ID3D11Device*>(handle));
        return MFX_ERR_NONE;
    });
}

EXPORTED mfxStatus MFXVideoCORE_QueryPlatform(mfxSession session, mfxPlatform* platform) {
    return Enter("MFXVideoCORE_QueryPlatform", session && platform, [&] {
        *platform = {};
        platform->CodeName = gMachine.load().platform;
        return MFX_ERR_NONE;
    });
}

EXPORTED mfxStatus MFXVideoCORE_SetFrameAllocator(mfxSession session,
                                                  mfxFrameAllocator* allocator) {
    return Enter("MFXVideoCORE_SetFrameAllocator", session && allocator, [&] {
        // The struct is copied, so the program's own may go, but what its pthis points to has to
        // stay.
        session->allocator = *allocator;
        return MFX_ERR_NONE;
    });
}

// `wait` is in milliseconds, and 0 only asks how things stand. A null point is refused before the
// wait.
EXPORTED mfxStatus MFXVideoCORE_SyncOperation(mfxSession session, mfxSyncPoint point, mfxU32 wait) {
    return Enter("MFXVideoCORE_SyncOperation", session && point,
                 [&] { return session->syncPoints.Wait(point, std::chrono::milliseconds(wait)); });
}
