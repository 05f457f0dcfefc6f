// From the driver's surfaces into GPU frames.
#pragma once

#include "GPUDecoder/DecoderLibrary.h"

#include <Dravik/Device.h>
#include <Tarvel/Frames.h>

#include <cstdint>
#include <memory>

namespace Wendrix::GPUDecoder {

// A decoded picture in NV12, in memory that kernels can read while this lives.
class MappedSurface {
public:
    // As fields that belong together, without changing them.
    MappedSurface(std::shared_ptr<const DecoderLibrary> library,
                  std::shared_ptr<CUvideodecoder_st> decoder, const CUVIDPARSERDISPINFO& picture);
    ~MappedSurface();
    MappedSurface(const MappedSurface&) = delete;
    MappedSurface& operator=(const MappedSurface&) = delete;

    // Whether the memory holds the picture, all of it.
    bool IsDecoded() const { return mIsDecoded; }
    uint64_t GetAddress() const { return mAddress; }
    uint32_t GetPitch() const { return mPitch; }

private:
    const std::shared_ptr<const DecoderLibrary> mLibrary;
    const std::shared_ptr<CUvideodecoder_st> mDecoder;
    uint64_t mAddress = 0;
    uint32_t mPitch = 0;
    bool mIsDecoded = false;
};

// Enqueues the copy. The frame has the size that its decoder was made for. 0, or a negative value:
// no such kernel, or the device takes no work.
int32_t CopySurfaceToFrame(const std::shared_ptr<Dravik::Device>& device,
                           const MappedSurface& surface, const Tarvel::VideoFrameRef& frame);

} // namespace Wendrix::GPUDecoder
