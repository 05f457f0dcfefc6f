/*
 * Allocates one block for the surfaces that the runtime asks for and works out a frame's plane
 * addresses from its index, with width and height padded to whole units.
 */
#include "IntelVPL/Decoder/SysMemParams.h"

#include <cstdlib>

namespace Wendrix {

namespace {

uint32_t RoundUp(uint32_t value, uint32_t unit) {
    return (value + unit - 1) / unit * unit;
}

} // namespace

SysMemParams::SysMemParams(const mfxFrameAllocRequest& request)
    : width(RoundUp(request.Info.Width, 64)), height(RoundUp(request.Info.Height, 32)),
      frameCount(request.NumFrameSuggested), isPacked(request.Info.FourCC == MFX_FOURCC_Y210),
      sampleBytes(request.Info.FourCC == MFX_FOURCC_NV12 ? 1 : 2) {
    // aligned_alloc wants a size that is a multiple of the alignment, and the padding sees to it.
    // For NV12, 1920 × 1080 becomes 1920 * 1088 = 2088960 bytes of luma and half as many of
    // chroma, 3133440 a frame.
    constexpr size_t kAlignment = 64; // every frame's size is a multiple of it
    pitch = width * sampleBytes * (isPacked ? 2 : 1);
    frameSize = pitch * height;
    if (!isPacked)
        frameSize += frameSize / 2;
    buffer.reset(static_cast<uint8_t*>(std::aligned_alloc(kAlignment, frameSize * frameCount)),
                 std::free);
}

bool SysMemParams::Describe(uint32_t index, mfxFrameData& data) const {
    if (!buffer || index >= frameCount)
        return false;
    data.Y = buffer.get() + index * frameSize;
    // Y210 has the words Y, U, Y, V, so U lies 2 bytes and V 6 bytes after the first Y.
    data.UV = isPacked ? data.Y + sampleBytes : data.Y + pitch * height;
    data.V = data.UV + (isPacked ? 2 : 1) * sampleBytes;
    data.PitchHigh = mfxU16(pitch >> 16);
    data.PitchLow = mfxU16(pitch);
    return true;
}

} // namespace Wendrix
