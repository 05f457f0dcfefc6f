#include "AMDMediaFoundation/FrameCopy.h"

#include <Plexar/Copy.h>
#include <Tarvel/KPix.h>

namespace Wendrix::AMDMediaFoundation {

using namespace amf;

std::optional<FramePlanes> FindFramePlanes(const FrameRequest& request) {
    Rect bounds;
    kpixGetBounds(request.pixels, &bounds);
    FramePlanes frame;
    // Where chroma begins depends on the whole frame's size.
    if (Tarvel::GetUnderlyingVideoFramePixelFormat(request.pixels) != request.format ||
        request.width < 1 || request.height < 1 || request.width > bounds.Width() ||
        request.height > bounds.Height() ||
        Plexar_GetPlanarBuffers(kpixGetPixels(request.pixels),
                                Plexar_QUONPixelFormatToPlexarPixelFormat(request.format),
                                bounds.Width(), bounds.Height(), frame.planes.data(),
                                frame.rowBytes.data()) != kPlexar_Success)
        return std::nullopt;
    return frame;
}

void CopySurface(AMFSurface& surface, const FramePlanes& frame) {
    const int32_t sampleBytes = surface.GetFormat() == AMF_SURFACE_P010 ? 2 : 1;
    const size_t planes = surface.GetPlanesCount();
    for (size_t i = 0; i < planes; ++i) {
        AMFPlane* const plane = surface.GetPlaneAt(i);
        const int32_t samplesPerPixel = planes == 2 && i == 1 ? 2 : 1; // U and V by turns
        Plexar_CopyPlane(plane->GetNative(), plane->GetHPitch(), frame.planes[i], frame.rowBytes[i],
                         plane->GetWidth() * samplesPerPixel * sampleBytes, plane->GetHeight());
    }
}

} // namespace Wendrix::AMDMediaFoundation
