// The vector converters, written once for every width of vector. The including file defines, for
// its instruction set:
//     Vector    bytes, one for each pixel of a group, or signed 16-bit words for half of them; sums
//               of words wrap
//     Words     two of these. Instructions interleave and pack within 128 bits, so "low" has the
//               first eight pixels of every sixteen and "high" the others
//     kGroup    pixels that are converted at a time
//     kNarrower the converters for what is left of a row
// and the functions on them that are called below. SortHalves and SortQuarters take vectors of
// which each has every second or fourth 128 bits, and put these into the order of memory.
//
// Everything here is private to the including file: one of them is made for wider vectors, and the
// linker must not lend its copies to the others.
#pragma once

namespace JexJPEG::Impl {

namespace {

Words Splat(int32_t value) {
    return {SplatWords(value), SplatWords(value)};
}

Words operator+(Words a, Words b) {
    return {a.low + b.low, a.high + b.high};
}

Words operator-(Words a, Words b) {
    return {a.low - b.low, a.high - b.high};
}

Words operator&(Words a, Words b) {
    return {a.low & b.low, a.high & b.high};
}

// All ones where it is so.
Words operator>(Words a, Words b) {
    return {a.low > b.low, a.high > b.high};
}

template<int Bits>
Words ShiftLeft(Words a) {
    return {ShiftLeft<Bits>(a.low), ShiftLeft<Bits>(a.high)};
}

template<int Bits>
Words ShiftRight(Words a) {
    return {ShiftRight<Bits>(a.low), ShiftRight<Bits>(a.high)};
}

template<int Bits>
Words ShiftRightUnsigned(Words a) {
    return {ShiftRightUnsigned<Bits>(a.low), ShiftRightUnsigned<Bits>(a.high)};
}

Words MultiplyLow(Words a, Words b) {
    return {MultiplyLow(a.low, b.low), MultiplyLow(a.high, b.high)};
}

Words Widen(Vector samples) {
    return {InterleaveLow8(samples, SplatWords(0)), InterleaveHigh8(samples, SplatWords(0))};
}

Vector Pack(Words a) {
    return PackWords(a.low, a.high);
}

// 32-bit sums of products, in the order in which Descale packs them.
struct Sums {
    Vector sums[4];
};

Sums Multiply(Words a, int16_t factorA, Words b, int16_t factorB) {
    const Vector factors = InterleaveLow16(SplatWords(factorA), SplatWords(factorB));
    return {{MultiplyPairs(InterleaveLow16(a.low, b.low), factors),
             MultiplyPairs(InterleaveHigh16(a.low, b.low), factors),
             MultiplyPairs(InterleaveLow16(a.high, b.high), factors),
             MultiplyPairs(InterleaveHigh16(a.high, b.high), factors)}};
}

Sums operator+(const Sums& a, const Sums& b) {
    return {{Add32(a.sums[0], b.sums[0]), Add32(a.sums[1], b.sums[1]), Add32(a.sums[2], b.sums[2]),
             Add32(a.sums[3], b.sums[3])}};
}

template<int Bits>
Words Descale(const Sums& a, int32_t offset) {
    const auto descale = [offset](Vector sums) {
        return ShiftRight32<Bits>(Add32(sums, Splat32(offset)));
    };
    return {Pack32(descale(a.sums[0]), descale(a.sums[1])),
            Pack32(descale(a.sums[2]), descale(a.sums[3]))};
}

// A group's samples: its colours, and last the fill byte where the first plane receives that.
using Samples = Vector[4];
constexpr int kFill = 3;

// Writes groups into planes whose samples stand side by side.
class PlanarOutput {
public:
    PlanarOutput(const RowConversion& rows, int colorCount)
        : mPlanes(rows.planes->planes), mColorCount(colorCount), mHasFill(rows.fillFirstPlane) {}

    void Write(int64_t at, const Samples& samples) const {
        if (mHasFill)
            Store(mPlanes[0] + at, samples[kFill]);
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i)
            if (i < mColorCount)
                Store(mPlanes[mHasFill + i] + at, samples[i]);
    }

private:
    uint8_t* const* mPlanes;
    int mColorCount;
    bool mHasFill;
};

// Writes groups into planes with any column step. Where the caller's four planes fill four-byte
// pixels these are stored whole, and a plane that isn't written keeps its samples; otherwise the
// bytes between belong to someone else.
class InterleavedOutput {
public:
    InterleavedOutput(const RowConversion& rows, int colorCount)
        : mPlanes(rows.planes->planes), mColumnStep(rows.planes->columnStep),
          mPlaneCount(colorCount + rows.fillFirstPlane) {
        for (int plane = 0; plane < 4; ++plane)
            mSampleOf[plane] = (plane + (rows.fillFirstPlane ? kFill : 0)) % 4;
        if (mColumnStep == 4 && rows.planes->planeCount == 4)
            FindPixels();
    }

    void Write(int64_t at, const Samples& samples) const {
        const auto& [s0, s1, s2, s3] = samples;
        if (mIsBackwards)
            return WritePixels(mFirst + at, s2, s1, s0, s3);
        // Dynamic indexes are for this copy, so that the samples above stay in registers.
        const Vector stored[4] = {s0, s1, s2, s3};
        if (mFillsPixels)
            WritePixels(mFirst + at, stored[mSampleAt[0]], stored[mSampleAt[1]],
                        stored[mSampleAt[2]], stored[mSampleAt[3]]);
        else
            WritePlanes(at, stored);
    }

private:
    void FindPixels() {
        mFirst = std::min(std::min(mPlanes[0], mPlanes[1]), std::min(mPlanes[2], mPlanes[3]));
        uint32_t found = 0, written = 0; // sets of a pixel's bytes, as masks
        for (int plane = 0; plane < 4; ++plane) {
            const auto position = uintptr_t(mPlanes[plane]) - uintptr_t(mFirst);
            if (position < 4) {
                mSampleAt[position] = mSampleOf[plane];
                found |= 0xFFu << 8 * position;
                written |= plane < mPlaneCount ? 0xFFu << 8 * position : 0;
            }
        }
        mFillsPixels = found == UINT32_MAX;
        mWritesAll = written == UINT32_MAX;
        mWritten = Splat32(int32_t(written));
        mIsBackwards = mFillsPixels && mSampleAt[0] == 2 && mSampleAt[1] == 1 && mSampleAt[2] == 0;
    }

    // The time goes into the stores, so neighbouring bytes share them.
    void WritePlanes(int64_t at, const Samples& samples) const {
        for (int i = 0; i < mPlaneCount; ++i) {
            uint8_t* const plane = mPlanes[i];
            uint8_t* const next = i + 1 < mPlaneCount ? mPlanes[i + 1] : nullptr;
            const Vector sample = samples[mSampleOf[i]];
            if (next == plane + 1)
                WritePairs(plane + at, sample, samples[mSampleOf[++i]]);
            else if (next && next + 1 == plane)
                WritePairs(next + at, samples[mSampleOf[++i]], sample);
            else
                WriteBytes(plane + at, sample);
        }
    }

    void WriteBytes(uint8_t* to, Vector samples) const {
        uint8_t bytes[kGroup];
        Store(bytes, samples);
        for (int i = 0; i < kGroup; ++i)
            to[i * mColumnStep] = bytes[i];
    }

    void WritePairs(uint8_t* to, Vector first, Vector second) const {
        Vector pairs[2] = {InterleaveLow8(first, second), InterleaveHigh8(first, second)};
        SortHalves(pairs);
        uint8_t bytes[2 * kGroup];
        Store(bytes, pairs[0]);
        Store(bytes + kGroup, pairs[1]);
        for (int i = 0; i < kGroup; ++i)
            std::memcpy(to + i * mColumnStep, bytes + 2 * i, 2);
    }

    [[gnu::always_inline]] void WritePixels(uint8_t* to, Vector s0, Vector s1, Vector s2,
                                            Vector s3) const {
        const Vector low01 = InterleaveLow8(s0, s1), high01 = InterleaveHigh8(s0, s1);
        const Vector low23 = InterleaveLow8(s2, s3), high23 = InterleaveHigh8(s2, s3);
        Vector pixels[4] = {InterleaveLow16(low01, low23), InterleaveHigh16(low01, low23),
                            InterleaveLow16(high01, high23), InterleaveHigh16(high01, high23)};
        SortQuarters(pixels);
        for (int i = 0; i < 4; ++i, to += kGroup)
            Store(to, mWritesAll ? pixels[i] : Load(to) ^ ((Load(to) ^ pixels[i]) & mWritten));
    }

    uint8_t* const* mPlanes;
    int64_t mColumnStep;
    int mPlaneCount;
    int mSampleOf[4]; // by plane

    // Of four-byte pixels.
    uint8_t* mFirst = nullptr;
    int mSampleAt[4] = {}; // by byte
    bool mFillsPixels = false, mWritesAll = false;
    bool mIsBackwards = false; // the first three colours from the third byte down, as most have it
    Vector mWritten;
};

// One row of the components.
struct SourceRow {
    const int16_t* components[4] = {};
    int componentCount;
    bool hasHalvedChroma; // one sample for two pixels

    SourceRow(const RowConversion& rows, int64_t row)
        : componentCount(rows.componentCount), hasHalvedChroma(rows.chromaColumns == 2) {
        for (int i = 0; i < 4; ++i)
            if (rows.components[i])
                components[i] = rows.Row(i, row);
    }
};

// What one group becomes: its row, its place there, samples by plane.
using GroupConverter = void (*)(const SourceRow& row, int32_t at, Samples& samples);

template<class Output, GroupConverter kConvert>
void ConvertGroups(const RowConversion& rows, int32_t count, int colorCount) {
    const Output output(rows, colorCount);
    const int64_t columnStep = rows.planes->columnStep, rowStep = rows.planes->rowStep;
    const Vector zero = SplatWords(0), fill = SplatWords(rows.fillByte * 0x101);
    for (int64_t row = 0; row < rows.rows; ++row) {
        const int64_t at = (rows.firstRow + row) * rowStep + rows.firstColumn * columnStep;
        const SourceRow source(rows, row);
        for (int32_t i = 0; i < count; i += kGroup) {
            Samples samples = {zero, zero, zero, fill};
            kConvert(source, i, samples);
            output.Write(at + i * columnStep, samples);
        }
    }
}

// Whole groups here, the rest of every row with the next narrower converter. As many colours as
// there are components when kColorCount is 0.
template<int kColorCount, GroupConverter kConvert, RowConverter RowConverterTable::*kEntry>
void ConvertRows(const RowConversion& rows) {
    const int colorCount = kColorCount > 0 ? kColorCount : rows.componentCount;
    const int32_t vectorCount = std::max(rows.count, 0) / kGroup * kGroup;
    if (rows.planes->columnStep == 1)
        ConvertGroups<PlanarOutput, kConvert>(rows, vectorCount, colorCount);
    else
        ConvertGroups<InterleavedOutput, kConvert>(rows, vectorCount, colorCount);
    if (vectorCount < rows.count)
        (kNarrower.*kEntry)(rows.From(vectorCount));
}

// A vector of words in the order of memory becomes each of them twice.
Words Duplicate(Vector words) {
    return {InterleaveLow16(words, words), InterleaveHigh16(words, words)};
}

[[gnu::always_inline]] inline Words LoadComponent(const SourceRow& row, int component, int32_t at) {
    const int16_t* samples = row.components[component];
    return row.hasHalvedChroma && RowConversion::IsChroma(component)
               ? Duplicate(Load(samples + at / 2))
               : LoadWords(samples + at);
}

[[gnu::always_inline]] inline Vector LoadSamples(const SourceRow& row, int component, int32_t at) {
    return Pack(ShiftRight<3>(LoadComponent(row, component, at) + Splat(1027)));
}

// Chroma within half a sample of neutral counts as none.
Vector DropFaintChroma(Vector chroma) {
    return chroma & (Magnitude(chroma) > SplatWords(4));
}

Words DropFaintChroma(Words chroma) {
    return {DropFaintChroma(chroma.low), DropFaintChroma(chroma.high)};
}

// What chroma adds to the luma of each colour.
template<class Value>
struct ColorShifts {
    Value red, green, blue;
};

ColorShifts<Vector> ShiftsFromChroma(Vector cb, Vector cr) {
    cb = ShiftLeft<3>(DropFaintChroma(cb)), cr = ShiftLeft<3>(DropFaintChroma(cr));
    return {cr + MultiplyHigh(cr, SplatWords(26345)),       // 1.402
            MultiplyHigh(cr, SplatWords(18734)) - cr -      // 0.71414
                MultiplyHigh(cb, SplatWords(22554)),        // 0.34414
            cb + cb - MultiplyHigh(cb, SplatWords(14942))}; // 1.772
}

// Halved chroma is widened last, so that half of the work is enough.
[[gnu::always_inline]] inline ColorShifts<Words> LoadColorShifts(const SourceRow& row, int32_t at) {
    const int16_t *cb = row.components[1], *cr = row.components[2];
    if (row.hasHalvedChroma) {
        const ColorShifts<Vector> half = ShiftsFromChroma(Load(cb + at / 2), Load(cr + at / 2));
        return {Duplicate(half.red), Duplicate(half.green), Duplicate(half.blue)};
    }
    const Words allCb = LoadWords(cb + at), allCr = LoadWords(cr + at);
    const ColorShifts<Vector> low = ShiftsFromChroma(allCb.low, allCr.low);
    const ColorShifts<Vector> high = ShiftsFromChroma(allCb.high, allCr.high);
    return {{low.red, high.red}, {low.green, high.green}, {low.blue, high.blue}};
}

// One colour with 6 fraction bits and a half for rounding. Below one whole sample it counts as 0.
Vector Round(Words wide) {
    return Pack(ShiftRightUnsigned<6>(wide) & (wide > Splat(63 + 32)));
}

[[gnu::always_inline]] inline void RGBFromYCbCr(const SourceRow& row, int32_t at, Samples& rgb) {
    const Words luma = ShiftLeft<3>(LoadWords(row.components[0] + at)) + Splat(8192 + 32);
    const ColorShifts<Words> shifts = LoadColorShifts(row, at);
    rgb[0] = Round(luma + shifts.red);
    rgb[1] = Round(luma + shifts.green);
    rgb[2] = Round(luma + shifts.blue);
}

// color * black / 255, rounded down. The product has all 16 bits.
Vector Darken(Words color, Words black) {
    const Words product = MultiplyLow(color, black);
    return Pack(ShiftRightUnsigned<8>(product + Splat(1) + ShiftRightUnsigned<8>(product)));
}

void RGBFromCMYK(const SourceRow& row, int32_t at, Samples& rgb) {
    const Words black = Widen(LoadSamples(row, 3, at));
    for (int i = 0; i < 3; ++i)
        rgb[i] = Darken(Widen(LoadSamples(row, i, at)), black);
}

// What an ink leaves of white. Its value in eighths is "whole" and the sum's 16 fraction bits; it
// rounds as the scalar form does, where both ends take one step more.
Words RemainderOfInk(Words whole, const Sums& fraction, int32_t offset) {
    const Words floor = whole + Descale<16>(fraction, offset);
    const Words ceiling = whole + Descale<16>(fraction, offset + 65535);
    const Words ink = ShiftRight<3>(ceiling + Splat(3)) & (floor > Splat(7));
    return (Splat(255) - ink) & (Splat(254 * 8 + 1) > ceiling);
}

void RGBFromYCCK(const SourceRow& row, int32_t at, Samples& rgb) {
    const Words luma = LoadWords(row.components[0] + at) + Splat(1024);
    const Words cb = DropFaintChroma(LoadComponent(row, 1, at));
    const Words cr = DropFaintChroma(LoadComponent(row, 2, at));
    const Words black = Widen(LoadSamples(row, 3, at));
    rgb[0] = Darken(RemainderOfInk(luma + cr, Multiply(cb, 0, cr, 26345), 0), black);
    rgb[1] = Darken(RemainderOfInk(luma - cr, Multiply(cb, -22554, cr, 18734), -768), black);
    rgb[2] = Darken(RemainderOfInk(luma + cb + cb, Multiply(cb, -14942, cr, 0), 0), black);
}

void YCbCrFromRGB(Samples& colors) {
    const Words red = Widen(colors[0]), green = Widen(colors[1]), blue = Widen(colors[2]);
    for (int i = 0; i < 3; ++i) {
        const ColorWeights& weights = kYCbCrWeights[i];
        const Sums sums = Multiply(red, weights.red, green, weights.green) +
                          Multiply(blue, weights.blue, blue, 0);
        colors[i] = Pack(Descale<15>(sums, weights.offset));
    }
}

void CopyFirstComponent(const SourceRow& row, int32_t at, Samples& samples) {
    samples[0] = LoadSamples(row, 0, at);
}

[[gnu::always_inline]] inline void CopyComponents(const SourceRow& row, int32_t at,
                                                  Samples& samples) {
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i)
        if (i < row.componentCount)
            samples[i] = LoadSamples(row, i, at);
}

void RGBFromGrey(const SourceRow& row, int32_t at, Samples& rgb) {
    rgb[0] = rgb[1] = rgb[2] = LoadSamples(row, 0, at);
}

void CMYKFromYCCK(const SourceRow& row, int32_t at, Samples& inks) {
    RGBFromYCbCr(row, at, inks);
    for (int i = 0; i < 3; ++i)
        inks[i] = inks[i] ^ SplatWords(-1);
    inks[3] = LoadSamples(row, 3, at);
}

void YCbCrFromGrey(const SourceRow& row, int32_t at, Samples& samples) {
    samples[0] = LoadSamples(row, 0, at);
    samples[1] = samples[2] = SplatWords(0x8080);
}

// By way of red, green and blue.
template<GroupConverter kToRGB>
void YCbCrFrom(const SourceRow& row, int32_t at, Samples& samples) {
    kToRGB(row, at, samples);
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
