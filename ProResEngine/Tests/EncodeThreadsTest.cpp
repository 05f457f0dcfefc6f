/*
 * Encodes noise, first to compare the bytes that encoders with different numbers of threads
 * return, then to check random shapes against their budget and the decoder. Both tests keep their
 * encoders from frame to frame, so state left behind by a frame of another type or layout can show
 * up as well.
 */
#include "DecodedFrame.h"
#include "SourcePicture.h"
#include "TestEncoder.h"

#include <gtest/gtest.h>

#include <random>

using namespace ProResPixelFormat;

TEST(EncodeThreads, TheNumberOfThreadsDoesNotChangeTheFrame) {
    TestEncoder one(1), two(2), three(3), many(64);
    for (const uint32_t layout : {kV210, kY416, kB64a})
        for (const uint32_t codec : {kApcn, kAp4h}) {
            SCOPED_TRACE(testing::Message() << codec << " from " << layout);
            const SourcePicture source = MakeNoise(layout, 1290, 400, layout);
            const ProResFrameSettings settings = {codec, 1, true};
            const std::vector<uint8_t> frame = one.Encode(settings, source.frame).bytes;
            EXPECT_EQ(two.Encode(settings, source.frame).bytes, frame);
            EXPECT_EQ(three.Encode(settings, source.frame).bytes, frame);
            EXPECT_EQ(many.Encode(settings, source.frame).bytes, frame);
            // A second run on the same encoder must not be influenced by the first.
            EXPECT_EQ(one.Encode(settings, source.frame).bytes, frame);
        }
}

// Noise of any shape, partly on a plain ground: sizes are hard to predict, so that some of these
// need budgets for single slices.
TEST(EncodeThreads, NoiseOfAnyShapeDecodesWithinItsBudget) {
    // The seed is fixed, so the cases repeat exactly; one more draw anywhere changes those that
    // follow.
    std::mt19937 random(5);
    const auto between = [&](uint32_t low, uint32_t high) {
        return low + random() % (high - low + 1);
    };
    TestEncoder encoder;
    for (int i = 0; i < 60; ++i) {
        const uint32_t layout = std::array{kV216, k2vuy, kY408, kArgb8, kY416}[between(0, 4)];
        const uint32_t codec = kCodecs[between(0, 5)];
        const uint32_t width = between(1, 900);
        const uint32_t height = between(2, i % 4 == 0 ? 900 : 100);
        // 33 rows, for instance, split into fields of 17 and 16, which need two macroblock rows
        // and one.
        const uint32_t interlaceMode = height % 32 == 1 ? 0 : between(0, 2); // the decoder's limit
        SCOPED_TRACE(testing::Message() << i << ": " << codec << " from " << layout << ", " << width
                                        << " x " << height << ", interlace " << interlaceMode);

        SourcePicture source = MakeNoise(layout, width, height, uint32_t(i));
        // Zero to nine tenths of the bytes, counted from the start, lose their noise.
        const size_t plainBytes = source.bytes.size() * between(0, 9) / 10;
        std::fill_n(source.bytes.begin(), plainBytes, uint8_t{128});
        const EncodedFrame frame = encoder.Encode({codec, interlaceMode, false}, source.frame);
        ASSERT_EQ(frame.result, 0);
        EXPECT_LE(int64_t(frame.bytes.size()),
                  ProResCodec::GetTargetFrameBytes(codec, int64_t{width} * height, layout) + 15);
        EXPECT_EQ(DecodeFrame(codec, frame.bytes).error, "");
    }
}
