#pragma once

#include "TexturePool.h"

#include <FFmpegBridge/Picture.h>

// The visible part of a surface, in a texture of the pool or at the addresses that it names.
inline FFmpegBridge::PictureTarget LayOutSurface(const mfxFrameSurface1& surface,
                                                 const TexturePool& pool) {
    using namespace FFmpegBridge;
    PictureTarget picture;
    switch (surface.Info.FourCC) {
    case MFX_FOURCC_NV12:
        picture.format = kNV12;
        break;
    case MFX_FOURCC_P010:
        picture.format = kP010;
        break;
    case MFX_FOURCC_RGB4:
        picture.format = kBGRA;
        break;
    default:
        picture.format = kY210;
    }
    picture.width = surface.Info.CropW;
    picture.height = surface.Info.CropH;
    picture.isInterlaced = surface.Info.PicStruct != MFX_PICSTRUCT_PROGRESSIVE;
    uint8_t* address = surface.Data.Y;
    size_t pitch = size_t(surface.Data.PitchHigh) << 16 | surface.Data.PitchLow;
    size_t rows = surface.Info.Height;
    if (!address) {
        const auto memory = Direct3D::TextureMemory(pool.Texture(surface.Data.MemId).Get(), 0);
        address = static_cast<uint8_t*>(memory.address);
        pitch = memory.rowPitch;
        rows = memory.rows;
    }
    picture.planes = {address, address + pitch * rows};
    picture.rowSteps = {ptrdiff_t(pitch), ptrdiff_t(pitch)};
    return picture;
}
