// The host's frames into the surfaces that the encoder reads.
#pragma once

#include "Wendrix/IVFA.h"

#include <KrSDK/KrSDK.h>
#include <vpl/mfxvideo.h>

#include <atomic>
#include <cstdint>
#include <vector>

namespace Wendrix {

// Seconds that the processor has spent on it, of all encodes since the last one began.
inline std::atomic<double> g_TotalConvertTime{0};

} // namespace Wendrix

namespace Wendrix::IntelVPL {

// All functions throw quoncore::config::NullPtrException when there is no frame behind the handle.

// Whether the GPU's copies know the frame: luma and interleaved chroma of 4:2:0, in the surface's
// size and depth.
bool CanLoadByGPU(const mfxFrameInfo& surface, KPixHand frame);

// By the GPU. MFX_ERR_UNSUPPORTED unless CanLoadByGPU; MFX_ERR_UNKNOWN when the copy failed. Either
// way the processor should take over, with this frame too.
mfxStatus LoadFrameByGPU(const mfxFrameInfo& surface, const cl_mem_NV12& images, KPixHand frame,
                         IVFA& copier);

// By the processor.
class FrameLoader {
public:
    // The surface is locked for writing. Equal layouts are copied, others converted. Unless this
    // answers success, the surface should not be used:
    //
    //     MFX_ERR_NULL_PTR     no surface or no frame
    //     MFX_ERR_UNSUPPORTED  a surface that isn't NV12, P010 or RGB4; a frame without memory, in
    //                          an unknown format, or not as large as the surface's picture
    //     MFX_ERR_UNKNOWN      planes of another depth than the surface's
    mfxStatus Load(mfxFrameSurface1* surface, KPixHand frame);

private:
    std::vector<uint8_t> mConverted; // stays from frame to frame
};

} // namespace Wendrix::IntelVPL
