// Encoders on several threads at once, each with work on the pool.
#include "EncoderHarness.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

using namespace JexJPEG;

namespace {

TEST(JPEGEncoderThreadsTest, EncodersDoNotDisturbEachOther) {
    const uint32_t codings[][2] = {{kBaseline, kPresetHuffman},
                                   {kBaseline, kSampledHuffman},
                                   {kProgressive, kOptimizedHuffman}};
    std::vector<std::thread> threads;
    for (uint32_t i = 0; i < 6; ++i) {
        threads.emplace_back([&coding = codings[i % 3], i] {
            const Picture picture = DrawPicture(300 + i, 400, 3);
            Bytes shown(picture.samples.size());
            EncodeSettings settings = {.threadCount = 4,
                                       .mode = kWriteBytes | kShowPreview,
                                       .source = i < 3 ? SourceKind::Memory : SourceKind::Bands,
                                       .preview = &shown};
            settings.options = Options(i + 3, coding[0], coding[1]);
            const EncodedStream expected = Encode(picture, settings);
            EXPECT_EQ(expected.result, 0);
            for (int turn = 0; turn < 5; ++turn)
                EXPECT_EQ(Encode(picture, settings).bytes, expected.bytes);
        });
    }
    for (std::thread& thread : threads)
        thread.join();
}

// A writer that gives up in the middle leaves no work behind.
TEST(JPEGEncoderThreadsTest, AFailureWaitsForTheOthers) {
    const Picture picture = DrawPicture(900, 900, 3);
    EncodeSettings settings = {.options = Options(12, kBaseline, kPresetHuffman)};
    for (uint64_t n = 1; n < 6; ++n) {
        settings.failingWrite = n;
        EXPECT_EQ(Encode(picture, settings).result, -105);
    }
}

} // namespace
