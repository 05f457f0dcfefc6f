#pragma once

#include "IntelVPL/HostPicture.h"
#include "Wendrix/IVFA.h"
#include "Wendrix/MFXFrameAllocator.h"

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>

namespace Wendrix::IntelVPL {

// A session's surfaces as OpenCL sees them: the road on which the GPU itself copies pictures. They
// are made once, at the session's start.
class SurfaceImages {
public:
    explicit SurfaceImages(std::shared_ptr<IVFA> copier);
    ~SurfaceImages();
    SurfaceImages(const SurfaceImages&) = delete;
    SurfaceImages& operator=(const SurfaceImages&) = delete;

    // Surfaces whose images can't be made stay without.
    void Add(MFXFrameAllocator& allocator, std::span<const mfxMemId> surfaces, uint32_t fourCC);
    size_t Count() const;
    std::optional<cl_mem_NV12> Find(mfxMemId surface) const; // they stay this object's

    // To the host: whether the picture was copied. Empty when it has to take another road: its
    // surface has no image, the frame another layout, or an earlier copy has failed.
    std::optional<bool> Copy(const mfxFrameSurface1& surface, const HostPicture& picture);

private:
    struct Images {
        std::shared_ptr<_cl_mem> planes[2];

        cl_mem_NV12 Handles() const { return {{planes[0].get(), planes[1].get()}}; }
    };

    bool CanCopy(const mfxFrameSurface1& surface, const HostPicture& picture) const;

    const std::shared_ptr<Dravik::Device> mDevice;
    mutable std::mutex mMutex; // guards what follows; one copy at a time
    std::shared_ptr<IVFA> mCopier;
    std::map<mfxMemId, Images> mImages;
};

} // namespace Wendrix::IntelVPL
