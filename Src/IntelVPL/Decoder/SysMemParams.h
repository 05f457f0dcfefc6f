#pragma once

#include <vpl/mfxvideo.h>

#include <cstddef>
#include <cstdint>
#include <memory>

namespace Wendrix {

// Surfaces in host memory, one after the other: NV12, P010 or Y210.
struct SysMemParams {
    // `buffer` stays empty when there isn't enough memory.
    explicit SysMemParams(const mfxFrameAllocRequest& request);

    // Addresses and pitch of a frame. False where there is none.
    bool Describe(uint32_t index, mfxFrameData& data) const;

    uint32_t width; // in pixels, a multiple of 64
    uint32_t height;
    uint32_t frameCount;
    bool isPacked;
    size_t sampleBytes;
    size_t pitch;
    size_t frameSize;
    std::shared_ptr<uint8_t> buffer;
};

} // namespace Wendrix
