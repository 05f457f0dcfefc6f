/*
 * Translates between the host's pixel formats and integer codes, and finds the planes of a picture
 * described by such a code. Only the direction from format to code is spelled out; the way back
 * tries the listed formats until one yields the code. The other functions first turn their code
 * into a format and then ask that format, so a change to the bit layout in one place carries
 * through to all of them.
 */
#include "Plexar/Format.h"

#include "Picture.h"

using namespace quonmediatypes;

namespace {

// Value 3 is kept for 16-bit floats, which the table never yields. Two entries share the value 2,
// so those depths are not told apart by this field.
uint32_t GetDepthField(const PixelFormat& format) {
    if (format.IsFloat() && format.Depth() == SampleDepth::Bits16)
        return 3;
    constexpr std::array<uint32_t, 8> kFields{0, 1, 2, 2, 5, 4, 0, 0};
    return kFields[uint32_t(format.Depth())];
}

// Planes and row bytes with the host's own row bytes; false for packed formats.
bool FindPlanes(void* pixels, Plexar_PixelFormat code, int32_t width, int32_t height,
                Plexar::Picture& picture) {
    const PixelFormat format = Plexar_PlexarPixelFormatToQUONPixelFormat(code);
    picture = Plexar::MakePicture(pixels, UncompressedPixelFormatRowBytes(format, width), format,
                                  width, height);
    return picture.layout && format.IsPlanar();
}

} // namespace

// Packs the properties into bit fields, with 0 for formats that have no code. The matrix and range
// bits are set for YCbCr only: matrix value 1 with video range adds 512 + 2048 = 2560.
Plexar_PixelFormat Plexar_QUONPixelFormatToPlexarPixelFormat(const PixelFormat& format) {
    if (!format.IsDescribed() || format.IsCustom())
        return 0;
    const uint32_t properties = format.properties;
    uint32_t code = properties & 1;
    code |= uint32_t(format.IsLinearLight()) << 1;
    if (format.Chroma() == ChromaSampling::Full)
        code |= uint32_t(format.Alpha()) << 2;
    code |= uint32_t(format.Chroma()) << 4;
    code |= GetDepthField(format) << 6;
    if (format.IsYCbCr())
        code |= uint32_t(format.Matrix()) << 9 | uint32_t(format.IsVideoRange()) << 11;
    code |= (properties >> 13 & 1) << 12;
    code |= uint32_t(format.code == kPixelFormat_Y210.code) << 13;
    code |= uint32_t(format.Depth() == SampleDepth::Bits16 && !format.IsFloat()) << 14;
    code |= (properties >> 15 & 15) << 24;
    return code;
}

// The first match wins if several listed formats share a code. Code 0 is skipped because it stands
// for formats without one; it and unknown codes give a default PixelFormat.
PixelFormat Plexar_PlexarPixelFormatToQUONPixelFormat(Plexar_PixelFormat code) {
    if (code != 0)
        for (const PixelFormatEntry& entry : ListPixelFormats())
            if (Plexar_QUONPixelFormatToPlexarPixelFormat(entry.format) == code)
                return entry.format;
    return {};
}

bool Plexar_IsOriginBottomLeft(Plexar_PixelFormat format) {
    return Plexar_PlexarPixelFormatToQUONPixelFormat(format).IsBottomRowFirst();
}

size_t Plexar_PixelFormatSize(Plexar_PixelFormat format, int32_t width, int32_t height) {
    return PixelFormatSize(Plexar_PlexarPixelFormatToQUONPixelFormat(format), width, height);
}

int32_t Plexar_GetPlanarBuffers(void* pixels, Plexar_PixelFormat format, int32_t width,
                                int32_t height, uint8_t* planes[3], int32_t rowBytes[3]) {
    Plexar::Picture picture;
    const bool found = FindPlanes(pixels, format, width, height, picture);
    // The outputs are written on failure too, as null pointers and zero row bytes, so callers
    // never see stale values.
    for (int plane = 0; plane < 3; ++plane) {
        planes[plane] = found ? picture.planes[plane] : nullptr;
        rowBytes[plane] = found ? int32_t(picture.rowBytes[plane]) : 0;
    }
    return found ? kPlexar_Success : kPlexar_Failed;
}

int32_t Plexar_GetBiPlanarBuffers(void* pixels, Plexar_PixelFormat format, int32_t width,
                                  int32_t height, uint8_t* planes[2], int32_t rowBytes[2]) {
    Plexar::Picture picture;
    // FindPlanes has to run first, since it fills the picture whose third plane is then checked. A
    // format with three planes fails here.
    const bool found =
        FindPlanes(pixels, format, width, height, picture) && picture.planes[2] == nullptr;
    for (int plane = 0; plane < 2; ++plane) {
        planes[plane] = found ? picture.planes[plane] : nullptr;
        rowBytes[plane] = found ? int32_t(picture.rowBytes[plane]) : 0;
    }
    return found ? kPlexar_Success : kPlexar_Failed;
}
