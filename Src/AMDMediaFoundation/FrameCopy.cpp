#include "AMDMediaFoundation/FrameCopy.h"

#include <Plexar/Copy.h>
#include <Tarvel/KPix.h>

namespace Wendrix::AMDMediaFoundation {

using namespace amf;

std::optional<Framework::FramePlanes> FindFramePlanes(const FrameRequest& request) {
    return Tarvel::GetUnderlyingVideoFramePixelFormat(request.pixels) == request.format
               ? Framework::FindFramePlanes(request.pixels, request.width, request.height)
               : std::nullopt;
}

bool CopySurface(AMFSurface& surface, const Framework::FramePlanes& frame) {
    const int32_t sampleBytes = surface.GetFormat() == AMF_SURFACE_P010 ? 2 : 1;
    const size_t planes = surface.GetPlanesCount();
    for (size_t i = 0; i < planes; ++i) {
        AMFPlane* const plane = surface.GetPlaneAt(i);
        const int32_t samplesPerPixel = planes == 2 && i == 1 ? 2 : 1; // U and V by turns
        if (Plexar_CopyPlane(plane->GetNative(), plane->GetHPitch(), frame.planes[i],
                             frame.rowBytes[i], plane->GetWidth() * samplesPerPixel * sampleBytes,
                             plane->GetHeight()) != kPlexar_Success)
            return false;
    }
    return true;
}

} // namespace Wendrix::AMDMediaFoundation
