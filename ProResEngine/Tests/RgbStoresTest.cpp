/*
 * Checks the code that turns decoded YCbCr into RGB pixels, both from the blocks of a macroblock
 * and from rows of 16-bit pairs. A scalar converter computes each pixel, the packer of the layout
 * turns it into bytes, and the result must equal the kernels' output to the bit. The converter
 * therefore repeats the float steps of the kernels, including a different order of additions for
 * blocks and for rows. Literal colours and coefficients are tested too, and so is independence
 * from the caller's rounding mode.
 */
#include "Stores/RgbStores.h"

#include "GuardedPicture.h"
#include "KernelForms.h"
#include "ReferenceBlocks.h"
#include "Syntax/PixelFormats.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>
#include <vector>
#include <xmmintrin.h>

using namespace ProResDecoder;

namespace {

struct Rgb {
    int32_t red;
    int32_t green;
    int32_t blue;
};
using PixelBytes = std::vector<uint8_t>;

PixelBytes LittleEndian(uint32_t word) {
    return {uint8_t(word), uint8_t(word >> 8), uint8_t(word >> 16), uint8_t(word >> 24)};
}
PixelBytes BigEndian(uint32_t word) {
    return {uint8_t(word >> 24), uint8_t(word >> 16), uint8_t(word >> 8), uint8_t(word)};
}
// Channels must already be within 10 bits, since nothing is masked. The shift by the unused bits
// comes after the cast: red 1023 is 0x3FF00000 as a signed value, and two more places would run
// into the sign bit.
uint32_t Word(Rgb rgb, int32_t unusedLowBits) {
    return uint32_t(rgb.red << 20 | rgb.green << 10 | rgb.blue) << unusedLowBits;
}

// One output format, with or without alpha. `bits` is the depth of a colour channel and decides
// the other sizes; `pixel` packs channels of that depth into the bytes expected in memory.
struct Layout {
    const char* name;
    uint32_t format;
    bool hasAlpha;
    RgbKernels RgbStores::*kernels;
    int32_t bits;
    PixelBytes (*pixel)(Rgb rgb, int32_t alpha);

    // Both 8-bit and 10-bit layouts take 4 bytes, the latter by packing three channels into one
    // word.
    int32_t BytesPerPixel() const { return bits == 16 ? 8 : 4; }
    int32_t AlphaBytes() const { return bits == 16 ? 2 : 1; }
    int32_t White() const { return (1 << bits) - 1; }
};

PixelBytes Argb(Rgb rgb, int32_t alpha) {
    return {uint8_t(alpha), uint8_t(rgb.red), uint8_t(rgb.green), uint8_t(rgb.blue)};
}
PixelBytes Bgra(Rgb rgb, int32_t alpha) {
    return {uint8_t(rgb.blue), uint8_t(rgb.green), uint8_t(rgb.red), uint8_t(alpha)};
}
// Alpha and colours are written big-endian, although `AlphaSample` reads the alpha plane as
// little-endian: plane bytes 12 34 come out as 34 12.
PixelBytes B64a(Rgb rgb, int32_t alpha) {
    return {uint8_t(alpha >> 8),     uint8_t(alpha),     uint8_t(rgb.red >> 8),  uint8_t(rgb.red),
            uint8_t(rgb.green >> 8), uint8_t(rgb.green), uint8_t(rgb.blue >> 8), uint8_t(rgb.blue)};
}
// The 10-bit packers take an alpha only to fit the function pointer in `Layout`, and ignore it.
PixelBytes R10k(Rgb rgb, int32_t) {
    return BigEndian(Word(rgb, 2));
}
PixelBytes R210(Rgb rgb, int32_t) {
    return BigEndian(Word(rgb, 0));
}
PixelBytes N302(Rgb rgb, int32_t) {
    return LittleEndian(Word(rgb, 2));
}

// Formats that can carry alpha appear twice, because a store without alpha is a separate kernel
// that must write full opacity.
constexpr Layout kLayouts[] = {
    {"ARGB with alpha", ProResPixelFormat::kArgb8, true, &RgbStores::argbAlpha, 8, Argb},
    {"ARGB", ProResPixelFormat::kArgb8, false, &RgbStores::argb, 8, Argb},
    {"BGRA with alpha", ProResPixelFormat::kBGRA, true, &RgbStores::bgraAlpha, 8, Bgra},
    {"BGRA", ProResPixelFormat::kBGRA, false, &RgbStores::bgra, 8, Bgra},
    {"b64a with alpha", ProResPixelFormat::kB64a, true, &RgbStores::b64aAlpha, 16, B64a},
    {"b64a", ProResPixelFormat::kB64a, false, &RgbStores::b64a, 16, B64a},
    {"R10k", ProResPixelFormat::kR10k, false, &RgbStores::r10k, 10, R10k},
    {"r210", ProResPixelFormat::kR210, false, &RgbStores::r210, 10, R210},
    {"n302", ProResPixelFormat::kN302, false, &RgbStores::n302, 10, N302},
};

// One pixel, in the single-precision steps that the result depends on.
class ReferenceConverter {
public:
    // `steps` are a sample's in a step of 8 bits.
    ReferenceConverter(uint32_t matrix, const Layout& layout, double steps, const uint8_t* table)
        : mWhite(layout.bits == 8 && table ? 4095 : layout.White()), mTable(table) {
        const double kr = matrix == 1 ? 0.2126 : matrix == 9 ? 0.2627 : 0.299;
        const double kb = matrix == 1 ? 0.0722 : matrix == 9 ? 0.0593 : 0.114;
        const double kg = 1 - kr - kb, chroma = mWhite / (224 * steps);
        // Factors are worked out in double and narrowed once. For 8-bit output from 13-bit
        // samples, where `steps` is 32, luma's is 255 / (219 * 32) = 0.036387.
        mLuma = float(mWhite / (219 * steps));
        mRedOfCr = float(2 * (1 - kr) * chroma);
        mGreenOfCr = float(-2 * (1 - kr) * kr / kg * chroma);
        mGreenOfCb = float(-2 * (1 - kb) * kb / kg * chroma);
        mBlueOfCb = float(2 * (1 - kb) * chroma);
    }

    // A macroblock's; `y` is 0 for black.
    Rgb FromSamples(int32_t y, int32_t cb, int32_t cr) const {
        const float luma = float(y) * mLuma, u = float(cb), v = float(cr);
        // Green adds Cb to luma first and Cr last, whereas `FromRow` adds the two chroma terms
        // first. The groupings can differ in the last bit, so neither may be rewritten like the
        // other.
        return {Round(v * mRedOfCr + luma), Round(v * mGreenOfCr + (u * mGreenOfCb + luma)),
                Round(u * mBlueOfCb + luma)};
    }
    // A row's, where an odd pixel has the mean chroma of two pairs.
    Rgb FromRow(int32_t y, float cb, float cr) const {
        const float luma = float(y) * mLuma;
        return {Round(cr * mRedOfCr + luma), Round((cb * mGreenOfCb + cr * mGreenOfCr) + luma),
                Round(cb * mBlueOfCb + luma)};
    }

private:
    int32_t Round(float value) const {
        // Clamping to white also keeps the index inside the table of 4096 entries.
        const int32_t rounded = int32_t(std::clamp(std::nearbyint(value), 0.0f, float(mWhite)));
        // 4095 doubles as the mark that a table is in use. No layout has it as its own white, as
        // those are 255, 1023 and 65535.
        return mWhite == 4095 ? mTable[rounded] : rounded;
    }

    int32_t mWhite;
    const uint8_t* mTable;
    float mLuma, mRedOfCr, mGreenOfCr, mGreenOfCb, mBlueOfCb;
};

// Random entries, not a smooth curve, make an index that is off by one likely to show in the
// output.
std::vector<uint8_t> RandomTable(std::mt19937& random) {
    std::vector<uint8_t> table(4096);
    for (uint8_t& entry : table)
        entry = uint8_t(random());
    return table;
}

// A layout without alpha reads nothing from the row, and its pixels are expected to be opaque.
int32_t AlphaSample(const Layout& layout, const uint8_t* row, int32_t x) {
    if (!layout.hasAlpha)
        return layout.White();
    return layout.bits == 8 ? row[x] : row[2 * x] | row[2 * x + 1] << 8;
}

// Samples of a whole macroblock: some as pictures have them, some far beyond, where the offset of
// luma wraps.
std::vector<int16_t> RandomMacroblock(std::mt19937& random) {
    // The range is drawn once for the whole macroblock: -4096 to 4095, or the full -32768 to
    // 32767.
    const int32_t reach = random() % 2 ? 4096 : 32768;
    return ReferenceBlocks(true, [&](int32_t, int32_t) {
        const auto sample = [&] { return int32_t(random() % (2 * reach)) - reach; };
        return ReferenceSample{sample(), sample(), sample()};
    });
}

// Format and alpha are both needed to tell the members apart, since ARGB, BGRA and b64a occur with
// either alpha setting. The iterator is dereferenced directly, so each entry of `kLayouts` must
// have its match in the selected list.
const StoreMember& FindStore(const Layout& layout, Processor::InstructionSet instructionSet) {
    return *std::ranges::find_if(SelectRgbStores(instructionSet), [&](const StoreMember& member) {
        return member.storeFormat == layout.format && member.alpha == layout.hasAlpha;
    });
}

const RowConverterMember& FindConverter(const Layout& layout,
                                        Processor::InstructionSet instructionSet) {
    return *std::ranges::find_if(
        SelectRgbRowConverters(instructionSet), [&](const RowConverterMember& member) {
            return member.pixelFormat == layout.format && member.alpha == layout.hasAlpha;
        });
}

class RgbStoreForms : public KernelForms {
protected:
    static const RgbStores& Stores() { return Select(kRgbStoresSSE2, kRgbStoresAVX2); }
};
INSTANTIATE_KERNEL_FORMS(RgbStoreForms);

} // namespace

TEST_P(RgbStoreForms, MacroblocksMatchTheirFormulas) {
    std::mt19937 random(1);
    const std::vector<uint8_t> someTable = RandomTable(random);
    for (const Layout& layout : kLayouts)
        for (const uint32_t matrix : {0u, 1u, 6u, 9u})
            for (const uint8_t* table : {static_cast<const uint8_t*>(nullptr), someTable.data()})
                for (const int32_t rows : {16, 13, 8, 5, 0}) {
                    SCOPED_TRACE(testing::Message() << layout.name << ", matrix " << matrix << ", "
                                                    << rows << " rows" << (table ? ", table" : ""));
                    const std::vector<int16_t> blocks = RandomMacroblock(random);
                    const int32_t used = 16 * layout.BytesPerPixel();
                    GuardedPicture alpha(size_t(16 * layout.AlphaBytes()), 16,
                                         16 * layout.AlphaBytes(), GuardedEnd::Last);
                    alpha.FillRandomly(random);
                    const ReferenceConverter reference(matrix, layout, 32, table);
                    std::vector<uint8_t> expected;
                    for (int32_t row = 0; row < rows; ++row)
                        for (int32_t x = 0; x < 16; ++x) {
                            // Luma blocks run left to right, then down. Row 9, column 10 is in
                            // block 1 * 2 + 1 = 3 at offset 1 * 8 + 2 = 10, which is sample 202.
                            const int16_t* luma =
                                &blocks[size_t((row / 8 * 2 + x / 8) * 64 + row % 8 * 8 + x % 8)];
                            // Chroma blocks alternate Cb and Cr down the left half, then down the
                            // right half, so Cr is always 64 samples after Cb. Row 9, column 10
                            // has Cb in block 4 + 2 + 4 = 10 and Cr in block 11.
                            const int16_t* cb = &blocks[size_t((4 + row / 8 * 2 + x / 8 * 4) * 64 +
                                                               row % 8 * 8 + x % 8)];
                            // Black is -3584 in the blocks and 0 for the converter. The cast
                            // repeats the 16-bit wrap of the kernels: 32767 + 3584 = 36351 becomes
                            // -29185, which is then far below black.
                            const Rgb rgb =
                                reference.FromSamples(int16_t(*luma + 3584), *cb, cb[64]);
                            for (const uint8_t byte :
                                 layout.pixel(rgb, AlphaSample(layout, alpha.Row(row), x)))
                                expected.push_back(byte);
                        }
                    // Fills the rows after `rows` with zeros, so the comparison also fails if a
                    // store writes beyond the count it was given.
                    expected.resize(size_t(16 * used));

                    const RgbKernels& kernels = Stores().*layout.kernels;
                    for (const int32_t rowBytes : {used, -used - 32, used + 5})
                        for (PixelStore* store : {kernels.store, kernels.alignedStore}) {
                            // The aligned store is tried only with strides that are multiples of
                            // 16, as any other would put later rows off a 16-byte boundary. That
                            // leaves out `used + 5`.
                            if (store == kernels.alignedStore && rowBytes % 16 != 0)
                                continue;
                            // A new picture for each store keeps one from passing on the bytes
                            // that another wrote.
                            GuardedPicture picture(size_t(used), 16, rowBytes, GuardedEnd::Last);
                            store(picture.Row(0), blocks.data(), rowBytes, rows,
                                  layout.hasAlpha ? alpha.Row(0) : nullptr,
                                  uint32_t(alpha.RowBytes()), matrix, table);
                            ASSERT_EQ(picture.Bytes(), expected) << rowBytes;
                        }
                }
}

TEST_P(RgbStoreForms, RowsMatchTheirFormulas) {
    constexpr int32_t rows = 3;
    std::mt19937 random(2);
    const std::vector<uint8_t> someTable = RandomTable(random);
    for (const Layout& layout : kLayouts)
        for (const uint8_t* table : {static_cast<const uint8_t*>(nullptr), someTable.data()})
            for (const int32_t width : kGuardedWidths) {
                // One matrix is drawn for each case to keep the number of combinations down; over
                // the many widths and layouts the codes still mix.
                const uint32_t matrix = std::vector<uint32_t>{0, 1, 6, 9}[random() % 4];
                SCOPED_TRACE(testing::Message() << layout.name << ", matrix " << matrix
                                                << ", width " << width << (table ? ", table" : ""));
                // An odd width still reads a whole last pair: 5 pixels need 3 pairs, or 24 bytes.
                const int32_t pairBytes = (width + 1) / 2 * 8,
                              used = width * layout.BytesPerPixel();
                const int32_t alphaBytes = width * layout.AlphaBytes();
                GuardedPicture source(size_t(pairBytes), rows, pairBytes, GuardedEnd::Last);
                GuardedPicture alpha(size_t(alphaBytes), rows, alphaBytes, GuardedEnd::Last);
                GuardedPicture picture(size_t(used), rows, width % 2 ? -used : used + 3,
                                       GuardedEnd::Last);
                if (random() % 4)
                    source.FillRandomly(random);
                else
                    source.FillWithExtremes(random);
                alpha.FillRandomly(random);

                const ReferenceConverter reference(matrix, layout, 256, table);
                std::vector<uint8_t> expected;
                for (int32_t row = 0; row < rows; ++row)
                    for (int32_t x = 0; x < width; ++x) {
                        // Puts a word together from two bytes, low byte first. Within a pair,
                        // component 0 is Cb, 1 and 3 are the lumas, and 2 is Cr.
                        const auto word = [&](int32_t pair, int32_t component) {
                            const uint8_t* bytes = source.Row(row) + 8 * pair + 2 * component;
                            return bytes[0] | bytes[1] << 8;
                        };
                        const int32_t pair = x / 2;
                        // An odd pixel lies between its own pair and the next, while an even one
                        // uses its own pair twice. In the last pair there is no next one: with
                        // width 6, pixel 5 has pair 2 and min(3, 2) keeps it there.
                        const int32_t other = std::min(pair + x % 2, (width - 1) / 2);
                        const auto chroma = [&](int32_t component) {
                            // 65536 takes the offset of 32768 off both words. The division is in
                            // float and keeps the half: words 40000 and 40001 give 14465 / 2 =
                            // 7232.5.
                            return float(word(pair, component) + word(other, component) - 65536) /
                                   2;
                        };
                        const Rgb rgb = reference.FromRow(word(pair, 1 + x % 2 * 2) - 4096,
                                                          chroma(0), chroma(2));
                        for (const uint8_t byte :
                             layout.pixel(rgb, AlphaSample(layout, alpha.Row(row), x)))
                            expected.push_back(byte);
                    }
                // The expected bytes are complete by now, and the converters have no reason to
                // write to their source.
                source.MakeReadOnly();
                // The selected one may be wider still.
                for (RowConverter* convert : {(Stores().*layout.kernels).convertRows,
                                              FindConverter(layout, GetParam()).convert}) {
                    // Overwrites the output of the previous converter, which would otherwise let
                    // one that writes nothing pass.
                    picture.FillRandomly(random);
                    convert(source.Row(0), pairBytes, layout.hasAlpha ? alpha.Row(0) : nullptr,
                            alphaBytes, picture.Row(0), picture.RowBytes(), width, rows, matrix,
                            table);
                    ASSERT_EQ(picture.Bytes(), expected);
                }
            }
}

TEST_P(RgbStoreForms, IgnoreTheCallersRounding) {
    std::mt19937 random(3);
    const std::vector<int16_t> blocks = RandomMacroblock(random);
    std::vector<uint8_t> source(16 * 64);
    // `std::ref` makes `generate` draw from this engine and not from a copy of its large state.
    std::generate(source.begin(), source.end(), std::ref(random));
    const auto convert = [&] {
        // The macroblock store fills the first 16 rows of 64 bytes and the row converter the next
        // 16, so one comparison covers both paths.
        std::vector<uint8_t> pixels(2 * 16 * 64);
        Stores().argb.store(pixels.data(), blocks.data(), 64, 16, nullptr, 0, 1, nullptr);
        Stores().argb.convertRows(source.data(), 64, nullptr, 0, &pixels[16 * 64], 64, 16, 16, 1,
                                  nullptr);
        return pixels;
    };
    const std::vector<uint8_t> expected = convert();
    const unsigned saved = _MM_GET_ROUNDING_MODE();
    _MM_SET_ROUNDING_MODE(_MM_ROUND_DOWN);
    const std::vector<uint8_t> pixels = convert();
    // Read before restoring, as this checks that the kernels kept round-down in place. The saved
    // mode returns before the expectations run.
    const unsigned left = _MM_GET_ROUNDING_MODE();
    _MM_SET_ROUNDING_MODE(saved);
    EXPECT_EQ(left, unsigned(_MM_ROUND_DOWN));
    EXPECT_EQ(pixels, expected);
}

// By the tables that the decoder selects from.
TEST_P(RgbStoreForms, KnownColors) {
    // Samples are centred on 0: black is 16 * 32 - 4096 = -3584 and white 235 * 32 - 4096 = 3424.
    // For the third colour, 8-bit red is 3684 * 0.036387 - 300 * 0.056023 = 117.2, hence 117. The
    // last two colours drive red and blue out of range, so they must clamp while green does not.
    const struct {
        int16_t y, cb, cr; // 13 bits
        Rgb rgb8, rgb10, rgb16;
    } colors[] = {
        {-3584, 0, 0, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}},
        {3424, 0, 0, {255, 255, 255}, {1023, 1023, 1023}, {65535, 65535, 65535}},
        {100, 200, -300, {117, 138, 147}, {470, 552, 591}, {30131, 35392, 37844}},
        {3424, 3584, 3584, {255, 171, 255}, {1023, 688, 1023}, {65535, 44058, 65535}},
        {-3584, -3584, -3584, {0, 84, 0}, {0, 335, 0}, {0, 21477, 0}},
    };
    for (const Layout& layout : kLayouts)
        for (const auto& color : colors) {
            SCOPED_TRACE(testing::Message() << layout.name << ": " << color.y);
            const Rgb rgb = layout.bits == 8    ? color.rgb8
                            : layout.bits == 10 ? color.rgb10
                                                : color.rgb16;
            // An 8-bit layout reads alpha 0x12 here and a 16-bit one 0x3412, so swapped or dropped
            // bytes are noticed. The plane has 32 bytes because a store handles 16 pixels of up to
            // 2 alpha bytes.
            const uint8_t alpha[32] = {0x12, 0x34};
            const PixelBytes expected = layout.pixel(rgb, AlphaSample(layout, alpha, 0));

            const std::vector<int16_t> blocks = ReferenceBlocks(true, [&](int32_t, int32_t) {
                return ReferenceSample{color.y, color.cb, color.cr};
            });
            PixelBytes row(size_t(16 * layout.BytesPerPixel()));
            // With a single row the strides are never needed to reach another one and can be 0.
            // The store writes 16 pixels, of which the first is kept for the comparison.
            FindStore(layout, GetParam())
                .store(row.data(), blocks.data(), 0, 1, alpha, 0, 1, nullptr);
            row.resize(expected.size());
            EXPECT_EQ(row, expected);

            // Turns a centred 13-bit sample into an unsigned 16-bit word, three bits wider: black
            // gives (-3584 + 4096) * 8 = 4096 and white 7520 * 8 = 60160. Both paths must then end
            // in the same pixel.
            const auto word = [](int16_t sample) { return uint16_t((sample + 4096) * 8); };
            const uint16_t pair[] = {word(color.cb), word(color.y), word(color.cr), word(color.y)};
            PixelBytes pixel(expected.size());
            FindConverter(layout, GetParam())
                .convert(reinterpret_cast<const uint8_t*>(pair), 8, alpha, 2, pixel.data(), 8, 1, 1,
                         1, nullptr);
            EXPECT_EQ(pixel, expected);
        }
}

// The exact comparison is deliberate, since a factor that is off in its last bit can change a
// rounded pixel.
TEST(RgbStores, CoefficientsToTheLastBit) {
    const auto expect = [](const RgbCoefficients& coefficients, const float(&values)[5]) {
        EXPECT_EQ(coefficients.luma, values[0]);
        EXPECT_EQ(coefficients.redOfCr, values[1]);
        EXPECT_EQ(coefficients.greenOfCr, values[2]);
        EXPECT_EQ(coefficients.greenOfCb, values[3]);
        EXPECT_EQ(coefficients.blueOfCb, values[4]);
    };
    // The luma factor does not depend on the matrix, so it repeats within each group of three.
    // Only the four chroma factors change with the code.
    expect(SelectRgbCoefficients<32, 32, 255>(6),
           {0.0363869853f, 0.0498758368f, -0.0254052393f, -0.0122425715f, 0.0630385056f});
    expect(SelectRgbCoefficients<32, 32, 255>(1),
           {0.0363869853f, 0.0560231581f, -0.0166534167f, -0.00666401908f, 0.0660125539f});
    expect(SelectRgbCoefficients<32, 32, 255>(9),
           {0.0363869853f, 0.0524585657f, -0.0203257594f, -0.00585394073f, 0.0669303834f});
    // White is 4095 for 8-bit output that goes through a table: 4095 / (219 * 32) = 0.584332.
    expect(SelectRgbCoefficients<32, 32, 4095>(6),
           {0.584332168f, 0.800947249f, -0.407978237f, -0.196601301f, 1.01232421f});
    expect(SelectRgbCoefficients<32, 32, 4095>(1),
           {0.584332168f, 0.899666011f, -0.267434269f, -0.10701631f, 1.06008399f});
    expect(SelectRgbCoefficients<32, 32, 4095>(9),
           {0.584332168f, 0.842422843f, -0.32640779f, -0.0940074027f, 1.07482326f});
    expect(SelectRgbCoefficients<32, 32, 1023>(6),
           {0.145976022f, 0.200090125f, -0.101919845f, -0.0491143167f, 0.252895653f});
    expect(SelectRgbCoefficients<32, 32, 1023>(1),
           {0.145976022f, 0.224751726f, -0.0668095872f, -0.0267344769f, 0.264826834f});
    expect(SelectRgbCoefficients<32, 32, 1023>(9),
           {0.145976022f, 0.210451424f, -0.0815421641f, -0.0234846324f, 0.268508971f});
    expect(SelectRgbCoefficients<32, 32, 65535>(6),
           {9.35145569f, 12.8180904f, -6.52914619f, -3.14634085f, 16.2008953f});
    expect(SelectRgbCoefficients<32, 32, 65535>(1),
           {9.35145569f, 14.3979521f, -4.27992821f, -1.71265292f, 16.9652271f});
    expect(SelectRgbCoefficients<32, 32, 65535>(9),
           {9.35145569f, 13.4818516f, -5.22372007f, -1.50446272f, 17.2011089f});
    // Rows have 16-bit samples, with 256 steps where a macroblock has 32, so these factors are an
    // eighth of those above: 0.036387 / 8 = 0.0045484.
    expect(SelectRgbCoefficients<256, 256, 255>(1),
           {0.00454837316647172f, 0.007002894766628742f, -0.00208167708478868f,
            -0.0008330023847520351f, 0.008251569233834743f});
}
