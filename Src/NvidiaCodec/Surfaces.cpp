#include "NvidiaCodec/Surfaces.h"

#include "Framework/FramePlanes.h"

#include <Tarvel/KPix.h>

namespace Wendrix {

using quonmediatypes::SampleLayout;

namespace NvidiaCodec {

namespace {

struct SurfaceLayout {
    cudaVideoSurfaceFormat format;
    SampleLayout frames;
    int sampleBytes;
    bool hasAllChromaRows; // else half of them
};

constexpr SurfaceLayout kLayouts[] = {
    {cudaVideoSurfaceFormat_NV12, SampleLayout::NV12, 1, false},
    {cudaVideoSurfaceFormat_P016, SampleLayout::P010, 2, false},
    {cudaVideoSurfaceFormat_P216, SampleLayout::P216, 2, true},
};

const SurfaceLayout& LayoutOf(cudaVideoSurfaceFormat format) {
    for (const SurfaceLayout& layout : kLayouts)
        if (layout.format == format)
            return layout;
    return kLayouts[0]; // no decoder is made with another
}

constexpr int RoundToPairs(int count) {
    return (count + 1) / 2 * 2;
}

struct Plane {
    CUdeviceptr from;
    size_t pitch;
    uint8_t* to;
    int32_t rowBytes;
};

CUresult CopyRows(const CudaDriver& driver, const Plane& plane, int width, int height) {
    const CUDA_MEMCPY2D copy{.srcMemoryType = CU_MEMORYTYPE_DEVICE,
                             .srcDevice = plane.from,
                             .srcPitch = plane.pitch,
                             .dstMemoryType = CU_MEMORYTYPE_HOST,
                             .dstHost = plane.to,
                             .dstPitch = size_t(plane.rowBytes),
                             .WidthInBytes = size_t(width),
                             .Height = size_t(height)};
    return driver.cuMemcpy2D(&copy);
}

} // namespace

bool FitsFrame(const MappedSurface& surface, KPixHand frame) {
    Rect bounds;
    kpixGetBounds(frame, &bounds);
    return kpixGetPixels(frame) && bounds.Width() == surface.width &&
           bounds.Height() == surface.height &&
           GetSampleLayout(Tarvel::GetUnderlyingVideoFramePixelFormat(frame)) ==
               LayoutOf(surface.format).frames;
}

} // namespace NvidiaCodec

using namespace NvidiaCodec;

CUresult NvidiaDecoderCopyToHostFrame(const CudaDriver& driver, const MappedSurface& surface,
                                      KPixHand frame) {
    const auto found = Framework::FindFramePlanes(frame, surface.width, surface.height);
    if (!found)
        return CUDA_ERROR_INVALID_VALUE;

    const SurfaceLayout& layout = LayoutOf(surface.format);
    const Plane luma{surface.address, surface.pitch, found->planes[0], found->rowBytes[0]};
    const Plane chroma{surface.address + surface.pitch * size_t(RoundToPairs(surface.height)),
                       surface.pitch, found->planes[1], found->rowBytes[1]};
    const CUresult result =
        CopyRows(driver, luma, surface.width * layout.sampleBytes, surface.height);
    if (result != CUDA_SUCCESS)
        return result;
    return CopyRows(driver, chroma, RoundToPairs(surface.width) * layout.sampleBytes,
                    layout.hasAllChromaRows ? surface.height : (surface.height + 1) / 2);
}

} // namespace Wendrix
