/*
 * Copies a decoded surface from mapped memory into the host's picture, changing bit depth, plane
 * layout and size on the way. CopySurface finds the pair of layouts in kCopies and calls its
 * function, which handles whole and half size itself. Plexar does the whole copies of NV12 and
 * Y210 and the split into three planes; the loops here do the others. Pitches count bytes but the
 * loops count samples, so RowOf adds the rows up in bytes before it casts.
 */
#include "IntelVPL/Decoder/SurfaceCopy.h"

#include "IntelVPL/HostFrame.h"
#include "IntelVPL/MappedFrameData.h"

#include <Plexar/BiPlanar.h>
#include <Plexar/Copy.h>

#include <algorithm>
#include <type_traits>
#include <vector>

namespace Wendrix::IntelVPL {

using quonmediatypes::SampleLayout;

namespace {

// 10 bits are the high ones of their word.
template<class To, class From>
To ConvertDepth(uint32_t sample) {
    // Half of the 256 by which 8-bit values lie apart in a word, so that the shift rounds to the
    // nearest: the 10-bit 514 is the word 32896 and becomes 129. The highest word, 65472, would
    // round up to 256, which the minimum holds at 255 instead of letting it wrap to 0.
    constexpr uint32_t kHalfStepOf8Bits = 128;
    if constexpr (std::is_same_v<To, From>)
        return To(sample);
    else if constexpr (sizeof(To) > sizeof(From))
        return To(sample << 8);
    else
        return To(std::min(255u, (sample + kHalfStepOf8Bits) >> 8));
}

// Halves round up: 10 and 11 give 11. Two equal samples give themselves, which CopyHalf relies on
// at the right edge.
uint32_t AverageOf(uint32_t first, uint32_t second) {
    return (first + second + 1) / 2;
}

template<class Sample>
const Sample* RowOf(const mfxFrameData& memory, const uint8_t* plane, size_t row) {
    return reinterpret_cast<const Sample*>(plane + row * GetPitch(memory));
}

template<class Sample>
Sample* RowOf(const HostPicture& picture, size_t plane, size_t row) {
    return reinterpret_cast<Sample*>(picture.planes[plane] + row * size_t(picture.rowBytes[plane]));
}

template<class From, class To>
void CopyWhole(const mfxFrameData& memory, const HostPicture& picture) {
    const auto copyRow = [](const From* from, To* to, size_t samples) {
        for (size_t x = 0; x < samples; ++x)
            to[x] = ConvertDepth<To, From>(from[x]);
    };
    for (size_t y = 0; y < size_t(picture.height); ++y)
        copyRow(RowOf<From>(memory, memory.Y, y), RowOf<To>(picture, 0, y), size_t(picture.width));
    // U and V take turns in a row, with half the columns and rows, rounded up: 161 × 89 pixels
    // have 45 rows of 81 pairs, 162 samples each.
    for (size_t y = 0; y < HalfRoundedUp(picture.height); ++y)
        copyRow(RowOf<From>(memory, memory.UV, y), RowOf<To>(picture, 1, y),
                2 * HalfRoundedUp(picture.width));
}

template<class From, class To>
void CopyHalf(const mfxFrameData& memory, const HostPicture& picture) {
    const auto width = size_t(picture.width);
    for (size_t y = 0; y < size_t(picture.height); ++y) {
        const From* const from = RowOf<From>(memory, memory.Y, 2 * y);
        To* const to = RowOf<To>(picture, 0, y);
        for (size_t x = 0; x < width; ++x)
            to[x] = ConvertDepth<To, From>(AverageOf(from[2 * x], from[2 * x + 1]));
    }
    for (size_t y = 0; y < HalfRoundedUp(picture.height); ++y) {
        const From* const from = RowOf<From>(memory, memory.UV, 2 * y);
        To* const to = RowOf<To>(picture, 1, y);
        // At width 81, pair 39 averages the surface's pairs 78 and 79. Pair 40 finds just pair 80,
        // which is averaged with itself and so stays as it is.
        for (size_t pair = 0; pair < HalfRoundedUp(picture.width); ++pair) {
            // The surface has as many pairs as the frame has pixels.
            const size_t first = 2 * pair, second = std::min(first + 1, width - 1);
            for (size_t channel = 0; channel < 2; ++channel)
                to[2 * pair + channel] = ConvertDepth<To, From>(
                    AverageOf(from[2 * first + channel], from[2 * second + channel]));
        }
    }
}

template<class From, class To>
void CopyBiPlanar(const mfxFrameData& memory, const HostPicture& picture) {
    (picture.isHalfSize ? CopyHalf<From, To> : CopyWhole<From, To>)(memory, picture);
}

void CopyNV12(const mfxFrameData& memory, const HostPicture& picture) {
    if (picture.isHalfSize)
        return CopyHalf<uint8_t, uint8_t>(memory, picture);
    const auto pitch = int32_t(GetPitch(memory));
    const uint8_t* const planes[]{memory.Y, memory.UV};
    const int32_t pitches[]{pitch, pitch};
    Plexar_CopyBiPlanar_8u(planes, pitches, picture.planes.data(), picture.rowBytes.data(),
                           picture.width, picture.height);
}

void SplitNV12(const mfxFrameData& memory, const HostPicture& picture) {
    const auto pitch = int32_t(GetPitch(memory));
    const auto convert =
        picture.isHalfSize ? Plexar_ConvertNV12toYV12_SSE4<1> : Plexar_ConvertNV12toYV12_SSE4<0>;
    convert(memory.Y, pitch, memory.UV, pitch, picture.planes.data(), picture.rowBytes.data(),
            picture.width, picture.height);
}

// By way of two planes of 8 bits.
void SplitP010(const mfxFrameData& memory, const HostPicture& picture) {
    // Even, so that one pitch serves both planes: at width 161 it is 162 bytes, for 161 luma
    // samples or for 81 pairs of chroma.
    const size_t rowBytes = 2 * HalfRoundedUp(picture.width);
    const size_t lumaBytes = rowBytes * size_t(picture.height);
    std::vector<uint8_t> samples(lumaBytes + rowBytes * HalfRoundedUp(picture.height));
    // Keeps the picture's size and isHalfSize, so CopyBiPlanar already does the halving and the
    // split afterwards takes <0> in both cases. `samples` has to live until that split is done.
    HostPicture narrow = picture;
    narrow.planes[0] = samples.data();
    narrow.planes[1] = samples.data() + lumaBytes;
    narrow.rowBytes[0] = narrow.rowBytes[1] = int32_t(rowBytes);
    CopyBiPlanar<uint16_t, uint8_t>(memory, narrow);
    Plexar_ConvertNV12toYV12_SSE4<0>(narrow.planes[0], narrow.rowBytes[0], narrow.planes[1],
                                     narrow.rowBytes[1], picture.planes.data(),
                                     picture.rowBytes.data(), picture.width, picture.height);
}

// Two pixels are the words Y, U, Y, V.
constexpr size_t kPairWords = 4;

void CopyHalfY210(const mfxFrameData& memory, const HostPicture& picture) {
    const auto average = [](uint32_t first, uint32_t second) {
        // Adding a whole step before the halving rounds halves up in the 10 high bits: 64 and 128
        // give 128. Two equal samples gain 32, which lies beneath those bits and doesn't change
        // the 10-bit value.
        constexpr uint32_t kStep = 64; // of 10 bits
        return uint16_t(std::min(0xFFFFu, (first + second + kStep) / 2));
    };
    const auto lastPair = size_t(picture.width) - 1; // of the surface
    for (size_t y = 0; y < size_t(picture.height); ++y) {
        const uint16_t* const from = RowOf<uint16_t>(memory, memory.Y, 2 * y);
        uint16_t* to = RowOf<uint16_t>(picture, 0, y);
        // Two pairs of the surface make one of the picture. At width 81 the last round has pair 80
        // as `first` and `second`, and 41 pairs get written.
        for (size_t pair = 0; pair <= lastPair; pair += 2, to += kPairWords) {
            const uint16_t* const first = from + pair * kPairWords;
            const uint16_t* const second = from + std::min(pair + 1, lastPair) * kPairWords;
            to[0] = average(first[0], first[2]);
            to[1] = average(first[1], second[1]);
            to[2] = average(second[0], second[2]);
            to[3] = average(first[3], second[3]);
        }
    }
}

void CopyY210(const mfxFrameData& memory, const HostPicture& picture) {
    if (picture.isHalfSize)
        return CopyHalfY210(memory, picture);
    // In bytes, as Plexar_CopyPlane gets it. An odd width still has a whole last pair: 161 pixels
    // take 81 * 4 * 2 = 648.
    const size_t rowBytes = HalfRoundedUp(picture.width) * kPairWords * sizeof(uint16_t);
    Plexar_CopyPlane(memory.Y, int32_t(GetPitch(memory)), picture.planes[0], picture.rowBytes[0],
                     int32_t(rowBytes), picture.height);
}

// Nothing here leads from 4:2:0 to 4:2:2 or back. For a pair of layouts without an entry
// CopySurface returns false and leaves the picture untouched.
constexpr struct {
    SampleLayout surface, picture;
    void (*copy)(const mfxFrameData&, const HostPicture&);
} kCopies[]{
    {SampleLayout::NV12, SampleLayout::NV12, CopyNV12},
    {SampleLayout::NV12, SampleLayout::YV12, SplitNV12},
    {SampleLayout::NV12, SampleLayout::P010, CopyBiPlanar<uint8_t, uint16_t>},
    {SampleLayout::P010, SampleLayout::P010, CopyBiPlanar<uint16_t, uint16_t>},
    {SampleLayout::P010, SampleLayout::NV12, CopyBiPlanar<uint16_t, uint8_t>},
    {SampleLayout::P010, SampleLayout::YV12, SplitP010},
    {SampleLayout::YUYV10, SampleLayout::YUYV10, CopyY210},
};

} // namespace

bool CopySurface(const mfxFrameInfo& surface, const mfxFrameData& memory,
                 const HostPicture& picture) {
    for (const auto& entry : kCopies)
        if (entry.surface == LayoutOfSurface(surface) && entry.picture == picture.layout) {
            entry.copy(memory, picture);
            return true;
        }
    return false;
}

} // namespace Wendrix::IntelVPL
