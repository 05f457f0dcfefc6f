/*
 * Connects the runtime's C callbacks to a C++ allocator and keeps a record of the surfaces it has
 * handed out. Calls arrive through Dispatch, which finds the object from the handle and calls its
 * method. BaseFrameAllocator leaves creating and releasing surfaces to its subclasses. It shares a
 * decoder's external surfaces between requests of the same kind, with a count of users, and keeps
 * other responses singly. One lock guards both lists.
 */
#include "IntelVPL/FrameAllocator.h"

#include <algorithm>
#include <new>

namespace Wendrix {

namespace {

// The runtime is C: no exception may reach it.
template<auto kFunction, typename... Arguments>
mfxStatus Dispatch(mfxHDL allocator, Arguments... arguments) {
    if (!allocator)
        return MFX_ERR_MEMORY_ALLOC;
    try {
        // Calling through a pointer to a virtual method still reaches the subclass's override.
        return (static_cast<MFXFrameAllocator*>(allocator)->*kFunction)(arguments...);
    } catch (const std::bad_alloc&) {
        return MFX_ERR_MEMORY_ALLOC;
    }
}

// Callers return their own copy of a response, so it is recognized by its first surface id and its
// count, not by its address. A response without ids matches nothing.
bool IsSame(const mfxFrameAllocResponse& left, const mfxFrameAllocResponse& right) {
    return left.mids && right.mids && left.mids[0] == right.mids[0] &&
           left.NumFrameActual == right.NumFrameActual;
}

} // namespace

mfxAllocatorParams::~mfxAllocatorParams() = default;

MFXFrameAllocator::MFXFrameAllocator() : mfxFrameAllocator{} {
    // Dispatch casts the handle back to MFXFrameAllocator, so exactly this pointer type must be
    // stored, not that of a subclass.
    pthis = this;
    Alloc = Dispatch<&MFXFrameAllocator::AllocFrames>;
    Lock = Dispatch<&MFXFrameAllocator::LockFrame>;
    Unlock = Dispatch<&MFXFrameAllocator::UnlockFrame>;
    GetHDL = Dispatch<&MFXFrameAllocator::GetFrameHDL>;
    Free = Dispatch<&MFXFrameAllocator::FreeFrames>;
}

MFXFrameAllocator::~MFXFrameAllocator() = default;

mfxStatus MFXFrameAllocator::CopyFrameFrom(mfxFrameSurface1*, mfxFrameSurface1*,
                                           MFXFrameAllocator&) {
    return MFX_ERR_UNKNOWN;
}

// The crop belongs to the key, so equal surfaces with different crops aren't shared.
BaseFrameAllocator::PictureKind BaseFrameAllocator::GetKind(const mfxFrameInfo& info) {
    return {info.FourCC, info.Width, info.Height, info.CropW, info.CropH};
}

mfxStatus BaseFrameAllocator::CheckRequestType(const mfxFrameAllocRequest* request) const {
    constexpr mfxU16 kUsers = MFX_MEMTYPE_FROM_ENCODE | MFX_MEMTYPE_FROM_DECODE |
                              MFX_MEMTYPE_FROM_VPPIN | MFX_MEMTYPE_FROM_VPPOUT;
    if (!request)
        return MFX_ERR_NULL_PTR;
    // One of the four users is enough; a request that names none is refused.
    return request->Type & kUsers ? MFX_ERR_NONE : MFX_ERR_UNSUPPORTED;
}

mfxStatus BaseFrameAllocator::AllocFrames(mfxFrameAllocRequest* request,
                                          mfxFrameAllocResponse* response) {
    if (!request || !response || request->NumFrameSuggested == 0)
        return MFX_ERR_MEMORY_ALLOC;
    // Whatever the reason for the refusal, the caller gets MFX_ERR_UNSUPPORTED.
    if (CheckRequestType(request) != MFX_ERR_NONE)
        return MFX_ERR_UNSUPPORTED;

    // Held during AllocImpl too. The mutex isn't recursive, so AllocImpl and ReleaseResponse must
    // not call AllocFrames, FreeFrames or Close.
    const std::lock_guard guard(mLock);
    if (request->Type & MFX_MEMTYPE_EXTERNAL_FRAME && request->Type & MFX_MEMTYPE_FROM_DECODE)
        return ShareDecoderFrames(*request, response);
    std::list<mfxFrameAllocResponse> record(1); // first, so that no surfaces are left without one
    const mfxStatus status = AllocImpl(*request, response);
    if (status == MFX_ERR_NONE) {
        record.front() = *response;
        // Splicing moves the finished node without allocating, so it can't fail once the surfaces
        // exist. After a failed AllocImpl the node simply goes away.
        mInternalResponses.splice(mInternalResponses.end(), record);
    }
    return status;
}

mfxStatus BaseFrameAllocator::ShareDecoderFrames(const mfxFrameAllocRequest& request,
                                                 mfxFrameAllocResponse* response) {
    const PictureKind kind = GetKind(request.Info);
    const auto shared = std::ranges::find(mExternalResponses, kind, &UniqueResponse::kind);
    if (shared != mExternalResponses.end()) {
        // A shared set can't grow. If it has 10 surfaces, a request for 8 gets all 10, and one for
        // 12 fails without counting as a user.
        if (request.NumFrameSuggested > shared->response.NumFrameActual)
            return MFX_ERR_MEMORY_ALLOC;
        ++shared->references;
        *response = shared->response;
        return MFX_ERR_NONE;
    }
    std::list<UniqueResponse> record(1);
    const mfxStatus status = AllocImpl(request, response);
    if (status == MFX_ERR_NONE) {
        // The count starts at 1, for this first request.
        record.front() = {*response, kind};
        mExternalResponses.splice(mExternalResponses.end(), record);
    }
    return status;
}

mfxStatus BaseFrameAllocator::FreeFrames(mfxFrameAllocResponse* response) {
    if (!response)
        return MFX_ERR_INVALID_HANDLE;
    const std::lock_guard guard(mLock);
    const auto shared = std::ranges::find_if(mExternalResponses, [&](const UniqueResponse& known) {
        return IsSame(known.response, *response);
    });
    if (shared != mExternalResponses.end()) {
        // With two users, the first call only lowers the count; the second one releases the
        // surfaces.
        if (--shared->references > 0)
            return MFX_ERR_NONE;
        // The record goes first, and the release works on the caller's response. A failed release
        // therefore leaves no record to try again with.
        mExternalResponses.erase(shared);
        return ReleaseResponse(response);
    }
    const auto own =
        std::ranges::find_if(mInternalResponses, [&](const mfxFrameAllocResponse& known) {
            return IsSame(known, *response);
        });
    if (own == mInternalResponses.end())
        return MFX_ERR_INVALID_HANDLE;
    mInternalResponses.erase(own);
    return ReleaseResponse(response);
}

// Releases everything, however many users are still counted. It needs the subclass's
// ReleaseResponse, so it has to run before the subclass is destroyed.
mfxStatus BaseFrameAllocator::Close() {
    const std::lock_guard guard(mLock);
    for (UniqueResponse& shared : mExternalResponses)
        ReleaseResponse(&shared.response);
    for (mfxFrameAllocResponse& response : mInternalResponses)
        ReleaseResponse(&response);
    // With the lists empty, a second Close releases nothing, and a late FreeFrames gets
    // MFX_ERR_INVALID_HANDLE.
    mExternalResponses.clear();
    mInternalResponses.clear();
    return MFX_ERR_NONE;
}

} // namespace Wendrix
