#pragma once

#include "Wendrix/MFXFrameAllocator.h"

#include <cstdint>
#include <span>
#include <vector>

namespace Wendrix::IntelVPL {

// The surfaces between two steps of an encode. Whoever fills one finds a free one first; the
// runtime locks those that it still reads.
class EncodingSurfaces {
public:
    mfxStatus Allocate(MFXFrameAllocator& allocator, mfxFrameAllocRequest request);
    void Free(MFXFrameAllocator& allocator);

    std::span<const mfxMemId> Ids() const { return {mResponse.mids, mResponse.NumFrameActual}; }
    // Null when none becomes free in time.
    mfxFrameSurface1* FindFree();

private:
    mfxFrameAllocResponse mResponse{};
    std::vector<mfxFrameSurface1> mSurfaces;
};

} // namespace Wendrix::IntelVPL
