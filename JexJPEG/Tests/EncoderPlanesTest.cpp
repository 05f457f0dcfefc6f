// What goes through the encoder beside pixels: coefficients in, a preview out.
#include "DecoderHarness.h"
#include "EncoderHarness.h"
#include "ReferenceDecoder.h"
#include "ReferenceEncoder.h"

#include "Encoding/JPEGEncoder.h"

#include <gtest/gtest.h>

using namespace JexJPEG;

namespace {

// An image of another encoder's, as its coefficients.
struct CodedImage {
    // Neither 205 nor 83 is a multiple of 8, so the blocks at the right and bottom edges reach
    // beyond the picture. The reference encoder gets the same factors and tables as options, which
    // lets a test give our encoder the coefficients read back from that stream and expect them
    // unchanged.
    explicit CodedImage(const char* sampling) : picture(DrawPicture(205, 83, 3)) {
        SetCustomTables(options, sampling, 5, 3);
        std::vector<ReferenceEncoding::Component> components(3);
        for (size_t c = 0; c < 3; ++c)
            components[c] = {
                options.customHorizontal[c],
                options.customVertical[c],
                {std::begin(options.customTables[c]), std::end(options.customTables[c])}};
        stream = EncodeReference(picture, {.components = components});
        coefficients = ReadReferenceCoefficients(stream);
        for (size_t c = 0; c < 3; ++c) {
            maxHorizontal = std::max<size_t>(maxHorizontal, options.customHorizontal[c]);
            maxVertical = std::max<size_t>(maxVertical, options.customVertical[c]);
        }
    }

    // MCU after MCU, with so many places for blocks in each.
    std::vector<int16_t> InMcuOrder(size_t c, size_t placesPerMcu) const {
        // The component must consist of whole MCUs, so blocksPerRow divides by h and blockRows by
        // v. placesPerMcu must be at least h * v; places beyond that keep the zeros from the
        // vector's construction.
        const auto& component = coefficients.components[c];
        const size_t h = options.customHorizontal[c], v = options.customVertical[c];
        const size_t mcusPerRow = component.blocksPerRow / h;
        std::vector<int16_t> blocks(mcusPerRow * (component.blockRows / v) * placesPerMcu * 64);
        for (size_t row = 0; row < component.blockRows; ++row)
            for (size_t column = 0; column < component.blocksPerRow; ++column) {
                // For factors 2x2 and 26 blocks per row there are 13 MCUs per row. The block at
                // row 3, column 5 then lies in MCU 1 * 13 + 2 = 15 and, with 4 places per MCU, at
                // place 15 * 4 + 1 * 2 + 1 = 63.
                const size_t mcu = row / v * mcusPerRow + column / h;
                const size_t place = mcu * placesPerMcu + row % v * h + column % h;
                std::copy_n(&component.blocks[(row * component.blocksPerRow + column) * 64], 64,
                            &blocks[place * 64]);
            }
        return blocks;
    }

    Picture picture;
    EncoderOptions options = {.codingMode = kBaseline};
    Bytes stream;
    ReferenceCoefficients coefficients;
    size_t maxHorizontal = 1;
    size_t maxVertical = 1;
};

// Compares the quantised values themselves, so no rounding in a transform can hide or cause a
// difference. The component count is asserted first because the loop indexes both lists by it.
void ExpectSameBlocks(const Bytes& stream, const ReferenceCoefficients& expected) {
    const ReferenceCoefficients found = ReadReferenceCoefficients(stream);
    EXPECT_EQ(found.warnings, 0);
    ASSERT_EQ(found.components.size(), expected.components.size());
    for (size_t c = 0; c < expected.components.size(); ++c)
        EXPECT_EQ(found.components[c].blocks, expected.components[c].blocks);
}

// The writer keeps the address of bytes, which therefore has to outlive the encoder. Data is
// appended in the order of the calls, and there is no finish callback.
JexJPEGWriter WriterInto(Bytes& bytes) {
    return {&bytes,
            [](void* context, const void* data, uint32_t size, uint8_t) {
                const auto* first = static_cast<const uint8_t*>(data);
                static_cast<Bytes*>(context)->insert(static_cast<Bytes*>(context)->end(), first,
                                                     first + size);
                return true;
            },
            nullptr};
}

constexpr const char* kSamplings[] = {"1x1,1x1,1x1", "2x1,1x1,1x1", "2x2,1x1,1x1", "1x2,1x1,1x2"};

// All symbols of 8-bit images, with codes of 8 bits or more.
void SetFlatHuffmanTables(EncoderOptions& options) {
    // Component 0 uses table 0 and the other two share table 1, though both tables are filled
    // alike.
    options.huffmanMode = kCustomHuffman;
    options.dcTableCount = options.acTableCount = 2;
    options.dcSelector[1] = options.dcSelector[2] = 1;
    options.acSelector[1] = options.acSelector[2] = 1;
    for (int t = 0; t < 2; ++t) {
        options.dcCounts[t][3] = 12;
        for (uint8_t size = 0; size < 12; ++size)
            options.dcSymbols[t][size] = size;
        // 162 codes of one length need at least 8 bits, as 7 bits give only 128.
        options.acCounts[t][7] = 162;
        // The two symbols without a value, end of block and a run of sixteen zeros, come first.
        // The 16 * 10 others hold the run in the high four bits and the size in the low four, so
        // run 3 with size 5 is 0x35. Together they make the 162 counted above.
        uint8_t* symbol = options.acSymbols[t];
        *symbol++ = 0;
        *symbol++ = 0xF0;
        for (int run = 0; run < 16; ++run)
            for (int size = 1; size <= 10; ++size)
                *symbol++ = uint8_t(run * 16 + size);
    }
}

// Passes blocks through the flat functions, in one call when bandRows is 0 and otherwise band by
// band. In both cases the stream must hold the coefficients that went in.
TEST(EncoderPlanesTest, BlocksOfTheCallerComeBack) {
    for (const char* sampling : kSamplings)
        for (const uint32_t bandRows : {0, 1, 16, 100}) {
            SCOPED_TRACE(sampling);
            const CountingMemory memory;
            CodedImage image(sampling);
            SetFlatHuffmanTables(image.options);
            std::vector<int16_t> planes[3];
            // The layout carries int16_t values behind byte pointers, hence a columnStep of 2. The
            // rowStep is odd and so cannot be a distance between rows of such values; the bands
            // below are placed by rowLength instead.
            JexJPEGPlaneLayout layout = {.columnStep = 2, .rowStep = 12345, .planeCount = 3};
            for (size_t c = 0; c < 3; ++c) {
                // Every component gets as many places per MCU as the largest factors need, even if
                // it fills only one of them. That gives all planes the same length, so one offset
                // per band fits all three.
                planes[c] = image.InMcuOrder(c, image.maxHorizontal * image.maxVertical);
                layout.planes[c] = reinterpret_cast<uint8_t*>(planes[c].data());
            }
            Bytes bytes;
            const JexJPEGWriter writer = WriterInto(bytes);
            JexJPEGEncoder* encoder = nullptr;
            ASSERT_EQ(JexJPEGEncoderCreate(&writer, &image.options, &encoder, kEncodeBlocks), 0);
            const JexJPEGImageInfo info = {uint16_t(image.picture.width),
                                           uint16_t(image.picture.height), 0, eJexJPEGColorRGB};
            if (bandRows == 0) {
                EXPECT_EQ(JexJPEGEncoderEncodeToMemory(encoder, &info, &layout), 0);
            } else {
                EXPECT_EQ(JexJPEGEncoderBeginEncode(encoder, &info), 0);
                const size_t mcuHeight = 8 * image.maxVertical;
                // This is the bytes of an MCU row spread over its pixel rows. For 2x2 sampling, 13
                // MCUs of 4 blocks with 128 bytes each make 6656 bytes, and over 16 rows that is
                // 416, the same as 13 * 2 * 16.
                const size_t rowLength = image.coefficients.components[0].blocksPerRow /
                                         image.options.customHorizontal[0] * image.maxHorizontal *
                                         16;
                int32_t result = 0;
                for (size_t row = 0; result == 0 && row < info.outputHeight;) {
                    JexJPEGPlaneLayout band = layout;
                    for (size_t c = 0; c < 3; ++c)
                        band.planes[c] += row * rowLength;
                    result = JexJPEGEncoderEncodeFromContentReader(
                        encoder, {uint16_t(row), 0, uint16_t(bandRows), 0}, &band);
                    // Only multiples of mcuHeight make row * rowLength the start of an MCU row.
                    // With an MCU height of 16, a band of 1 row advances by 16, and a band of 100
                    // by 112, which ends the loop after one call for 83 rows.
                    row += (bandRows + mcuHeight - 1) / mcuHeight * mcuHeight; // whole MCU rows
                }
                EXPECT_EQ(result, 0);
            }
            JexJPEGEncoderDestroy(encoder);
            ExpectSameBlocks(bytes, image.coefficients);
        }
}

// Supplies a component's blocks with exactly h * v places per MCU, without the padding used in the
// test above. It refers to the image rather than copying it, so the image must live as long as the
// source.
class StoredCoefficients final : public Impl::CoefficientSource {
public:
    explicit StoredCoefficients(const CodedImage& image) : mImage(image) {}
    void Fill(int16_t* values, uint64_t valueCount, uint32_t component) override {
        const size_t blocksPerMcu = size_t{mImage.options.customHorizontal[component]} *
                                    mImage.options.customVertical[component];
        const std::vector<int16_t> blocks = mImage.InMcuOrder(component, blocksPerMcu);
        // A size mismatch fails the test and leaves Fill before the copy could run past the
        // encoder's buffer.
        ASSERT_EQ(blocks.size(), valueCount);
        std::ranges::copy(blocks, values);
    }

private:
    const CodedImage& mImage;
};

// Feeds the encoder class directly with coefficients, under each pairing of coding and Huffman
// mode listed here.
TEST(EncoderPlanesTest, CoefficientsComeBackFromEveryCoding) {
    const struct {
        uint32_t codingMode, huffmanMode;
    } codings[] = {{kBaseline, kPresetHuffman},
                   {kBaseline, kSampledHuffman},
                   {kExtendedSequential, kOptimizedHuffman},
                   {kProgressiveRefinedTwice, kOptimizedHuffman}};
    for (const char* sampling : kSamplings)
        for (const auto& [codingMode, huffmanMode] : codings) {
            SCOPED_TRACE(std::string(sampling) + ", coding " + std::to_string(codingMode));
            const CountingMemory memory;
            const CodedImage image(sampling);
            EncoderOptions options = image.options;
            options.codingMode = codingMode;
            options.huffmanMode = huffmanMode;
            Bytes bytes;
            Impl::JPEGEncoder encoder(WriterInto(bytes), options, kEncodeSamples);
            StoredCoefficients source(image);
            encoder.EncodeCoefficients({uint16_t(image.picture.width),
                                        uint16_t(image.picture.height), 0, eJexJPEGColorRGB},
                                       source, Impl::BuildCustomSettings(options, 3));
            // Blocks are compared for the sequential codings only. The progressive one is judged
            // by the pixels below, where the same decoder reads both streams, so equal
            // coefficients and tables give equal samples.
            if (codingMode != kProgressiveRefinedTwice)
                ExpectSameBlocks(bytes, image.coefficients);
            const Picture found = DecodeReference(bytes, ReferenceColors::Converted);
            EXPECT_EQ(found.samples,
                      DecodeReference(image.stream, ReferenceColors::Converted).samples);
        }
}

// The preview is what our decoder makes of the finished stream.
TEST(EncoderPlanesTest, PreviewIsTheDecodedImage) {
    // shownAs is the color type the decoder is asked for. It differs from the encoder's only for
    // inverted CMYK, whose preview is compared with the plain four components.
    const struct {
        uint32_t colorType, channels, shownAs;
    } colors[] = {{eJexJPEGColorRGB, 3, eJexJPEGColorRGB},
                  {eJexJPEGColorGrey, 1, eJexJPEGColorGrey},
                  {eJexJPEGColorFourComponents, 4, eJexJPEGColorFourComponents},
                  {eJexJPEGColorInvertedCMYK, 4, eJexJPEGColorFourComponents},
                  {eJexJPEGColorNative, 2, eJexJPEGColorNative}};
    const uint32_t codings[][2] = {{kBaseline, kPresetHuffman},
                                   {kBaseline, kSampledHuffman},
                                   {kBaseline, kOptimizedHuffman},
                                   {kProgressive, kOptimizedHuffman}};
    for (const auto& [colorType, channels, shownAs] : colors)
        for (const auto& [codingMode, huffmanMode] : codings)
            for (const SourceKind source : {SourceKind::Memory, SourceKind::Bands})
                for (const uint32_t quality : {4, 10}) {
                    SCOPED_TRACE("color type " + std::to_string(colorType) + ", coding " +
                                 std::to_string(codingMode));
                    const Picture picture = DrawPicture(301, 83, channels);
                    // The fill value makes gaps visible: a sample the preview never reaches stays
                    // 0x5B and fails the comparison unless the decoded value happens to be the
                    // same.
                    Bytes shown(picture.samples.size(), 0x5B);
                    // With bands, the default of 10 rows splits the 83 rows into nine calls, so
                    // the preview has to join up across band borders too.
                    EncodeSettings settings = {.colorType = colorType,
                                               .mode = kWriteBytes | kShowPreview,
                                               .source = source,
                                               .preview = &shown};
                    settings.options = Options(quality, codingMode, huffmanMode);
                    // The caller's own segment must not change what is shown.
                    settings.segments = {{14, Bytes(12, 0)}};
                    const EncodedStream stream = Encode(picture, settings);
                    ASSERT_EQ(stream.result, 0);
                    // The expected picture comes from a second encode without segment or preview.
                    // A segment that altered the preview, or a preview that differed from an
                    // ordinary encode, would therefore show up as a mismatch.
                    settings.segments.clear();
                    settings.mode = kWriteBytes;
                    settings.preview = nullptr;
                    const DecodedImage decoded =
                        Decode(Encode(picture, settings).bytes,
                               {.colorType = shownAs, .columnStep = channels});
                    EXPECT_EQ(shown, decoded.samples);
                }
}

} // namespace
