// Decoded pictures in the card's memory, and the host's frames that they fit.
#pragma once

#include "NvidiaCodec/CudaContext.h"

#include <KrSDK/KrSDK.h>

namespace Wendrix {

namespace NvidiaCodec {

// Two planes: luma, then Cb and Cr by turns, which begin after an even number of luma rows.
struct MappedSurface {
    CUdeviceptr address;
    uint32_t pitch; // of both planes
    cudaVideoSurfaceFormat format;
    int width;
    int height;
};

// Whether the frame's layout and size are the surface's.
bool FitsFrame(const MappedSurface& surface, KPixHand frame);

} // namespace NvidiaCodec

// Into a frame that fits. The bytes are there when it returns.
CUresult NvidiaDecoderCopyToHostFrame(const NvidiaCodec::CudaDriver& driver,
                                      const NvidiaCodec::MappedSurface& surface, KPixHand frame);

} // namespace Wendrix
