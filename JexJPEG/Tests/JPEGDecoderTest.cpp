// What the decoder offers the library itself and its encoder, beyond the flat functions.
#include "ByteSource.h"
#include "DecoderHarness.h"
#include "Pictures.h"
#include "ReferenceDecoder.h"
#include "StreamEditing.h"

#include "Core/Exceptions.h"
#include "Decoding/JPEGDecoder.h"
#include "Syntax/Zigzag.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

using namespace JexJPEG::Impl;

namespace {

constexpr uint32_t kWidth = 100, kHeight = 75;

Bytes MakeJPEG(const std::string& arguments) {
    return MakeStream("cjpeg " + arguments + " -outfile out.jpg in.ppm", kWidth, kHeight);
}

class JPEGDecoderTest : public testing::Test {
protected:
    void SetUp() override {
        if (!HasTool("cjpeg"))
            GTEST_SKIP() << "cjpeg is not installed";
    }

    CountingMemory memory;
};

// A decoder over its own copy of a stream, with a scheduler.
class OpenDecoder {
public:
    explicit OpenDecoder(Bytes stream, bool buffered = true, bool strict = true)
        : mSource{std::move(stream)},
          mDecoder(mSource.Reader(), {1, 1, 0, 0, nullptr}, strict, nullptr, buffered) {
        JexJPEGDecodeOptions options = mDecoder.GetOptions();
        JexJPEG::MakeTaskScheduler(&options.taskScheduler, 0);
        options.progressiveOption = 1;
        options.threadCount = 2;
        mDecoder.SetOptions(options);
    }
    JPEGDecoder* operator->() { return &mDecoder; }
    uint32_t BytesTaken() const { return mSource.position; }

private:
    ByteSource mSource;
    JPEGDecoder mDecoder;
};

TEST_F(JPEGDecoderTest, RowsComeInWholeStripes) {
    for (const char* arguments : {"", "-restart 1", "-progressive"}) {
        SCOPED_TRACE(arguments);
        const Bytes stream = MakeJPEG(arguments);
        DecodeSettings settings;
        settings.colorType = eJexJPEGColorRGB;
        settings.columnStep = 3;
        const DecodedImage expected = Decode(stream, settings);
        for (const bool interleaved : {true, false}) {
            OpenDecoder decoder(stream);
            const uint32_t stripeRows = decoder->GetStripeInfo().rowCount;
            Bytes samples(expected.samples.size());
            // One plane behind the other, or all in the first one.
            uint8_t* planes[4] = {};
            for (size_t c = 0; c < 3; ++c)
                planes[c] = samples.data() + c * kWidth * kHeight;
            const uint32_t rowStep = interleaved ? 3 * kWidth : kWidth;
            try {
                decoder->DecodeRows(planes, stripeRows - 1, rowStep, interleaved);
                FAIL() << "a stripe has no room";
            } catch (const Exception& exception) {
                EXPECT_EQ(exception.Code(), eJexJPEGErrorStartOfFrame);
            }
            // Room for a stripe and a half, then for more than there is.
            EXPECT_EQ(decoder->DecodeRows(planes, stripeRows * 3 / 2, rowStep, interleaved),
                      stripeRows);
            for (uint8_t*& plane : planes)
                plane += plane ? stripeRows * rowStep : 0;
            EXPECT_EQ(decoder->DecodeRows(planes, 1000, rowStep, interleaved),
                      kHeight - stripeRows);
            EXPECT_EQ(decoder->DecodeRows(planes, 1000, rowStep, interleaved), 0u);
            for (size_t i = 0; i < samples.size(); ++i) {
                const size_t at = interleaved ? i : i % 3 * kWidth * kHeight + i / 3;
                ASSERT_EQ(samples[at], expected.samples[i]) << i;
            }
        }
    }
}

// The bytes behind an image belong to the caller, however many the decoder has read ahead.
TEST_F(JPEGDecoderTest, KnowsWhatItDidNotUse) {
    for (const char* arguments : {"", "-restart 1", "-progressive"}) {
        const Bytes image = MakeJPEG(arguments);
        for (const bool hasEndMarker : {true, false}) {
            if (!hasEndMarker && *arguments == '-')
                continue;
            for (const bool buffered : {true, false}) {
                Bytes stream = image;
                stream.resize(image.size() - (hasEndMarker ? 0 : 2));
                const size_t imageSize = stream.size();
                stream.insert(stream.end(), image.begin(), image.end());
                OpenDecoder decoder(stream, buffered);
                decoder->DecodeWithoutOutput();
                for (int turn = 0; turn < 2; ++turn) {
                    const uint32_t count = decoder->GetRemainingByteCount();
                    EXPECT_EQ(decoder.BytesTaken() - count, imageSize) << arguments;
                }
            }
        }
    }
}

// Puts the blocks that it hears of, MCU after MCU, into one row for each component.
struct BlockCollector final : DecodeContentHandler {
    void OnBlockDecoded(const int16_t* block, uint8_t component) override {
        decoded[component].insert(decoded[component].end(), block, block + 64);
    }
    void OnBlockOutput(const int16_t* block, uint8_t component) override {
        output[component].insert(output[component].end(), block, block + 64);
    }
    std::vector<int16_t> decoded[4];
    std::vector<int16_t> output[4];
};

// A component's blocks in that order.
std::vector<int16_t> InMcuOrder(const ReferenceCoefficients::Component& component, uint32_t factor,
                                uint32_t firstMcuRow, uint32_t mcuRows) {
    std::vector<int16_t> blocks;
    const uint32_t mcusPerRow = (kWidth + 15) / 16;
    for (uint32_t mcu = firstMcuRow * mcusPerRow; mcu < (firstMcuRow + mcuRows) * mcusPerRow;
         ++mcu) {
        for (uint32_t i = 0; i < factor * factor; ++i) {
            const size_t block =
                size_t{mcu / mcusPerRow * factor + i / factor} * component.blocksPerRow +
                mcu % mcusPerRow * factor + i % factor;
            const int16_t* first = component.blocks.data() + block * 64;
            blocks.insert(blocks.end(), first, first + 64);
        }
    }
    return blocks;
}

TEST_F(JPEGDecoderTest, TheContentHandlerHearsOfEveryBlock) {
    for (const char* arguments : {"", "-progressive"}) {
        const Bytes stream = MakeJPEG(arguments);
        const ReferenceCoefficients reference = ReadReferenceCoefficients(stream);
        BlockCollector collector;
        OpenDecoder decoder(stream);
        decoder->SetContentHandler(&collector);
        decoder->DecodeWithoutOutput();
        EXPECT_FALSE(decoder->HasMoreRows());
        const auto& blocks = *arguments ? collector.output : collector.decoded;
        for (uint32_t c = 0; c < 3; ++c) {
            EXPECT_EQ(blocks[c], InMcuOrder(reference.components[c], c == 0 ? 2 : 1, 0, 5))
                << arguments << " component " << c;
        }
    }
}

// Half of the first scan is missing; the later ones have coefficients for the whole image.
TEST_F(JPEGDecoderTest, LaterScansReachRowsThatTheFirstDidNot) {
    Bytes stream = MakeJPEG("-progressive");
    const size_t begin = SegmentEnd(stream, FindMarker(stream, kSOS));
    const size_t end = FindMarker(stream, kDHT, 2); // the first scan has two tables
    ASSERT_GT(end, begin);
    Erase(stream, begin + (end - begin) / 2, end);
    const ReferenceCoefficients reference = ReadReferenceCoefficients(stream);
    BlockCollector collector;
    OpenDecoder decoder(stream, true, false);
    decoder->SetContentHandler(&collector);
    decoder->DecodeWithoutOutput();
    for (uint32_t c = 0; c < 3; ++c) {
        const uint32_t factor = c == 0 ? 2 : 1;
        const std::vector<int16_t> expected = InMcuOrder(reference.components[c], factor, 0, 5);
        ASSERT_EQ(collector.output[c].size(), expected.size());
        uint32_t different = 0;
        for (size_t i = 0; i < expected.size(); ++i)
            different += expected[i] != collector.output[c][i];
        EXPECT_LE(different, factor * factor) << "component " << c; // where the data ends
    }
}

// Where missing data is tolerated, rows without any take no memory.
TEST_F(JPEGDecoderTest, ATolerantDecoderNeedsNoMemoryForMissingRows) {
    Bytes stream = MakeJPEG("-progressive");
    SetFrameSize(stream, kSOF2, 65500, 65500);
    OpenDecoder decoder(stream, true, false);
    CountingMemory::LimitTo(32 << 20);
    EXPECT_NO_THROW(decoder->DecodeWithoutOutput());
    CountingMemory::LimitTo(0);
}

TEST_F(JPEGDecoderTest, ModesChooseWhatADecodeDoes) {
    constexpr uint32_t kBlocksPerRow = 14, kBlockRows = 10;
    for (const char* arguments : {"", "-progressive"}) {
        const Bytes stream = MakeJPEG(arguments);
        DecodeSettings settings;
        settings.options = {8, 8, 0, 0, nullptr};
        const DecodedImage eighth = Decode(stream, settings);
        ASSERT_EQ(eighth.width, kBlocksPerRow);

        Canvas canvas(kBlocksPerRow, kBlockRows);
        JexJPEGTiledContentWriter writer = {};
        writer.context = &canvas;
        writer.tile = [](void* context, JexJPEGStripe stripe, JexJPEGPlaneLayout* layout) {
            *layout = static_cast<Canvas*>(context)->layout;
            for (uint8_t*& plane : layout->planes)
                plane += stripe.firstRow * layout->rowStep;
            return true;
        };
        OpenDecoder decoder(stream);
        decoder->ResetDecodeOptions();
        EXPECT_EQ(decoder->GetOptions().progressiveOption, 0);
        EXPECT_EQ(decoder->GetOptions().taskScheduler.wait, nullptr);
        decoder->SetMaxDimensions(1, 1);                         // only Decode looks at them
        decoder->DecodeWithMode(eJexJPEGColorNative, writer, 2); // the header needs no scheduler
        JexJPEGTaskScheduler scheduler;
        decoder->SetTaskScheduler(*JexJPEG::MakeTaskScheduler(&scheduler, 3));
        decoder->DecodeWithMode(eJexJPEGColorNative, writer, kDecodeDCOnly);
        EXPECT_EQ(canvas.pixels, eighth.samples) << arguments;

        Canvas untouched(kWidth, 80);
        writer.context = &untouched;
        OpenDecoder silent(stream);
        silent->DecodeWithMode(eJexJPEGColorNative, writer, kDecodeImage | kWithoutOutput);
        EXPECT_TRUE(untouched.IsUntouched());
    }
}

TEST(FindStartOfImage, CutsOffWhatStandsBefore) {
    const Bytes bytes = {0xFF, 0x00, 0xD8, 0xFF, 0xFF, 0xD8, 0x12, 0xFF, 0xD8};
    std::span<const uint8_t> rest = bytes;
    ASSERT_TRUE(FindStartOfImage(rest));
    EXPECT_EQ(rest.data(), &bytes[6]);
    ASSERT_TRUE(FindStartOfImage(rest));
    EXPECT_TRUE(rest.empty());
    EXPECT_FALSE(FindStartOfImage(rest));
}

// The encoder's preview: the same blocks, handed over row by row, look like the decoded image.
TEST_F(JPEGDecoderTest, AnEncodersBlocksLookLikeItsStream) {
    const Bytes stream = MakeJPEG("-sample 2x2");
    DecodeSettings settings;
    settings.colorType = eJexJPEGColorARGB;
    const DecodedImage expected = Decode(stream, settings);
    JexJPEGImageInfo info;
    JexJPEGTables tables;
    {
        const Handle decoder(stream);
        ASSERT_EQ(JexJPEGDecoderReadHeaderAndTables(decoder, nullptr, &info, &tables), 0);
    }

    FrameHeader frame;
    frame.type = FrameType::Baseline;
    frame.width = kWidth;
    frame.height = kHeight;
    frame.componentCount = 3;
    frame.components[0] = {1, 2, 2, 0};
    frame.maxHorizontal = frame.maxVertical = 2;
    uint32_t values[3][64];
    for (size_t c = 0; c < 3; ++c)
        for (size_t k = 0; k < 64; ++k)
            values[c][kZigzagToNatural[k]] = tables.quantization[c == 0 ? 0 : 1][k];
    const uint32_t* const quantTables[] = {values[0], values[1], values[2]};

    JPEGDecoder* preview = CreateJPEGDecoder();
    ASSERT_NE(preview, nullptr);
    preview->ConfigureFromEncoder(frame, eJexJPEGColorARGB, quantTables, false, 255);
    preview->SetRegionOptions(ColorTransform::Unknown);
    Canvas canvas(kWidth, kHeight);
    preview->SetPlaneLayout(canvas.layout);
    const ReferenceCoefficients coefficients = ReadReferenceCoefficients(stream);
    for (uint32_t row = 0; row < frame.McuRows(); ++row) {
        std::vector<int16_t> blocks[3];
        ChunkRecord region;
        for (size_t c = 0; c < 3; ++c) {
            blocks[c] =
                InMcuOrder(coefficients.components[c], frame.components[c].horizontal, row, 1);
            region.coefficients[c] = blocks[c].data();
        }
        region.mcuCount = frame.McusPerRow();
        region.firstRow = region.rowInPlanes = row * 16;
        preview->OutputRegion(region);
    }
    DestroyJPEGDecoder(preview);
    EXPECT_EQ(canvas.pixels, expected.samples);
}

} // namespace
