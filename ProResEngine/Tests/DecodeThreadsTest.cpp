/*
 * Checks that decoding gives the same bytes however the work is spread. One test compares decoders
 * of several thread counts with a single-threaded one; the other runs two decoders at once on
 * different frames and then compares their pictures with ones decoded alone.
 */
#include "SourcePicture.h"
#include "TestDecoder.h"
#include "TestEncoder.h"

#include <gtest/gtest.h>

#include <thread>

using namespace ProResPixelFormat;

namespace {

// Rows without a gap, whose last macroblock is cut: neighbours must not touch each other's rows.
constexpr uint32_t kWidth = 717, kHeight = 243;

std::vector<uint8_t> EncodeNoise(uint32_t codec) {
    const SourcePicture source = MakeNoise(kY416, kWidth, kHeight, codec);
    return TestEncoder().Encode({codec, 1, true}, source.frame).bytes;
}

} // namespace

TEST(DecodeThreads, TheNumberOfThreadsDoesNotChangeThePicture) {
    // Each decoder is kept across codecs and layouts, so state left from one format would also
    // show as a difference.
    TestDecoder one(1), three(3), many(64);
    for (const uint32_t codec : {kApch, kAp4h}) {
        const std::vector<uint8_t> frame = EncodeNoise(codec);
        for (const uint32_t layout : {k2vuy, kV210, kV216, kY416, kArgb8}) {
            SCOPED_TRACE(testing::Message() << codec << " to " << layout);
            const std::vector<uint8_t> picture = one.Decode(frame, layout, kWidth, kHeight).bytes;
            EXPECT_EQ(three.Decode(frame, layout, kWidth, kHeight).bytes, picture);
            EXPECT_EQ(many.Decode(frame, layout, kWidth, kHeight).bytes, picture);
        }
    }
}

TEST(DecodeThreads, DecodersWorkSideBySide) {
    const std::vector<uint8_t> frames[] = {EncodeNoise(kApch), EncodeNoise(kAp4h)};
    std::vector<uint8_t> pictures[2][4];
    std::thread callers[2];
    // Each caller has its own decoder and writes only to its own row of pictures, so no lock is
    // needed.
    for (size_t i = 0; i < 2; ++i)
        callers[i] = std::thread([&, i] {
            TestDecoder decoder;
            for (std::vector<uint8_t>& picture : pictures[i])
                picture = decoder.Decode(frames[i], kArgb8, kWidth, kHeight).bytes;
        });
    // The pictures may be read only after both threads have ended.
    for (std::thread& caller : callers)
        caller.join();
    for (size_t i = 0; i < 2; ++i)
        for (const std::vector<uint8_t>& picture : pictures[i])
            EXPECT_EQ(picture, TestDecoder(1).Decode(frames[i], kArgb8, kWidth, kHeight).bytes);
}
