/*
 * Pairs each frame that the allocator hands out with a surface header that carries its memory id,
 * so that a free header found by index leads straight to its memory.
 */
#include "IntelVPL/Encoder/EncodingSurfaces.h"

#include "IntelVPL/Encoder/EncodeTasks.h"
#include "IntelVPL/ReturnOnError.h"

namespace Wendrix::IntelVPL {

mfxStatus EncodingSurfaces::Allocate(MFXFrameAllocator& allocator, mfxFrameAllocRequest request) {
    if (const mfxStatus status = ReturnOnError(allocator.AllocFrames(&request, &mResponse)))
        return status;
    mSurfaces.assign(mResponse.NumFrameActual, {});
    for (size_t i = 0; i < mSurfaces.size(); ++i) {
        mSurfaces[i].Info = request.Info;
        mSurfaces[i].Data.MemId = mResponse.mids[i];
    }
    return MFX_ERR_NONE;
}

void EncodingSurfaces::Free(MFXFrameAllocator& allocator) {
    if (mResponse.NumFrameActual > 0)
        allocator.FreeFrames(&mResponse);
    // An empty response makes a second Free skip the allocator and lets Ids answer an empty span.
    mResponse = {};
    mSurfaces.clear();
}

mfxFrameSurface1* EncodingSurfaces::FindFree() {
    const uint16_t index = GetFreeSurfaceIndex(mSurfaces.data(), uint16_t(mSurfaces.size()));
    return index == kNoSurface ? nullptr : &mSurfaces[index];
}

} // namespace Wendrix::IntelVPL
