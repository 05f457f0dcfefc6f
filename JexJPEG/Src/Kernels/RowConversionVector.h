// The vector converters, written once for every width of vector. The including file defines, for
// its instruction set:
//     Samples sixteen bytes, one for each pixel of a group
//     Words   sixteen signed 16-bit words; their sums wrap
//     Sums    sixteen 32-bit sums of products
// and the functions on them that are called below.
//
// Everything here is private to the including file: one of them is made for wider vectors, and the
// linker must not lend its copies to the others.
#pragma once

namespace JexJPEG::Impl {

namespace {

constexpr int32_t kGroup = 16; // pixels that are converted at a time

void Store(uint8_t* to, Samples samples) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), samples);
}

// Writes groups into planes whose samples stand side by side.
struct PlanarOutput {
    uint8_t* const* planes;
    int planeCount;

    PlanarOutput(const JexJPEGPlaneLayout& layout, int count)
        : planes(layout.planes), planeCount(count) {}

    void Write(int64_t at, const Samples* samples) const {
        for (int i = 0; i < planeCount; ++i)
            Store(planes[i] + at, samples[i]);
    }
};

// Writes groups into planes with any column step. Four planes that fill four-byte pixels are stored
// whole; otherwise the bytes between belong to someone else.
class InterleavedOutput {
public:
    InterleavedOutput(const JexJPEGPlaneLayout& layout, int count)
        : mPlanes(layout.planes), mColumnStep(layout.columnStep), mPlaneCount(count) {
        if (mColumnStep != 4 || mPlaneCount != 4)
            return;
        mFirst = *std::min_element(mPlanes, mPlanes + 4);
        int found = 0;
        for (int i = 0; i < 4; ++i) {
            const auto position = uintptr_t(mPlanes[i] - mFirst);
            if (position < 4) {
                mPlaneAt[position] = i;
                found |= 1 << position;
            }
        }
        mFillsPixels = found == 15;
    }

    void Write(int64_t at, const Samples* samples) const {
        if (mFillsPixels)
            return WritePixels(mFirst + at, samples);
        // The time goes into the stores, so neighbouring bytes share them.
        for (int i = 0; i < mPlaneCount; ++i) {
            uint8_t* const plane = mPlanes[i];
            uint8_t* const next = i + 1 < mPlaneCount ? mPlanes[i + 1] : nullptr;
            if (next == plane + 1) {
                WritePairs(plane + at, samples[i], samples[i + 1]);
                ++i;
            } else if (next && next + 1 == plane) {
                WritePairs(next + at, samples[i + 1], samples[i]);
                ++i;
            } else {
                WriteBytes(plane + at, samples[i]);
            }
        }
    }

private:
    void WriteBytes(uint8_t* to, Samples samples) const {
        uint8_t bytes[kGroup];
        Store(bytes, samples);
        for (int i = 0; i < kGroup; ++i)
            to[i * mColumnStep] = bytes[i];
    }

    void WritePairs(uint8_t* to, Samples first, Samples second) const {
        uint8_t bytes[2 * kGroup];
        Store(bytes, _mm_unpacklo_epi8(first, second));
        Store(bytes + kGroup, _mm_unpackhi_epi8(first, second));
        for (int i = 0; i < kGroup; ++i)
            std::memcpy(to + i * mColumnStep, bytes + 2 * i, 2);
    }

    void WritePixels(uint8_t* to, const Samples* samples) const {
        const Samples s0 = samples[mPlaneAt[0]], s1 = samples[mPlaneAt[1]];
        const Samples s2 = samples[mPlaneAt[2]], s3 = samples[mPlaneAt[3]];
        const __m128i low01 = _mm_unpacklo_epi8(s0, s1), high01 = _mm_unpackhi_epi8(s0, s1);
        const __m128i low23 = _mm_unpacklo_epi8(s2, s3), high23 = _mm_unpackhi_epi8(s2, s3);
        Store(to, _mm_unpacklo_epi16(low01, low23));
        Store(to + 16, _mm_unpackhi_epi16(low01, low23));
        Store(to + 32, _mm_unpacklo_epi16(high01, high23));
        Store(to + 48, _mm_unpackhi_epi16(high01, high23));
    }

    uint8_t* const* mPlanes;
    int64_t mColumnStep;
    int mPlaneCount;
    uint8_t* mFirst = nullptr;
    int mPlaneAt[4] = {}; // which plane has a pixel's first, second, ... byte
    bool mFillsPixels = false;
};

// What one group becomes: rows, its position in the components, samples by plane.
using GroupConverter = void (*)(const RowConversion& rows, ptrdiff_t at, Samples* samples);

template<class Output, GroupConverter kConvert>
void ConvertGroups(const RowConversion& rows, int32_t count, int colorCount) {
    const JexJPEGPlaneLayout& layout = *rows.planes;
    const int first = rows.fillFirstPlane;
    const Output output(layout, colorCount + first);
    const int64_t columnStep = layout.columnStep;
    Samples samples[4] = {_mm_set1_epi8(char(rows.fillByte))};
    for (int64_t row = 0; row < rows.rows; ++row) {
        const int64_t at = (rows.firstRow + row) * layout.rowStep + rows.firstColumn * columnStep;
        for (int32_t i = 0; i < count; i += kGroup) {
            kConvert(rows, row * rows.step + i, samples + first);
            output.Write(at + i * columnStep, samples);
        }
    }
}

// Whole groups here, the rest of every row with the scalar converter. As many colours as there are
// components when kColorCount is 0.
template<int kColorCount, GroupConverter kConvert, RowConverter RowConverterTable::*kScalar>
void ConvertRows(const RowConversion& rows) {
    const int colorCount = kColorCount > 0 ? kColorCount : rows.componentCount;
    const int32_t vectorCount = std::max(rows.count, 0) / kGroup * kGroup;
    if (rows.planes->columnStep == 1)
        ConvertGroups<PlanarOutput, kConvert>(rows, vectorCount, colorCount);
    else
        ConvertGroups<InterleavedOutput, kConvert>(rows, vectorCount, colorCount);
    if (vectorCount == rows.count)
        return;
    RowConversion rest = rows;
    for (const int16_t*& component : rest.components)
        if (component)
            component += vectorCount;
    rest.firstColumn += uint32_t(vectorCount);
    rest.count -= vectorCount;
    (kRowConvertersScalar.*kScalar)(rest);
}

Samples LoadSamples(const int16_t* component) {
    return Pack(ShiftRight<3>(Load(component) + Splat(1027)));
}

// Chroma within half a sample of neutral counts as none.
Words LoadChroma(const int16_t* component) {
    const Words chroma = Load(component);
    return chroma & ((chroma > Splat(4)) | (Splat(-4) > chroma));
}

// One colour with 6 fraction bits. Below one whole sample it counts as 0.
Samples Round(Words wide) {
    return Pack(ShiftRightUnsigned<6>(wide + Splat(32)) & (wide > Splat(63)));
}

void RGBFromYCbCr(const RowConversion& rows, ptrdiff_t at, Samples* rgb) {
    const Words luma = ShiftLeft<3>(Load(rows.components[0] + at)) + Splat(8192);
    const Words cb = ShiftLeft<3>(LoadChroma(rows.components[1] + at));
    const Words cr = ShiftLeft<3>(LoadChroma(rows.components[2] + at));
    rgb[0] = Round(luma + cr + MultiplyHigh(cr, Splat(26345)));      // 1.402
    rgb[1] = Round(luma - cr + MultiplyHigh(cr, Splat(18734)) -      // 0.71414
                   MultiplyHigh(cb, Splat(22554)));                  // 0.34414
    rgb[2] = Round(luma + cb + cb - MultiplyHigh(cb, Splat(14942))); // 1.772
}

// color * black / 255, rounded down. The product has all 16 bits.
Samples Darken(Words color, Words black) {
    const Words product = MultiplyLow(color, black);
    return Pack(ShiftRightUnsigned<8>(product + Splat(1) + ShiftRightUnsigned<8>(product)));
}

void RGBFromCMYK(const RowConversion& rows, ptrdiff_t at, Samples* rgb) {
    const Words black = Widen(LoadSamples(rows.components[3] + at));
    for (int i = 0; i < 3; ++i)
        rgb[i] = Darken(Widen(LoadSamples(rows.components[i] + at)), black);
}

// What an ink leaves of white. Its value in eighths is "whole" and the sum's 16 fraction bits; it
// rounds as the scalar form does, where both ends take one step more.
Words RemainderOfInk(Words whole, const Sums& fraction, int32_t offset) {
    const Words floor = whole + Descale<16>(fraction, offset);
    const Words ceiling = whole + Descale<16>(fraction, offset + 65535);
    const Words ink = ShiftRight<3>(ceiling + Splat(3)) & (floor > Splat(7));
    return (Splat(255) - ink) & (Splat(254 * 8 + 1) > ceiling);
}

void RGBFromYCCK(const RowConversion& rows, ptrdiff_t at, Samples* rgb) {
    const Words luma = Load(rows.components[0] + at) + Splat(1024);
    const Words cb = LoadChroma(rows.components[1] + at), cr = LoadChroma(rows.components[2] + at);
    const Words black = Widen(LoadSamples(rows.components[3] + at));
    rgb[0] = Darken(RemainderOfInk(luma + cr, Multiply(cb, 0, cr, 26345), 0), black);
    rgb[1] = Darken(RemainderOfInk(luma - cr, Multiply(cb, -22554, cr, 18734), -768), black);
    rgb[2] = Darken(RemainderOfInk(luma + cb + cb, Multiply(cb, -14942, cr, 0), 0), black);
}

void YCbCrFromRGB(Samples* colors) {
    const Words red = Widen(colors[0]), green = Widen(colors[1]), blue = Widen(colors[2]);
    for (int i = 0; i < 3; ++i) {
        const ColorWeights& weights = kYCbCrWeights[i];
        const Sums sums = Multiply(red, weights.red, green, weights.green) +
                          Multiply(blue, weights.blue, blue, 0);
        colors[i] = Pack(Descale<15>(sums, weights.offset));
    }
}

void CopyFirstComponent(const RowConversion& rows, ptrdiff_t at, Samples* samples) {
    samples[0] = LoadSamples(rows.components[0] + at);
}

void CopyComponents(const RowConversion& rows, ptrdiff_t at, Samples* samples) {
    for (int i = 0; i < rows.componentCount; ++i)
        samples[i] = LoadSamples(rows.components[i] + at);
}

void RGBFromGrey(const RowConversion& rows, ptrdiff_t at, Samples* rgb) {
    rgb[0] = rgb[1] = rgb[2] = LoadSamples(rows.components[0] + at);
}

void CMYKFromYCCK(const RowConversion& rows, ptrdiff_t at, Samples* inks) {
    RGBFromYCbCr(rows, at, inks);
    for (int i = 0; i < 3; ++i)
        inks[i] = _mm_xor_si128(inks[i], _mm_set1_epi8(-1));
    inks[3] = LoadSamples(rows.components[3] + at);
}

void YCbCrFromGrey(const RowConversion& rows, ptrdiff_t at, Samples* samples) {
    samples[0] = LoadSamples(rows.components[0] + at);
    samples[1] = samples[2] = _mm_set1_epi8(-128);
}

// By way of red, green and blue.
template<GroupConverter kToRGB>
void YCbCrFrom(const RowConversion& rows, ptrdiff_t at, Samples* samples) {
    kToRGB(rows, at, samples);
    YCbCrFromRGB(samples);
}

using Table = RowConverterTable;
constexpr Table kVectorConverters = {
    .native = ConvertRows<0, CopyComponents, &Table::native>,
    .firstComponent = ConvertRows<1, CopyFirstComponent, &Table::firstComponent>,
    .greyToRGB = ConvertRows<3, RGBFromGrey, &Table::greyToRGB>,
    .yCbCrToRGB = ConvertRows<3, RGBFromYCbCr, &Table::yCbCrToRGB>,
    .cmykToRGB = ConvertRows<3, RGBFromCMYK, &Table::cmykToRGB>,
    .ycckToRGB = ConvertRows<3, RGBFromYCCK, &Table::ycckToRGB>,
    .ycckToCMYK = ConvertRows<4, CMYKFromYCCK, &Table::ycckToCMYK>,
    .greyToYCbCr = ConvertRows<3, YCbCrFromGrey, &Table::greyToYCbCr>,
    .rgbToYCbCr = ConvertRows<3, YCbCrFrom<CopyComponents>, &Table::rgbToYCbCr>,
    .cmykToYCbCr = ConvertRows<3, YCbCrFrom<RGBFromCMYK>, &Table::cmykToYCbCr>,
    .ycckToYCbCr = ConvertRows<3, YCbCrFrom<RGBFromYCCK>, &Table::ycckToYCbCr>,
};

} // namespace

} // namespace JexJPEG::Impl
