/*
 * Copies decoded surfaces to the host on the GPU, through OpenCL images made from their Direct3D
 * 11 textures. The images are made once per surface and looked up by its memory id at each copy.
 * One mutex guards the images and the copier, and is held for a whole copy. When a copy fails or
 * the device is no longer ready, the copier is dropped for good; later calls then report that
 * another road is needed, while the images stay.
 */
#include "IntelVPL/SurfaceImages.h"

#include "Framework/Trace.h"

#include <Direct3D11/D3D11.h>
#include <Dravik/ScopedD3D11DeviceContextAccess.h>
#include <Pelmora/Pelmora.h>

#include <utility>

namespace Wendrix::IntelVPL {

using quonmediatypes::SampleLayout;

// mDevice is declared before mCopier and so reads the copier before it is moved away; swapping the
// two members would use a null pointer. The device is kept apart because the destructor needs it
// even after the copier is gone.
SurfaceImages::SurfaceImages(std::shared_ptr<IVFA> copier)
    : mDevice(copier->GetDevicePtrRef()), mCopier(std::move(copier)) {}

SurfaceImages::~SurfaceImages() {
    const std::scoped_lock lock(mMutex);
    if (mImages.empty())
        return;
    // The images are released here, while the context is held. Left to the map's own destructor
    // they would go after that access has ended.
    const Dravik::ScopedD3D11DeviceContextAccess context(mDevice->GetHandles().d3d11Device.get());
    mImages.clear();
}

void SurfaceImages::Add(MFXFrameAllocator& allocator, std::span<const mfxMemId> surfaces,
                        uint32_t fourCC) {
    const std::scoped_lock lock(mMutex);
    // Mutex first, then the context, in the same order as in the destructor, so that two threads
    // can't wait for each other crosswise.
    const Dravik::ScopedD3D11DeviceContextAccess context(mDevice->GetHandles().d3d11Device.get());
    const auto openCL = Dravik::LoadOpenCL();
    // Y210 packs everything into one plane, so its second handle stays null. Other formats have
    // luma and chroma planes.
    const cl_uint planes = fourCC == MFX_FOURCC_Y210 ? 1 : 2;
    for (const mfxMemId surface : surfaces) {
        mfxHDLPair handle{};
        if (allocator.GetFrameHDL(surface, reinterpret_cast<mfxHDL*>(&handle)) != MFX_ERR_NONE)
            continue;
        auto* const texture = static_cast<ID3D11Texture2D*>(handle.first);
        Images images;
        cl_int error = CL_SUCCESS;
        for (cl_uint plane = 0; plane < planes && error == CL_SUCCESS; ++plane)
            images.planes[plane] = Dravik::OwnOpenCLObject(
                openCL, mCopier->m_clCreateFromD3D11Texture2DKHR(mCopier->GetContext(), 0, texture,
                                                                 plane, &error));
        // One image that can't be made ends the whole loop, and the surfaces after it stay
        // without, whereas one without a handle is merely skipped. A first plane already made goes
        // with the local images.
        if (error != CL_SUCCESS)
            break;
        mImages.emplace(surface, std::move(images));
    }
}

size_t SurfaceImages::Count() const {
    const std::scoped_lock lock(mMutex);
    return mImages.size();
}

std::optional<cl_mem_NV12> SurfaceImages::Find(mfxMemId surface) const {
    const std::scoped_lock lock(mMutex);
    const auto found = mImages.find(surface);
    if (found == mImages.end())
        return std::nullopt;
    return found->second.Handles();
}

// The GPU's copies know nothing of other depths or layouts, and want the chroma right behind the
// luma.
bool SurfaceImages::CanCopy(const mfxFrameSurface1& surface, const HostPicture& picture) const {
    // With rows of 2048 bytes and a height of 1080 the chroma has to start 2211840 bytes behind
    // the luma.
    const uint8_t* const behindLuma =
        picture.planes[0] + ptrdiff_t(picture.rowBytes[0]) * picture.height;
    const bool isOneBlock = picture.layout == SampleLayout::YUYV10 ||
                            (picture.planes[1] == behindLuma && !picture.planes[2] &&
                             picture.rowBytes[1] == picture.rowBytes[0]);
    // Runs with mMutex held by Copy. The last condition is also what keeps the lookup with at()
    // there from throwing.
    return mCopier && Pelmora::IsGPUAccelerationAvailable() && isOneBlock &&
           picture.layout == LayoutOfSurface(surface.Info) && mImages.contains(surface.Data.MemId);
}

std::optional<bool> SurfaceImages::Copy(const mfxFrameSurface1& surface,
                                        const HostPicture& picture) {
    const std::scoped_lock lock(mMutex);
    if (mCopier && !mCopier->IsDeviceReady())
        mCopier.reset();
    if (!CanCopy(surface, picture))
        return std::nullopt;
    const cl_mem_NV12 planes = mImages.at(surface.Data.MemId).Handles();
    // CanCopy let through only a picture in the surface's own layout, so the host's layout is
    // enough to choose the routine.
    const bool succeeds =
        picture.layout == SampleLayout::YUYV10
            ? mCopier->CopyVideoFrameToSystemMemory_422(planes, picture.planes[0],
                                                        picture.rowBytes[0], picture.width,
                                                        picture.height, true, picture.isHalfSize)
            : mCopier->CopyVideoFrameToSystemMemory_NV12toNV12(
                  planes, picture.planes[0], picture.rowBytes[0], picture.width, picture.height,
                  picture.layout == SampleLayout::P010, picture.isHalfSize);
    if (!succeeds) {
        WENDRIX_TRACE(5, "IntelVPLDecoder",
                      "Error attempting IVFA BiPlanar copy - shutting down IVFA instance...");
        mCopier.reset();
    }
    // False means that this picture was tried and failed; from the next call on the result is
    // empty.
    return succeeds;
}

} // namespace Wendrix::IntelVPL
