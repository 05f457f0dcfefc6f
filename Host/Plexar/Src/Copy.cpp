#include "Plexar/Copy.h"

#include <algorithm>
#include <cstring>

namespace {

int32_t GetPackedRowBytes(Plexar_PixelFormat format, int32_t width) {
    const quonmediatypes::PixelFormat host = Plexar_PlexarPixelFormatToQUONPixelFormat(format);
    return host.IsPlanar() ? 0 : UncompressedPixelFormatRowBytes(host, width);
}

} // namespace

int32_t Plexar_CopyMemory(void* to, const void* from, size_t bytes) {
    if (!to || !from)
        return kPlexar_Failed;
    std::memmove(to, from, bytes);
    return kPlexar_Success;
}

int32_t Plexar_CopyPlane(const void* from, int32_t fromRowBytes, void* to, int32_t toRowBytes,
                         int32_t bytesPerRow, int32_t height) {
    if (!from || !to || fromRowBytes == 0 || toRowBytes == 0 || bytesPerRow < 1 || height < 1)
        return kPlexar_Failed;
    const auto* source = static_cast<const std::byte*>(from);
    auto* target = static_cast<std::byte*>(to);
    for (ptrdiff_t y = 0; y < height; ++y)
        std::memcpy(target + y * toRowBytes, source + y * fromRowBytes, size_t(bytesPerRow));
    return kPlexar_Success;
}

int32_t Plexar_FlipInPlace(void* pixels, int32_t rowBytes, int32_t width, int32_t height,
                           Plexar_PixelFormat format) {
    const int32_t used = GetPackedRowBytes(format, width);
    if (!pixels || rowBytes == 0 || height < 1 || used == 0)
        return kPlexar_Failed;
    auto* first = static_cast<std::byte*>(pixels);
    std::byte* last = first + ptrdiff_t(height - 1) * rowBytes;
    for (int32_t y = 0; y < height / 2; ++y, first += rowBytes, last -= rowBytes)
        std::swap_ranges(first, first + used, last);
    return kPlexar_Success;
}

int32_t Plexar_RotateImageAndFlip(const void* from, int32_t fromRowBytes, void* to,
                                  int32_t toRowBytes, int32_t width, int32_t height,
                                  Plexar_PixelFormat format, int32_t rotation, bool flip) {
    const int32_t used = GetPackedRowBytes(format, width);
    if (!to || height < 1 || used == 0 || rotation != 0)
        return kPlexar_Failed;
    if (!flip)
        return Plexar_CopyPlane(from, fromRowBytes, to, toRowBytes, used, height);
    auto* last = static_cast<std::byte*>(to) + ptrdiff_t(height - 1) * toRowBytes;
    return Plexar_CopyPlane(from, fromRowBytes, last, -toRowBytes, used, height);
}
