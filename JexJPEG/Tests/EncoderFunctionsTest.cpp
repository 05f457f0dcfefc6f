// What callers do wrong, or in an order of their own: every answer has its code, and no broken
// stream is called a success.
#include "DecoderHarness.h"
#include "EncoderHarness.h"
#include "ReferenceDecoder.h"
#include "StreamEditing.h"

#include "JexJPEG/Classes.h"
#include "Threading/ThreadPool.h"

#include <gtest/gtest.h>

#include <functional>
#include <limits>
#include <random>

using namespace JexJPEG;

namespace {

const EncoderOptions kPreset = Options(8, kBaseline, kPresetHuffman);

// Collects the stream in memory. A full writer still keeps the bytes it was given and then reports
// the refusal, so after a failure bytes also holds the refused part.
class BytesWriter final : public Writer {
public:
    bool Write(const void* data, uint32_t size, uint8_t) override {
        const auto* first = static_cast<const uint8_t*>(data);
        bytes.insert(bytes.end(), first, first + size);
        return !isFull;
    }
    void Finish() override { ++finishCalls; }

    Bytes bytes;
    bool isFull = false;
    // The tests' sign of a completed image: one call after the last byte, and none when encoding
    // has failed.
    int finishCalls = 0;
};

// One code of one bit, for the symbol 0: enough for blocks of one colour each.
EncoderOptions FlatBlocksOnly() {
    // Index 3 stands for codes of four bits: twelve of the sixteen possible ones go to the DC
    // sizes 0 to 11, all that baseline knows. The AC list has the end of block alone, so a block
    // with any AC coefficient left after quantisation can't be coded. Tests use that to make
    // encoding fail at a chosen place.
    EncoderOptions options = Options(8, kBaseline, kCustomHuffman);
    options.dcTableCount = options.acTableCount = 1;
    options.dcCounts[0][3] = 12;
    for (uint8_t size = 0; size < 12; ++size)
        options.dcSymbols[0][size] = size;
    options.acCounts[0][0] = 1;
    return options;
}

// A handle that writes into memory, and a picture for it.
class EncoderFunctionsTest : public testing::Test {
protected:
    // Runs before the members are destroyed, so the writer and the picture still exist while the
    // encoder goes. A test that created no handle passes null here.
    ~EncoderFunctionsTest() override { JexJPEGEncoderDestroy(encoder); }

    // Replaces the handle and empties the writer, so one test can encode many times. What else a
    // test has changed stays: picture, info, layout and the writer's isFull.
    int32_t Create(const EncoderOptions& options, uint32_t variant = kEncodeSamples) {
        JexJPEGEncoderDestroy(encoder);
        writer.bytes.clear();
        writer.finishCalls = 0;
        return JexJPEGEncoderCreate(&writer.Get(), &options, &encoder, variant);
    }
    int32_t EncodePicture() { return JexJPEGEncoderEncodeToMemory(encoder, &info, &layout); }
    // Hands over a band of the picture. The planes are moved to its first row, so row 25 starts 25
    // * 300 = 7500 bytes further on. firstColumn goes into the stripe alone and moves no pointer,
    // and the width stays that of the whole image.
    int32_t Push(uint16_t firstRow, uint16_t rowCount, uint16_t firstColumn = 0) {
        JexJPEGPlaneLayout band = layout;
        for (int c = 0; c < 3; ++c)
            band.planes[c] += firstRow * layout.rowStep;
        return JexJPEGEncoderEncodeFromContentReader(
            encoder, {firstRow, firstColumn, rowCount, info.outputWidth}, &band);
    }

    CountingMemory memory;
    Picture picture = DrawPicture(100, 60, 3);
    // The third number is the component count. It may be 0 for RGB, while a native image with 0 is
    // refused.
    JexJPEGImageInfo info = {100, 60, 0, eJexJPEGColorRGB};
    // Interleaved RGB: three planes one byte apart, with 3 bytes from pixel to pixel and 300 from
    // row to row. The pointers lead into picture, which therefore has to be declared first. Tests
    // change its samples in place, since a new buffer would leave these pointers behind.
    JexJPEGPlaneLayout layout = {
        {picture.samples.data(), picture.samples.data() + 1, picture.samples.data() + 2},
        3,
        300,
        3};
    BytesWriter writer;
    JexJPEGEncoder* encoder = nullptr;
};

TEST_F(EncoderFunctionsTest, StartsWithItsDefaults) {
    EncoderOptions options;
    ASSERT_EQ(JexJPEGEncoderParametersInit(&options), 0);
    EXPECT_EQ(options.method, 8u);
    ASSERT_EQ(Create(options), 0);
    EncoderParameters parameters;
    ASSERT_EQ(JexJPEGEncoderGetParameters(encoder, &parameters), 0);
    // The number depends on the machine, so one thread is all that can be asked for.
    EXPECT_GE(parameters.threadCount, 1u);
    EXPECT_EQ(parameters.useSimd, 1);
    EXPECT_EQ(parameters.simdLevel, 0);
    EXPECT_EQ(parameters.deadZone, 0);
    EXPECT_EQ(EncodePicture(), 0);
    EXPECT_GE(
        PSNR(DecodeReference(writer.bytes, ReferenceColors::Converted).samples, picture.samples),
        35);
}

TEST_F(EncoderFunctionsTest, RefusesWhatNoStreamCanBe) {
    // The tables are set first and change spoils one thing afterwards; the other way round
    // SetCustomTables could overwrite it. Without a change the sampling itself is what has to be
    // refused.
    const auto custom = [](const char* sampling, std::function<void(EncoderOptions&)> change = {}) {
        EncoderOptions options = kPreset;
        SetCustomTables(options, sampling, 5);
        if (change)
            change(options);
        return options;
    };
    const auto scaled = [](uint8_t factor) {
        EncoderOptions options = Options(kScaledTables, kBaseline, kPresetHuffman);
        options.scaledTables = {1, 1, 0, 255, {factor, 1, 1}, {1, 1, 1}};
        return options;
    };
    // Sampling factors run from 1 to 4, and a baseline MCU holds at most ten blocks: "4x2,2x1,1x1"
    // needs 8 + 2 + 1 = 11. Quantisers have to fit a byte and can't be 0, so 0 and 256 lie just
    // outside on either side.
    const struct {
        const char* name;
        EncoderOptions options;
        JexJPEGImageInfo info;
        int32_t result;
    } cases[] = {
        {"quality 13", Options(13, kBaseline, kPresetHuffman), info, -102},
        {"method 404", Options(404, kBaseline, kPresetHuffman), info, -102},
        {"method -1", Options(UINT32_MAX, kBaseline, kPresetHuffman), info, -102},
        {"no colour type", kPreset, {100, 60, 3, 0}, -102},
        {"colour type 3", kPreset, {100, 60, 3, 3}, -102},
        {"no columns", kPreset, {0, 60, 3, 1}, -102},
        {"no rows", kPreset, {100, 0, 3, 1}, -102},
        {"no components", kPreset, {100, 60, 0, eJexJPEGColorNative}, -102},
        {"five components", kPreset, {100, 60, 5, eJexJPEGColorNative}, -102},
        {"quantiser 0", custom("1x1,1x1,1x1", [](auto& o) { o.customTables[1][7] = 0; }), info,
         -102},
        {"quantiser 256", custom("1x1,1x1,1x1", [](auto& o) { o.customTables[2][63] = 256; }), info,
         -102},
        {"table 4", custom("1x1,1x1,1x1", [](auto& o) { o.customTableOfComponent[1] = 4; }), info,
         -102},
        {"factor 0", custom("1x1,0x1,1x1"), info, -102},
        {"factor 5", custom("5x1,1x1,1x1"), info, -102},
        {"3 does not divide 4", custom("4x1,3x1,1x1"), info, -102},
        {"11 blocks", custom("4x2,2x1,1x1"), info, -102},
        {"scaled, factor 0", scaled(0), info, -102},
        {"optimiser without optimised tables", Options(401, kBaseline, kPresetHuffman), info, -108},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        // The options are accepted at first and refused together with the image. The same handle
        // is then asked twice: a refused beginning doesn't use it up, or the second answer would
        // be another code.
        ASSERT_EQ(Create(test.options), 0);
        EXPECT_EQ(JexJPEGEncoderBeginEncode(encoder, &test.info), test.result);
        EXPECT_EQ(JexJPEGEncoderEncodeToMemory(encoder, &test.info, &layout), test.result);
        EXPECT_TRUE(writer.bytes.empty());
    }
}

// These combinations are refused at creation already, whatever the image. Encoding from blocks
// isn't possible with preset options; ARefusedWriteEndsTheImage shows options that allow it.
TEST_F(EncoderFunctionsTest, RefusesOptionsThatExcludeEachOther) {
    EXPECT_EQ(Create(Options(8, kExtendedSequential, kCustomHuffman)), -102);
    EXPECT_EQ(encoder, nullptr);
    EXPECT_EQ(Create(kPreset, kEncodeBlocks), -102);
    EXPECT_EQ(JexJPEGEncoderCreate(nullptr, &kPreset, &encoder, 0), -102);
    EXPECT_EQ(JexJPEGEncoderCreate(&writer.Get(), nullptr, &encoder, 0), -102);
    // A null place for the handle counts as no error, unlike a null writer or null options.
    EXPECT_EQ(JexJPEGEncoderCreate(&writer.Get(), &kPreset, nullptr, 0), 0);
}

TEST_F(EncoderFunctionsTest, ChecksHuffmanTablesOfTheCaller) {
    ASSERT_EQ(Create(FlatBlocksOnly()), 0);
    // The drawn picture has AC coefficients, for which FlatBlocksOnly has no code. That comes to
    // light during encoding, so the writer isn't expected to be empty here.
    EXPECT_EQ(EncodePicture(), -108); // a symbol without a code
    EXPECT_EQ(writer.finishCalls, 0);

    // In a picture of one value all AC coefficients are zero, and the few codes suffice.
    std::ranges::fill(picture.samples, 77);
    ASSERT_EQ(Create(FlatBlocksOnly()), 0);
    EXPECT_EQ(EncodePicture(), 0);
    EXPECT_GE(
        PSNR(DecodeReference(writer.bytes, ReferenceColors::Converted).samples, picture.samples),
        45);

    // One bit gives two codes, and JPEG reserves the one made of ones, so a count of 2 is already
    // too much and 3 is impossible. 0x2C means a run of 2 and a size of 12, where baseline ends at
    // 10. Twice 255 codes and the one of one bit are 511, more than the 256 symbols of a byte.
    const struct {
        const char* name;
        std::function<void(EncoderOptions&)> change;
        int32_t result;
    } cases[] = {
        {"no codes", [](auto& o) { o.acCounts[0][0] = 0; }, -102},
        {"too many codes", [](auto& o) { o.acCounts[0][0] = 3; }, -102},
        {"a code of ones alone", [](auto& o) { o.acCounts[0][0] = 2; }, -102},
        {"a size that no DC value has", [](auto& o) { o.dcSymbols[0][11] = 12; }, -102},
        {"a size that no coefficient has", [](auto& o) { o.acSymbols[0][0] = 0x2C; }, -102},
        {"too many symbols", [](auto& o) { o.acCounts[0][14] = o.acCounts[0][15] = 255; }, -102},
        {"no such list", [](auto& o) { o.dcSelector[1] = 1; }, -102},
        {"table 2", [](auto& o) { o.acSelector[2] = 2; }, -108},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        // Each case spoils a fresh copy, so no mistake carries over to the next. These mistakes
        // are found before the first byte is written, unlike a missing code.
        EncoderOptions options = FlatBlocksOnly();
        test.change(options);
        ASSERT_EQ(Create(options), 0);
        EXPECT_EQ(EncodePicture(), test.result);
        EXPECT_TRUE(writer.bytes.empty());
    }
}

// A scheduler's tasks fail unseen until somebody waits for them.
TEST_F(EncoderFunctionsTest, ReportsARowThatFailedElsewhere) {
    if (JexThreading::GetProcessorCount() < 2)
        GTEST_SKIP() << "one processor has no work for others";
    // Static because function pointers are made from the lambdas below, which therefore can't
    // capture anything. It outlives the test, hence the separate reset for repeated runs.
    static uint32_t result;
    result = 0;
    std::ranges::fill(picture.samples, 77);
    // The first sample of row 20, so in the third row of blocks, rows 16 to 23. One sample that
    // differs from its neighbours is enough for AC coefficients.
    picture.samples[20 * 300] = 200; // its row of blocks has a symbol without a code
    ASSERT_EQ(Create(FlatBlocksOnly()), 0);
    EncoderParameters parameters = {.threadCount = 2};
    // A scheduler that runs each task at once, in the caller's thread. Submitting returns 0 even
    // if the task has failed; its result appears later, in the upper 32 bits of what the third
    // function returns. An encoder that ignored that value would report success.
    parameters.taskScheduler = {[](void*, void*) -> void* { return &result; },
                                [](void*, const JexThreading::Task* task) {
                                    result = task->function(task->context);
                                    return 0u;
                                },
                                [](void*) { return uint64_t{result} << 32; },
                                [] {},
                                [] {},
                                [](void*) {}};
    ASSERT_EQ(JexJPEGEncoderSetParameters(encoder, &parameters), 0);
    EXPECT_EQ(EncodePicture(), -108);
    // Proves that a task met the bad row. Had the calling thread done so itself, -108 would say
    // nothing about the scheduler.
    EXPECT_NE(result, 0u);
    EXPECT_EQ(writer.finishCalls, 0);
}

TEST_F(EncoderFunctionsTest, ScaledTablesStayWithinAByte) {
    // Zero, negative, huge and undefined scales have to give usable tables all the same, as do
    // limits of 0 and 65535. Baseline tables store a quantiser in one byte, from 1 to 255.
    for (const float scale :
         {0.0f, 0.01f, 1.0f, 2.5f, 640.0f, 1e30f, -1.0f, std::numeric_limits<float>::quiet_NaN()})
        for (const uint16_t maxValue : {uint16_t(0), uint16_t(100), uint16_t(UINT16_MAX)}) {
            EncoderOptions options = Options(kScaledTables, kBaseline, kOptimizedHuffman);
            options.scaledTables = {scale, 0.5f, 0x12, maxValue, {2, 1, 1}, {2, 1, 1}};
            ASSERT_EQ(Create(options), 0);
            ASSERT_EQ(EncodePicture(), 0);
            // A quantiser that isn't the one in the stream gives another picture.
            if (scale <= 1) {
                // Reached for 0, 0.01, 1 and -1. NaN is left out along with the large scales,
                // because a comparison with it is false.
                EXPECT_GE(PSNR(DecodeReference(writer.bytes, ReferenceColors::Converted).samples,
                               picture.samples),
                          25)
                    << scale;
            }
        }
}

// Noise and checkers have every symbol; small quantisers need large reciprocals.
TEST_F(EncoderFunctionsTest, HardPicturesSurviveEveryQuality) {
    std::minstd_rand random(5);
    for (const bool isChecker : {true, false}) {
        for (size_t i = 0; i < picture.samples.size(); ++i) {
            // Three samples share a pixel, and the picture is 100 pixels wide: sample 303 belongs
            // to pixel 101, row 1 and column 1, whose sum 2 makes it white. The checkers are thus
            // black and white, whereas the noise draws each sample by itself and is coloured.
            const size_t pixel = i / 3;
            const bool isWhite = isChecker ? (pixel / 100 + pixel % 100) % 2 == 0 : random() % 2;
            picture.samples[i] = isWhite ? 255 : 0;
        }
        for (uint32_t quality = 0; quality <= 12; ++quality)
            for (const uint8_t simdLevel : {0, 1})
                for (const uint32_t huffmanMode : {kSampledHuffman, kPresetHuffman}) {
                    // Both Huffman modes have their tables before the whole image has been seen,
                    // so these need a code for whatever may come. A missing one would end in an
                    // error.
                    SCOPED_TRACE("quality " + std::to_string(quality));
                    EncodeSettings settings = {.simdLevel = simdLevel};
                    settings.options = Options(quality, kBaseline, huffmanMode);
                    const EncodedStream stream = Encode(picture, settings);
                    ASSERT_EQ(stream.result, 0);
                    const ReferenceCoefficients found = ReadReferenceCoefficients(stream.bytes);
                    EXPECT_EQ(found.warnings, 0);
                    // Coarser quantisers may spoil such pictures, so for them a stream without
                    // warnings is enough.
                    if (quality >= 11) {
                        EXPECT_GE(
                            PSNR(DecodeReference(stream.bytes, ReferenceColors::Converted).samples,
                                 picture.samples),
                            30);
                    }
                }
    }
}

TEST_F(EncoderFunctionsTest, EncodesOneImage) {
    // Walks one handle through its life: nothing begun, inside the scan, finished. The refused
    // calls in between mustn't disturb the image, which the comparison with a plain encoding at
    // the end confirms.
    ASSERT_EQ(Create(kPreset), 0);
    EXPECT_EQ(Push(0, 60), -102); // nothing was begun
    ASSERT_EQ(JexJPEGEncoderBeginEncode(encoder, &info), 0);
    EXPECT_EQ(JexJPEGEncoderBeginEncode(encoder, &info), -102);
    EXPECT_EQ(EncodePicture(), -102);
    EXPECT_EQ(Push(0, 25), 0);
    EXPECT_EQ(JexJPEGEncoderWriteBytes(encoder, "x", 1), -102); // inside the scan
    EXPECT_EQ(Push(24, 36, 1), -102);                           // row 25 is the next one
    // A first column of 1 is accepted when the row is right, and the stream stays the same. These
    // rows are the last ones (25 + 35 = 60), which is what finishes the image.
    EXPECT_EQ(Push(25, 35, 1), 0);
    EXPECT_EQ(writer.finishCalls, 1);
    const Bytes stream = writer.bytes;

    // After the end images are answered with -105 and raw bytes with -104, and nothing more
    // reaches the writer.
    EXPECT_EQ(Push(0, 60), -105);
    EXPECT_EQ(EncodePicture(), -105);
    EXPECT_EQ(JexJPEGEncoderBeginEncode(encoder, &info), -105);
    EXPECT_EQ(JexJPEGEncoderWriteBytes(encoder, "x", 1), -104);
    EXPECT_EQ(writer.bytes, stream);
    // A new handle gets the whole picture at once and has to write what the two bands gave.
    ASSERT_EQ(Create(kPreset), 0);
    ASSERT_EQ(EncodePicture(), 0);
    EXPECT_EQ(writer.bytes, stream);
}

TEST_F(EncoderFunctionsTest, TellsWhichRowsABandCompletes) {
    ASSERT_EQ(Create(kPreset), 0); // 4:4:4, in steps of 16 rows with two threads
    EncoderParameters parameters = {};
    JexJPEGEncoderGetParameters(encoder, &parameters);
    parameters.threadCount = 2;
    MakeTaskScheduler(&parameters.taskScheduler, 0);
    ASSERT_EQ(JexJPEGEncoderSetParameters(encoder, &parameters), 0);
    // The picture keeps its 60 rows, so the four bands of ten stay within it.
    info.outputHeight = 40;
    ASSERT_EQ(JexJPEGEncoderBeginEncode(encoder, &info), 0);
    // Rows 0 to 9 complete nothing. Rows up to 19 complete the first 16, and rows up to 29 don't
    // reach 32. The last band ends the image, so the remaining 24 rows, 16 to 39, come out at
    // once, though they are no multiple of 16.
    const uint16_t expected[][2] = {{0, 0}, {0, 16}, {16, 0}, {16, 24}};
    for (uint16_t i = 0; i < 4; ++i) {
        JexJPEGStripe encoded = {};
        const JexJPEGStripe band = {uint16_t(10 * i), 0, 10, 100};
        // Asked before the band is pushed, since the answer depends on the rows that the encoder
        // has already received.
        ASSERT_EQ(JexJPEGEncoderGetBandInfo(encoder, band, &encoded), 0);
        EXPECT_EQ(encoded.firstRow, expected[i][0]);
        EXPECT_EQ(encoded.rowCount, expected[i][1]);
        EXPECT_EQ(encoded.columnCount, 100);
        EXPECT_EQ(Push(uint16_t(10 * i), 10), 0);
    }
    EXPECT_EQ(writer.finishCalls, 1);
}

TEST_F(EncoderFunctionsTest, ARefusedWriteEndsTheImage) {
    // 100 x 60 pixels need 13 columns and 8 rows of blocks, 104 in all, with 64 coefficients each.
    // Zeros can be coded with the single AC code, and the three components can share them.
    std::vector<int16_t> zeros(104 * 64); // the blocks of one component
    const JexJPEGStripe band = {0, 0, 60, 100};
    for (const uint32_t variant : {kEncodeSamples, kEncodeBlocks}) {
        SCOPED_TRACE(variant);
        EncoderOptions options = FlatBlocksOnly();
        SetCustomTables(options, "1x1,1x1,1x1", 5);
        std::ranges::fill(picture.samples, 77);
        // The layout isn't set back afterwards, so the blocks have to come after the samples in
        // this loop.
        if (variant == kEncodeBlocks)
            for (int c = 0; c < 3; ++c)
                layout.planes[c] = reinterpret_cast<uint8_t*>(zeros.data());
        ASSERT_EQ(Create(options, variant), 0);
        ASSERT_EQ(JexJPEGEncoderBeginEncode(encoder, &info), 0);
        // The writer fails after the beginning has succeeded and works again right after the push.
        // The answers that follow therefore come from what the encoder remembers, not from the
        // writer.
        writer.isFull = true;
        EXPECT_EQ(Push(0, 60), -105);
        writer.isFull = false;
        JexJPEGStripe encoded = {};
        EXPECT_EQ(JexJPEGEncoderGetBandInfo(encoder, band, &encoded), -105);
        EXPECT_EQ(Push(0, 60), -105);
        EXPECT_EQ(writer.finishCalls, 0);
    }
}

TEST_F(EncoderFunctionsTest, GoesOnWithWhatItBeganWith) {
    ASSERT_EQ(Create(kPreset), 0);
    ASSERT_EQ(EncodePicture(), 0);
    const Bytes expected = writer.bytes;
    ASSERT_EQ(Create(kPreset), 0);
    ASSERT_EQ(JexJPEGEncoderBeginEncode(encoder, &info), 0);
    ASSERT_EQ(Push(0, 30), 0);
    // Each of these would show in the result: a dead zone drops coefficients, and counting would
    // keep the second half from the writer. The setters accept them in the middle of an image, but
    // the equal bytes prove that it goes on with the values from its beginning.
    const EncoderParameters other = {.threadCount = 77, .useSimd = 0, .deadZone = 1};
    EXPECT_EQ(JexJPEGEncoderSetParameters(encoder, &other), 0);
    EXPECT_EQ(JexJPEGEncoderSetMode(encoder, kCountBytes), 0);
    ASSERT_EQ(Push(30, 30), 0);
    EXPECT_EQ(writer.bytes, expected);
}

TEST_F(EncoderFunctionsTest, CountsInsteadOfWriting) {
    for (const uint32_t huffmanMode : {kSampledHuffman, kOptimizedHuffman, kPresetHuffman}) {
        ASSERT_EQ(Create(Options(8, kBaseline, huffmanMode)), 0);
        ASSERT_EQ(EncodePicture(), 0);
        const size_t size = writer.bytes.size();
        ASSERT_EQ(Create(Options(8, kBaseline, huffmanMode)), 0);
        // Counting and writing exclude each other. The refusal leaves the handle usable, as the
        // next line shows.
        EXPECT_EQ(JexJPEGEncoderSetMode(encoder, kCountBytes | kWriteBytes), -108);
        ASSERT_EQ(JexJPEGEncoderSetMode(encoder, kCountBytes), 0);
        ASSERT_EQ(EncodePicture(), 0);
        uint32_t counted = 0;
        EXPECT_EQ(JexJPEGEncoderGetEncodedSize(encoder, &counted), 0);
        EXPECT_EQ(counted, size);
        EXPECT_TRUE(writer.bytes.empty());
        EXPECT_EQ(writer.finishCalls, 0);
    }
    // What was only counted isn't missing later.
    ASSERT_EQ(Create(kPreset), 0);
    ASSERT_EQ(JexJPEGEncoderSetMode(encoder, kCountBytes), 0);
    // An empty comment: the marker and a length of 2, which counts its own two bytes. The size is
    // passed along because the string contains a zero. The bytes are counted and not written, and
    // the stream below has to be whole without them.
    ASSERT_EQ(JexJPEGEncoderWriteBytes(encoder, "\xFF\xFE\0\2", 4), 0);
    ASSERT_EQ(JexJPEGEncoderSetMode(encoder, kWriteBytes), 0);
    ASSERT_EQ(EncodePicture(), 0);
    EXPECT_EQ(ReadReferenceCoefficients(writer.bytes).warnings, 0);
    EXPECT_EQ(writer.finishCalls, 1);
}

TEST_F(EncoderFunctionsTest, WritesSegmentsOfTheCaller) {
    // One byte more than a segment can hold. The 16-bit length includes its own two bytes, so
    // 65533 + 2 = 65535 is the limit.
    const Bytes payload(65534, 'p');
    const auto write = [&](uint16_t size, uint8_t index) {
        const JexJPEGMarkerSegment segment = {payload.data(), size, index};
        return JexJPEGEncoderWriteMarkerSegment(encoder, &segment);
    };
    ASSERT_EQ(Create(kPreset), 0);
    EXPECT_EQ(write(65534, 1), -102);
    // The index is added to 0xE0: 1 gives APP1 (0xE1) and 30 a comment (0xFE), while 16, 29 and 31
    // would give 0xF0, 0xFD and 0xFF.
    for (const uint8_t index : {16, 29, 31}) // markers that mean something else, or nothing
        EXPECT_EQ(write(5, index), -102);
    EXPECT_EQ(write(65533, 1), 0);
    EXPECT_EQ(write(5, 30), 0); // a comment
    EXPECT_EQ(JexJPEGEncoderWriteBytes(encoder, nullptr, 5), -102);
    ASSERT_EQ(EncodePicture(), 0);
    EXPECT_EQ(ReadReferenceCoefficients(writer.bytes).warnings, 0);
    const Bytes start = {0xFF, 0xD8, 0xFF, 0xE1, 0xFF, 0xFF, 'p'};
    EXPECT_TRUE(std::equal(start.begin(), start.end(), writer.bytes.begin()));
    // It begins after two bytes of start marker, two of APP1 and 65535 of length and payload: 2 +
    // 2 + 65535 = 65539. Its own length is 5 + 2 = 7, and the quantisation tables (0xFFDB) follow
    // at once.
    const Bytes comment = {0xFF, 0xFE, 0, 7, 'p', 'p', 'p', 'p', 'p', 0xFF, 0xDB};
    EXPECT_TRUE(std::equal(comment.begin(), comment.end(), writer.bytes.begin() + 65539));

    ASSERT_EQ(Create(kPreset), 0);
    EXPECT_EQ(write(12, 14), 0); // in place of the encoder's own
    ASSERT_EQ(EncodePicture(), 0);
    EXPECT_EQ(writer.bytes[FindMarker(writer.bytes, kAPP14) + 4], 'p');
    EXPECT_ANY_THROW(FindMarker(writer.bytes, kAPP14, 1));
}

TEST_F(EncoderFunctionsTest, SchedulersAreWholeOrNone) {
    ASSERT_EQ(Create(kPreset), 0);
    EncoderParameters parameters = {};
    JexJPEGEncoderGetParameters(encoder, &parameters);
    MakeTaskScheduler(&parameters.taskScheduler, 0);
    parameters.taskScheduler.wait = nullptr;
    // The setter takes the incomplete scheduler; the image is what fails, before the first byte.
    ASSERT_EQ(JexJPEGEncoderSetParameters(encoder, &parameters), 0);
    EXPECT_EQ(EncodePicture(), -353);
    EXPECT_TRUE(writer.bytes.empty());
    // The kinds without workers run nothing: that can't be a success.
    for (const uint32_t kind : {1, 2, 4}) {
        ASSERT_EQ(Create(kPreset), 0);
        // Fills in the scheduler again, including the wait function that was removed above.
        MakeTaskScheduler(&parameters.taskScheduler, kind);
        parameters.threadCount = 4;
        ASSERT_EQ(JexJPEGEncoderSetParameters(encoder, &parameters), 0);
        // Any error will do, as long as tasks that never ran don't pass for a finished image.
        EXPECT_NE(EncodePicture(), 0);
        EXPECT_EQ(writer.finishCalls, 0);
    }
}

TEST_F(EncoderFunctionsTest, PreviewNeedsItsMode) {
    ASSERT_EQ(Create(kPreset), 0);
    JexJPEGTaskScheduler scheduler;
    MakeTaskScheduler(&scheduler, 0);
    EXPECT_EQ(JexJPEGEncoderSetPreviewTaskScheduler(encoder, &scheduler), -120);
    EXPECT_EQ(JexJPEGEncoderSetPreviewPlanes(encoder, &layout), -120);
    // The mode has to come first, because both setters refuse without it. Writing goes on beside
    // the preview.
    ASSERT_EQ(JexJPEGEncoderSetMode(encoder, kWriteBytes | kShowPreview), 0);
    EXPECT_EQ(JexJPEGEncoderSetPreviewTaskScheduler(encoder, &scheduler), 0);
    EXPECT_EQ(EncodePicture(), 0); // nowhere to show it
}

TEST_F(EncoderFunctionsTest, PreviewPlanesWaitForRows) {
    Bytes shown(picture.samples.size());
    // A copy of the picture's layout, so the steps are the same and the shown samples can be
    // compared byte by byte. Only the buffer is another one, filled with zeros.
    JexJPEGPlaneLayout planes = layout;
    for (int c = 0; c < 3; ++c)
        planes.planes[c] = shown.data() + c;
    ASSERT_EQ(Create(kPreset), 0);
    ASSERT_EQ(JexJPEGEncoderSetMode(encoder, kWriteBytes | kShowPreview), 0);
    ASSERT_EQ(JexJPEGEncoderBeginEncode(encoder, &info), 0);
    ASSERT_EQ(JexJPEGEncoderSetPreviewPlanes(encoder, &planes), 0);
    // The planes were set once, before a push that completes nothing. They have to stay in force
    // until the second push brings the total to 32 rows, whose 32 * 300 = 9600 bytes are then
    // compared.
    ASSERT_EQ(Push(0, 5), 0); // not a row of MCUs yet
    ASSERT_EQ(Push(5, 27), 0);
    const size_t end = 32 * 300;
    EXPECT_GE(PSNR({shown.begin(), shown.begin() + end},
                   {picture.samples.begin(), picture.samples.begin() + end}),
              35);
    // The planes have been used up by the rows before. The last 28 rows are encoded but not shown,
    // so their part of the buffer stays zero.
    ASSERT_EQ(Push(32, 28), 0); // without planes of its own
    EXPECT_TRUE(std::all_of(shown.begin() + end, shown.end(), [](uint8_t v) { return v == 0; }));
}

// Refuses at the beginning, or else claims to have read the band at row 0 without touching the
// layout.
class RefusingReader final : public TiledContentReader {
public:
    bool Begin(uint32_t, uint32_t) override { return begins; }
    bool Read(JexJPEGStripe band, JexJPEGPlaneLayout*) override { return band.firstRow < 1; }
    void End() override { ++endCalls; }

    bool begins = false;
    int endCalls = 0;
};

TEST_F(EncoderFunctionsTest, ReadersMayRefuse) {
    RefusingReader reader;
    ASSERT_EQ(Create(kPreset), 0);
    EXPECT_EQ(JexJPEGEncoderEncodeImage(encoder, &info, &reader.Get()), -350);
    // End belongs to a Begin that succeeded: no call here, but one below, although reading fails
    // there.
    EXPECT_EQ(reader.endCalls, 0);
    EXPECT_EQ(JexJPEGEncoderEncodeImage(encoder, &info, &reader.Get()), -350); // it stays failed
    ASSERT_EQ(Create(kPreset), 0);
    reader.begins = true;
    EXPECT_EQ(JexJPEGEncoderEncodeImage(encoder, &info, &reader.Get()), -102); // no planes
    EXPECT_EQ(reader.endCalls, 1);
    ASSERT_EQ(Create(kPreset), 0);
    // A copy of the reader's functions with one missing, so the reader itself stays as it was.
    JexJPEGTiledContentReader unreadable = reader.Get();
    unreadable.read = nullptr;
    EXPECT_EQ(JexJPEGEncoderEncodeImage(encoder, &info, &unreadable), -102);
}

TEST_F(EncoderFunctionsTest, ClassesThrowTheCode) {
    Encoder fine(writer, kPreset);
    fine.EncodeToMemory(info, layout);
    EXPECT_EQ(ReadReferenceCoefficients(writer.bytes).warnings, 0);
    try {
        // The class passes on the code that the C functions return for a finished handle. FAIL
        // catches the case that nothing is thrown.
        fine.EncodeToMemory(info, layout);
        FAIL();
    } catch (const Exception& exception) {
        EXPECT_EQ(exception.GetCode(), -105);
    }
    EXPECT_THROW(Encoder(writer, Options(8, kExtendedSequential, kCustomHuffman)), Exception);
}

// Every way through the encoder, for the failures below.
std::vector<EncodeSettings> AllDrivers() {
    // Five sets of options with two sources each and one run with a preview make eleven drivers.
    // They use three threads, so failures also strike while several rows are being worked on.
    std::vector<EncodeSettings> all;
    for (const EncoderOptions& options :
         {Options(5, kBaseline, kPresetHuffman), Options(9, kBaseline, kSampledHuffman),
          Options(9, kBaseline, kOptimizedHuffman), Options(9, kProgressiveRefinedTwice, 0),
          Options(402, kBaseline, kOptimizedHuffman)})
        for (const SourceKind source : {SourceKind::Memory, SourceKind::Bands})
            all.push_back({.options = options, .threadCount = 3, .source = source});
    all.push_back({.threadCount = 3, .mode = kWriteBytes | kShowPreview});
    return all;
}

// Tables that are known beforehand need some MCU rows for each thread, whatever the image's height.
TEST(EncoderFailuresTest, MemoryFollowsTheRowsAtWork) {
    const Picture picture = DrawPicture(2000, 3000, 3);
    for (const uint32_t huffmanMode : {kPresetHuffman, kSampledHuffman}) {
        EncodeSettings settings = {.threadCount = 4};
        settings.options = Options(5, kBaseline, huffmanMode);
        // The samples alone take 2000 * 3000 * 3 = 18 million bytes, and the limit is about 4.2
        // million. An encoder that kept the coefficients of the whole image couldn't succeed. The
        // picture is drawn before the limit is set, and the limit is reset before anything is
        // checked.
        CountingMemory::LimitTo(4 << 20);
        const EncodedStream stream = Encode(picture, settings);
        CountingMemory::LimitTo(0);
        EXPECT_EQ(stream.result, 0);
    }
}

TEST(EncoderFailuresTest, EveryFailedWriteIsReported) {
    const Picture picture = DrawPicture(700, 500, 3);
    for (const EncodeSettings& driver : AllDrivers()) {
        EncodeSettings settings = driver;
        EncodedStream stream;
        // Lets a later write fail in each turn until the number lies beyond the last write and the
        // image succeeds. The loop thus visits each write without knowing how many there are, and
        // ends with a whole stream to check.
        do {
            ++settings.failingWrite;
            stream = Encode(picture, settings);
            if (stream.result != 0) {
                EXPECT_EQ(stream.result, -105);
                EXPECT_EQ(stream.finishCalls, 0u);
            }
        } while (stream.result != 0);
        // Makes sure that at least one turn has failed; otherwise the loop would have tested
        // nothing.
        EXPECT_GT(settings.failingWrite, 1u);
        EXPECT_EQ(ReadReferenceCoefficients(stream.bytes).warnings, 0);
    }
}

TEST(EncoderFailuresTest, EveryFailedAllocationIsReported) {
    const Picture picture = DrawPicture(300, 100, 3);
    for (const EncodeSettings& settings : AllDrivers()) {
        const EncodedStream expected = Encode(picture, settings);
        ASSERT_EQ(expected.result, 0);
        // Taken after a complete encoding, so the count below shows what a single attempt leaves
        // behind, whether it fails or succeeds.
        const uint64_t blocksBefore = CountingMemory::BlocksOut();
        EncodedStream stream;
        uint64_t n = 0;
        do {
            // From the nth allocation on they fail, with n growing until the encoder needs fewer
            // than that. Switching the failures off comes before the checks, which may allocate
            // memory themselves.
            CountingMemory::FailFrom(++n);
            stream = Encode(picture, settings);
            CountingMemory::FailFrom(0);
            EXPECT_EQ(CountingMemory::BlocksOut(), blocksBefore);
            if (stream.result != 0) {
                EXPECT_EQ(stream.result, -103);
                EXPECT_EQ(stream.finishCalls, 0u);
            }
        } while (stream.result != 0);
        EXPECT_GT(n, 5u);
        // The attempt that got through has to equal the undisturbed stream: an allocation that
        // failed unnoticed would show as other bytes.
        EXPECT_EQ(stream.bytes, expected.bytes);
    }
}

} // namespace
