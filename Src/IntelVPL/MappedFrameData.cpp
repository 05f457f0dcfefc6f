/*
 * Translates a mapped Direct3D picture into the channel pointers and the pitch that the runtime's
 * frame data holds. A table says where each format's channels start, and the addresses are worked
 * out from it with the pitch and height of the mapping.
 */
#include "IntelVPL/MappedFrameData.h"

#include <algorithm>
#include <iterator>

namespace Wendrix::IntelVPL {

namespace {

// Keeps the default of -1 quarters, which becomes a null pointer in SetFrameData.
constexpr ChannelStart kNone;

constexpr Channels kChannels[] = {
    {DXGI_FORMAT_NV12, {0, 0}, {4, 0}, {4, 1}, kNone},
    {DXGI_FORMAT_P010, {0, 0}, {4, 0}, {4, 2}, kNone},
    {DXGI_FORMAT_420_OPAQUE, {0, 0}, {5, 0}, {4, 0}, kNone},
    {DXGI_FORMAT_YUY2, {0, 0}, {0, 1}, {0, 3}, kNone},
    {DXGI_FORMAT_B8G8R8A8_UNORM, {0, 2}, {0, 1}, {0, 0}, {0, 3}},
    {DXGI_FORMAT_R10G10B10A2_UNORM, {0, 2}, {0, 1}, {0, 0}, {0, 3}},
    {DXGI_FORMAT_R16_UNORM, {0, 0}, kNone, kNone, kNone},
    {DXGI_FORMAT_R16_UINT, {0, 0}, kNone, kNone, kNone},
    {DXGI_FORMAT_P8, {0, 0}, kNone, kNone, kNone},
    {DXGI_FORMAT_Y410, kNone, {0, 0}, kNone, kNone},
    {DXGI_FORMAT_Y416, {0, 2}, {0, 0}, {0, 4}, {0, 6}},
    {DXGI_FORMAT_Y210, {0, 0}, {0, 2}, {0, 6}, kNone},
    {DXGI_FORMAT_Y216, {0, 0}, {0, 2}, {0, 6}, kNone},
};

} // namespace

const Channels* FindChannels(DXGI_FORMAT format) {
    const auto* const found = std::ranges::find(kChannels, format, &Channels::format);
    return found != std::end(kChannels) ? found : nullptr;
}

void SetFrameData(mfxFrameData& data, const D3D11_MAPPED_SUBRESOURCE& mapped,
                  const Channels& channels, uint32_t height) {
    // With a pitch of 2048 and 1088 rows the plane has 2228224 bytes; 5 quarters then start at
    // 2785280. The height must count all rows of the first plane in memory, or the chroma pointers
    // land in the wrong place.
    const size_t planeSize = size_t(mapped.RowPitch) * height;
    const auto locate = [&](ChannelStart start) -> mfxU8* {
        if (start.planeQuarters < 0)
            return nullptr;
        return static_cast<mfxU8*>(mapped.pData) + planeSize * size_t(start.planeQuarters) / 4 +
               start.bytes;
    };
    data.Y = locate(channels.y);
    data.U = locate(channels.u);
    data.V = locate(channels.v);
    data.A = locate(channels.a);
    // The pitch is split into 16-bit halves, which GetPitch joins again: 70000 becomes 1 and 4464.
    data.PitchHigh = mfxU16(mapped.RowPitch >> 16);
    data.PitchLow = mfxU16(mapped.RowPitch);
}

void ClearFrameData(mfxFrameData& data) {
    data.Y = data.U = data.V = data.A = nullptr;
    data.PitchHigh = data.PitchLow = 0;
}

} // namespace Wendrix::IntelVPL
