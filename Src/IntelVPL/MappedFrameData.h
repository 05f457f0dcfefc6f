#pragma once

#include <Direct3D11/D3D11.h>
#include <vpl/mfxvideo.h>

#include <cstdint>

namespace Wendrix::IntelVPL {

// Where a format's channels start. So many quarters of the first plane, and bytes, behind the
// picture's address.
struct ChannelStart {
    int8_t planeQuarters = -1; // no such channel
    int8_t bytes = 0;
};
struct Channels {
    DXGI_FORMAT format;
    ChannelStart y, u, v, a; // also red, green, blue and alpha
};

// Null for a format that the processor can't read.
const Channels* FindChannels(DXGI_FORMAT format);

// Tells a session, or a copy, where the samples of a mapped picture are.
void SetFrameData(mfxFrameData& data, const D3D11_MAPPED_SUBRESOURCE& mapped,
                  const Channels& channels, uint32_t height);
void ClearFrameData(mfxFrameData& data);

inline uint32_t GetPitch(const mfxFrameData& data) {
    return uint32_t(data.PitchHigh) << 16 | data.PitchLow;
}

} // namespace Wendrix::IntelVPL
