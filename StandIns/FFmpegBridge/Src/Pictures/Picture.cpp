/*
 * Works out how many bytes and rows each plane takes and lays the planes out one behind the other
 * in a block of memory. SizeOfPlane is the base: PictureBytes adds up its results and
 * LayOutPicture advances by the same ones, so a block of PictureBytes bytes is filled exactly.
 * Rows follow each other without a gap.
 */
#include "FFmpegBridge/Picture.h"

#include "Pictures/PackedOrder.h"
#include "Pictures/Sampling.h"

namespace FFmpegBridge {
namespace {

PlaneSize SizeOfComponent(const PictureFormat& format, int width, int height, int component) {
    if (!HasComponent(format, component))
        return {};
    const SampleShifts shifts = ShiftsOf(format, component);
    return {size_t(Reduced(width, shifts.columns)) * size_t(WordBytes(format)),
            Reduced(height, shifts.rows)};
}

size_t PackedRowBytes(const PictureFormat& format, int width) {
    // Six pixels take 16 bytes and a started group counts in full: a width of 7 needs 32 bytes.
    if (format.order == SampleOrder::V210)
        return (size_t(width) + 5) / 6 * 16;
    // The sum is made in 64 bits, since a width near the largest int would overflow. With two
    // pixels to a group, a width of 5 takes three groups.
    for (const PackedOrder& packed : kPackedOrders)
        if (packed.order == format.order)
            return size_t((int64_t(width) + packed.pixels - 1) / packed.pixels) *
                   size_t(packed.samples * WordBytes(format));
    return 0;
}

} // namespace

PlaneSize SizeOfPlane(const PictureFormat& format, int width, int height, int plane) {
    if (width < 1 || height < 1 || plane < 0 || plane >= kComponents)
        return {};
    switch (format.order) {
    case SampleOrder::Unknown:
        return {};
    case SampleOrder::Planar:
        return SizeOfComponent(format, width, height, plane);
    case SampleOrder::BiPlanar: {
        if (plane > 1)
            return {};
        PlaneSize size = SizeOfComponent(format, width, height, plane);
        // Cb and Cr lie side by side in plane 1, so a row is twice as long as that of one
        // component.
        size.rowBytes *= plane == 1 ? 2 : 1;
        return size;
    }
    default:
        return plane == 0 ? PlaneSize{PackedRowBytes(format, width), height} : PlaneSize{};
    }
}

size_t PictureBytes(const PictureFormat& format, int width, int height) {
    size_t bytes = 0;
    for (int plane = 0; plane < kComponents; ++plane) {
        const PlaneSize size = SizeOfPlane(format, width, height, plane);
        bytes += size.rowBytes * size_t(size.rows);
    }
    return bytes;
}

PictureTarget LayOutPicture(const PictureFormat& format, int width, int height, uint8_t* memory) {
    PictureTarget picture{.format = format, .width = width, .height = height};
    for (int plane = 0; plane < kComponents; ++plane) {
        const PlaneSize size = SizeOfPlane(format, width, height, plane);
        // Planes without rows take no memory and keep the address and step that PictureTarget
        // starts with.
        if (size.rows == 0)
            continue;
        picture.planes[size_t(plane)] = memory;
        picture.rowSteps[size_t(plane)] = ptrdiff_t(size.rowBytes);
        memory += size.rowBytes * size_t(size.rows);
    }
    return picture;
}

} // namespace FFmpegBridge
