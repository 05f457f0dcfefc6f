/*
 * Brings host frames into the layouts that the ProRes engine reads. FindSourceRoad comes first and
 * tells the layout; for a direct road the host's pixels serve as they are, otherwise
 * SourceBuffer::Fill converts them into its buffer. Fill hands ConvertRows one piece of the rows
 * at a time, and the pieces write to separate parts of the buffer. Within a piece, a general
 * conversion to the nearest host format is followed, where the engine's order differs, by a
 * reordering in place.
 */
#include "ProRes/ProResSource.h"

#include "Framework/ConvertInPieces.h"
#include "Framework/PixelFormats.h"

#include <Plexar/Convert.h>
#include <Plexar/Format.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include <emmintrin.h>

namespace Wendrix::ProRes {

using namespace quonmediatypes;
using quoncore::allocator::RecycledMemory;

namespace {

// Four letters and the closing zero: a text of another length doesn't compile.
constexpr uint32_t EngineLayout(const char (&text)[5]) {
    return std::endian::native == std::endian::little ? __builtin_bswap32(FourCharacterCode(text))
                                                      : FourCharacterCode(text);
}

constexpr PixelFormatProperties kLumaFirst = 0x2000; // of packed 4:2:2

constexpr uint32_t k2vuy = EngineLayout("2vuy");
constexpr uint32_t kYuvs = EngineLayout("yuvs");
constexpr uint32_t kV210 = EngineLayout("v210");
constexpr uint32_t kR10k = EngineLayout("R10k");
constexpr uint32_t kY416 = EngineLayout("y416");
constexpr uint32_t kR4fl = EngineLayout("r4fl");
constexpr uint32_t kB64a = EngineLayout("b64a");

// The same matrix, so that nothing but order and range changes.
PixelFormat WithMatrixOf(const PixelFormat& format, PixelFormat bt601, PixelFormat bt709) {
    return format.Matrix() == YCbCrMatrix::BT601 ? bt601 : bt709;
}

// Puts the samples of a row into the engine's order; source and target may be the same.
using Reorder = void(const uint8_t* from, uint8_t* to, uint32_t width);

// B G R A in little-endian words is A R G B in big-endian words, read backwards.
void ReversePixels(const uint8_t* from, uint8_t* to, uint32_t width) {
    for (size_t i = 0; i < 8 * size_t(width); i += 8) {
        uint64_t pixel;
        std::memcpy(&pixel, from + i, 8);
        // One swap reverses the order of the words and the bytes within them: B0 B1 G0 G1 R0 R1 A0
        // A1 becomes A1 A0 R1 R0 G1 G0 B1 B0.
        pixel = __builtin_bswap64(pixel);
        std::memcpy(to + i, &pixel, 8);
    }
}

// V U Y A with chroma around 0 becomes A Y U V with white at 219/255 and neutral chroma at 128/255.
void ToEngineFloats(const uint8_t* from, uint8_t* to, uint32_t width) {
    // Luma gets no offset, so black stays at 0. Chroma of 0.5 becomes (112 + 128) / 255 = 240 /
    // 255.
    constexpr float kLuma = 219.0f / 255, kChroma = 224.0f / 255, kNeutral = 128.0f / 255;
    const __m128 scale = _mm_setr_ps(1, kLuma, kChroma, kChroma);
    const __m128 offset = _mm_setr_ps(0, 0, kNeutral, kNeutral);
    for (size_t i = 0; i < 16 * size_t(width); i += 16) {
        const __m128 vuya = _mm_loadu_ps(reinterpret_cast<const float*>(from + i));
        // Reverses the four lanes. Scale and offset are listed from the lowest lane, so they fit
        // the order after this step: A, Y, U, V.
        const __m128 ayuv = _mm_shuffle_ps(vuya, vuya, _MM_SHUFFLE(0, 1, 2, 3));
        _mm_storeu_ps(reinterpret_cast<float*>(to + i),
                      _mm_add_ps(_mm_mul_ps(ayuv, scale), offset));
    }
}

// Null means that the nearest host format already has the engine's order.
Reorder* FindReorder(uint32_t engineLayout) {
    switch (engineLayout) {
    case kB64a:
        return ReversePixels;
    case kR4fl:
        return ToEngineFloats;
    default:
        return nullptr;
    }
}

bool ConvertRows(const SourceRoad& road, const PixelFormat& format, const uint8_t* from,
                 ptrdiff_t fromStep, uint8_t* to, uint32_t width, uint32_t height) {
    const ptrdiff_t toStep = ptrdiff_t(road.bytesPerPixel) * width;
    Reorder* const reorder = FindReorder(road.engineLayout);
    // Only a reordering can read the host's rows directly, and only if they are in the nearest
    // format already. Without one the conversion runs even between equal formats, such as y416 to
    // y416, because something has to copy the rows into the buffer.
    if (!reorder || format != road.convertTo) {
        if (Plexar_Convert(from, int32_t(fromStep),
                           Plexar_QUONPixelFormatToPlexarPixelFormat(format), to, int32_t(toStep),
                           Plexar_QUONPixelFormatToPlexarPixelFormat(road.convertTo),
                           int32_t(width), int32_t(height), 4) != 0)
            return false;
        // From here the reordering reads what the conversion has just written.
        from = to;
        fromStep = toStep;
    }
    if (reorder)
        for (ptrdiff_t y = 0; y < ptrdiff_t(height); ++y)
            reorder(from + fromStep * y, to + toStep * y, width);
    return true;
}

} // namespace

// The order of the tests matters: subsampled formats are settled before the later ones, which take
// full chroma for granted. An empty road means that the format can't be encoded.
SourceRoad FindSourceRoad(const PixelFormat& format) {
    const int bits = GetPixelFormatBitDepth(format);
    if (bits == 0 || format.IsPlanar())
        return {};
    if (format.Chroma() == ChromaSampling::Half422) {
        if (bits == 8)
            return {(format.properties & kLumaFirst) ? kYuvs : k2vuy, {}, 0};
        if (bits == 10 && format.IsYCbCr() && !format.IsFloat() &&
            format.Alpha() == AlphaType::None)
            return {kV210, {}, 0};
        return {};
    }
    if (format.Chroma() != ChromaSampling::Full)
        return {};
    if (bits == 10 && format.Alpha() == AlphaType::None)
        return {kR10k, {}, 0};
    if (format.IsYCbCr() && bits <= 16)
        return {kY416, WithMatrixOf(format, kPixelFormat_y416, kPixelFormat_y417), 8};
    if (format.IsYCbCr() && bits == 32)
        return {kR4fl, WithMatrixOf(format, kPixelFormat_VUya, kPixelFormat_vUYa), 16};
    // RGB of 8 or 32 bits matches no test and ends with the empty road.
    if (!format.IsYCbCr() && bits == 16)
        return {kB64a, kPixelFormat_BgrA, 8};
    return {};
}

const uint8_t* SourceBuffer::Fill(const SourceRoad& road, const PixelFormat& format,
                                  const void* pixels, int rowBytes, uint32_t width,
                                  uint32_t height) {
    // Has to be size_t from the start: 16 bytes by 65535 by 65535 is about 69 billion, too much
    // for 32 bits.
    const size_t targetRowBytes = size_t(road.bytesPerPixel) * width;
    const size_t size = targetRowBytes * height;
    // The buffer grows but never shrinks, so frames of a steady size allocate once. Old contents
    // don't matter, as the rows in use are written anew.
    if (!mPixels || mPixels->Size() < size)
        mPixels = RecycledMemory::Create(size);
    auto* const target = reinterpret_cast<uint8_t*>(mPixels->Data());
    if (!target)
        return nullptr;

    const auto convert = [&](int first, int rows) {
        return ConvertRows(
            road, format, static_cast<const uint8_t*>(pixels) + rowBytes * ptrdiff_t(first),
            rowBytes, target + targetRowBytes * size_t(first), width, uint32_t(rows));
    };
    return Framework::ConvertInPieces(targetRowBytes, int(height), convert) ? target : nullptr;
}

} // namespace Wendrix::ProRes
