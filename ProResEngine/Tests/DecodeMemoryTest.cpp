// What happens when memory runs out, and when it is taken.
#include "FailingAllocations.h"
#include "ProResEngine/ProResDecoder.h"
#include "SourcePicture.h"
#include "Syntax/PixelFormats.h"
#include "TestEncoder.h"

#include <gtest/gtest.h>
#include <vector>

using namespace ProResDecoder;

namespace {

// 4:2:2 with a row buffer, or 4:4:4 with alpha.
struct Case {
    uint32_t codec;
    uint32_t pixelFormat;
    bool hasAlpha;
};

// Encodes one frame for the case up front, with allocations unlimited, so that only the decoder's
// own are counted later.
class DecodeMemory : public testing::TestWithParam<Case> {
protected:
    // Neither size is a multiple of 16, so cut macroblocks are decoded too.
    static constexpr uint32_t kWidth = 200, kHeight = 70;

    DecodeMemory()
        : mFrame(TestEncoder()
                     .Encode({GetParam().codec, 1, GetParam().hasAlpha},
                             MakePicture(ProResPixelFormat::kB64a, kWidth, kHeight, 6).frame)
                     .bytes),
          mPixels(kWidth * kHeight * 8) {}

    // The limit holds only around DecodeFrame. It is lifted before returning, so that neither the
    // test framework nor the next Create runs into it.
    int32_t Decode(ProResDecoderHandle* decoder, int allocations) {
        const BufferChunk chunk = {mFrame.data(), mFrame.size(), nullptr};
        // Rows are 8 bytes a pixel apart for both cases. That is exact for "b64a"; ARGB fills only
        // the first half of each.
        const TargetPicture target = {.pixels = mPixels.data(),
                                      .rowBytes = kWidth * 8,
                                      .width = kWidth,
                                      .height = kHeight,
                                      .output = {.pixelFormat = GetParam().pixelFormat}};
        allocationsLeft = allocations;
        const int32_t result = DecodeFrame(decoder, &chunk, &target, nullptr);
        allocationsLeft = kEnough;
        return result;
    }

private:
    std::vector<uint8_t> mFrame;
    std::vector<uint8_t> mPixels;
};

} // namespace

TEST_P(DecodeMemory, AFailedAllocationIsAnAnswerAndLeavesTheDecoderUsable) {
    int failures = 0;
    // Allows one allocation more each round until the first decode succeeds, so that each
    // allocation on the way fails once. The decoder is new each time, because one that has decoded
    // keeps its memory and would ask for less.
    for (int allowed = 0;; ++allowed) {
        ProResDecoderHandle* const decoder = Create(1, nullptr);
        const int32_t result = Decode(decoder, allowed);
        // The same handle must work after the failure, without being created anew.
        EXPECT_EQ(Decode(decoder, kEnough), 0);
        // All that the next frame needs is there.
        EXPECT_EQ(Decode(decoder, 0), 0);
        Destroy(decoder);
        if (result == 0)
            break;
        ASSERT_EQ(result, -108) << allowed;
        ++failures;
    }
    // Guards against a loop that ends at once because no allocation was ever refused, which would
    // prove nothing.
    EXPECT_GT(failures, 3);
}
INSTANTIATE_TEST_SUITE_P(Roads, DecodeMemory,
                         testing::Values(Case{kApch, ProResPixelFormat::kArgb8, false},
                                         Case{kAp4h, ProResPixelFormat::kB64a, true}));

// Here Create itself runs out, after 0 to 3 allocations, and must answer with null. The limit is
// lifted before the check, as a failing check allocates for its message.
TEST(DecodeMemoryOfHandles, NoDecoderIsANullHandle) {
    for (int allowed = 0; allowed < 4; ++allowed) {
        allocationsLeft = allowed;
        ProResDecoderHandle* const decoder = Create(3, nullptr);
        allocationsLeft = kEnough;
        EXPECT_EQ(decoder, nullptr) << allowed;
    }
}
