/*
 * Turns a program's surface into plane addresses and row steps that picture code can use, and
 * counts who is using it. FindPicture takes the addresses in the surface, or else asks the
 * allocator for a texture, and checks that the rows fit; CropPicture then narrows the result to
 * the visible part, while RepeatEdges fills what lies outside it. SurfaceUse and IsInUse share the
 * surface's own Locked counter, which the program reads as well.
 */
#include "Surfaces.h"

#include <Direct3D11/Machine.h>

#include <atomic>
#include <cstring>

namespace VPLRuntime {

using namespace FFmpegBridge;

namespace {

struct PlaneMemory {
    std::array<uint8_t*, 2> addresses{};
    size_t pitch = 0;
};

// The pair holds the texture and, as its second handle, the index of the subresource. Empty
// addresses tell FindPicture that there is no memory.
PlaneMemory FindTexture(const mfxFrameSurface1& surface, const mfxFrameAllocator& allocator) {
    mfxHDLPair handle{};
    if (!allocator.GetHDL || allocator.GetHDL(allocator.pthis, surface.Data.MemId,
                                              reinterpret_cast<mfxHDL*>(&handle)) != MFX_ERR_NONE)
        return {};
    const Direct3D::PictureMemory memory =
        Direct3D::TextureMemory(static_cast<ID3D11Texture2D*>(handle.first),
                                uint32_t(reinterpret_cast<uintptr_t>(handle.second)));
    // The second plane is sought after the rows that the texture has, so these must at least cover
    // the surface's height.
    if (memory.rows < surface.Info.Height)
        return {};
    auto* const address = static_cast<uint8_t*>(memory.address);
    // The second plane follows the texture's last row, not the picture's: with a pitch of 2048 and
    // 1088 rows it begins 2228224 bytes in.
    return {{address, address + size_t(memory.rowPitch) * memory.rows}, memory.rowPitch};
}

// Two threads use the counter, one of them the program's.
std::atomic_ref<mfxU16> UsesOf(mfxFrameSurface1& surface) {
    // Locked is a plain integer in a C struct, so atomic access has to be put on from outside.
    return std::atomic_ref(surface.Data.Locked);
}

} // namespace

PictureFormat LayoutOf(mfxU32 fourCC) {
    switch (fourCC) {
    case MFX_FOURCC_NV12:
        return kNV12;
    case MFX_FOURCC_P010:
        return kP010;
    case MFX_FOURCC_Y210:
        return kY210;
    case MFX_FOURCC_RGB4:
        return kBGRA;
    default:
        return {};
    }
}

std::optional<PictureTarget> FindPicture(const mfxFrameSurface1& surface,
                                         const mfxFrameAllocator& allocator) {
    const mfxFrameData& data = surface.Data;
    // The pitch comes in two halves of 16 bits: high 1 and low 4464 make 70000.
    const PlaneMemory memory =
        data.Y ? PlaneMemory{{data.Y, data.UV}, size_t(data.PitchHigh) << 16 | data.PitchLow}
               : FindTexture(surface, allocator);
    PictureTarget picture;
    picture.format = LayoutOf(surface.Info.FourCC);
    picture.width = surface.Info.Width;
    picture.height = surface.Info.Height;
    const int planes = picture.format.order == SampleOrder::BiPlanar ? 2 : 1;
    for (int plane = 0; plane < planes; ++plane) {
        const size_t rowBytes =
            SizeOfPlane(picture.format, picture.width, picture.height, plane).rowBytes;
        uint8_t* const address = memory.addresses[size_t(plane)];
        // Checked for each plane in use, so that nobody reads or writes past the end of a row.
        if (!address || rowBytes == 0 || rowBytes > memory.pitch)
            return std::nullopt;
        picture.planes[size_t(plane)] = address;
        picture.rowSteps[size_t(plane)] = ptrdiff_t(memory.pitch);
    }
    return picture;
}

PictureTarget CropPicture(PictureTarget picture, const mfxFrameInfo& frames) {
    for (size_t plane = 0; plane < 2; ++plane) {
        if (!picture.planes[plane])
            continue;
        // The size of a row that is CropX pixels wide is also the distance in bytes to the first
        // visible pixel.
        const size_t column = SizeOfPlane(picture.format, frames.CropX, 1, int(plane)).rowBytes;
        // The second plane has half the rows: a CropY of 8 skips 8 rows in the first plane and 4
        // in the second.
        const int row = plane == 0 ? frames.CropY : frames.CropY / 2;
        picture.planes[plane] += row * picture.rowSteps[plane] + ptrdiff_t(column);
    }
    picture.width = frames.CropW;
    picture.height = frames.CropH;
    return picture;
}

void RepeatEdges(const PictureTarget& surface, int width, int height) {
    for (int plane = 0; plane < 2; ++plane) {
        const PlaneSize picture = SizeOfPlane(surface.format, width, height, plane);
        const PlaneSize whole = SizeOfPlane(surface.format, surface.width, surface.height, plane);
        // The smallest step along a row, that of a picture one pixel wide. In Y210 it spans two
        // pixels, as they share their colour.
        const size_t column = SizeOfPlane(surface.format, 1, 1, plane).rowBytes;
        const auto rowAt = [&](int row) {
            return surface.planes[size_t(plane)] + row * surface.rowSteps[size_t(plane)];
        };
        // Each step copies its left neighbour, which the step before has just written, so the last
        // column travels to the surface's edge.
        for (int row = 0; row < picture.rows; ++row)
            for (size_t end = picture.rowBytes; end < whole.rowBytes; end += column) {
                uint8_t* const next = rowAt(row) + end;
                std::memcpy(next, next - column, column);
                // The words lie as Y0 U Y1 V. The copy brought both brightnesses along, and Y1, 4
                // bytes in, now replaces Y0, so that both pixels repeat the last one.
                if (surface.format == kY210) // two pixels: the second one is the last
                    std::memcpy(next, next + column / 2, sizeof(uint16_t));
            }
        // Comes after the columns, because whole rows are copied and the corners must be filled by
        // then. An NV12 picture of 1080 rows in a surface of 1088 gets 8 more rows of brightness
        // and 4 of colour.
        for (int row = picture.rows; row < whole.rows; ++row)
            std::memcpy(rowAt(row), rowAt(row - 1), whole.rowBytes);
    }
}

SurfaceUse::SurfaceUse(mfxFrameSurface1& surface) : mSurface(&surface) {
    UsesOf(surface).fetch_add(1);
}

void SurfaceUse::End() {
    // The exchange makes a second End harmless, such as the destructor's after an explicit one.
    if (mfxFrameSurface1* const surface = std::exchange(mSurface, nullptr))
        UsesOf(*surface).fetch_sub(1);
}

bool IsInUse(mfxFrameSurface1& surface) {
    return UsesOf(surface).load() != 0;
}

} // namespace VPLRuntime
