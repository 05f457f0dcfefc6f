// What happens when memory or threads run out, anywhere in a frame.
#include "Common/AlignedBuffer.h"
#include "FailingAllocations.h"
#include "SourcePicture.h"
#include "TestEncoder.h"

#include <gtest/gtest.h>

TEST(EncodeMemory, AFailedAllocationIsAnAnswerAndLeavesTheEncoderUsable) {
    const SourcePicture source = MakePicture(ProResPixelFormat::kB64a, 200, 70, 6);
    const SourcePicture noise = MakeNoise(ProResPixelFormat::kB64a, 900, 700, 1);
    const ProResFrameSettings settings = {kAp4h, 1, true}, half = {kApco, 0, false};
    const std::vector<uint8_t> expected = TestEncoder().Encode(settings, source.frame).bytes;
    std::vector<uint8_t> output(4'000'000);

    int failures = 0;
    // Raises the limit until the frame succeeds: 0, 1, 2, 3, 4, 6, 8, 11 and on by about a
    // quarter, so that failures come early and late in a frame without trying every count.
    for (int allowed = 0;; allowed = allowed * 5 / 4 + 1) {
        // New in each round, so that no buffer kept from an earlier round saves an allocation.
        TestEncoder encoder(2);
        const auto encodeWith = [&](int allocations, const ProResFrameSettings& frameSettings,
                                    const SourcePicture& picture) {
            allocationsLeft = allocations;
            const int32_t result =
                ProResEncoder::EncodeFrame(encoder.Handle(), &frameSettings, &picture.frame,
                                           output.data(), int32_t(output.size()), nullptr, nullptr);
            // Lifted at once, as the checks of the test allocate too.
            allocationsLeft = kEnough;
            return result;
        };
        const int32_t result = encodeWith(allowed, half, noise);
        // After a frame of another type and size has failed, the same encoder must give the bytes
        // of a fresh one.
        ASSERT_EQ(encoder.Encode(settings, source.frame).bytes, expected) << allowed;
        if (result == 0)
            break;
        ASSERT_EQ(result, -108) << allowed;
        ++failures;
    }
    // Without this the test would also pass if the limit had no effect.
    EXPECT_GT(failures, 5);
}

TEST(EncodeMemory, NoEncoderIsANullHandle) {
    for (int allowed = 0; allowed < 3; ++allowed) {
        allocationsLeft = allowed;
        ProResEncoderHandle* handle = ProResEncoder::Create(4, nullptr);
        allocationsLeft = kEnough;
        EXPECT_EQ(handle, nullptr) << allowed;
    }
}

TEST(EncodeMemory, AMovedBufferIsEmpty) {
    AlignedBuffer<uint8_t> first;
    first.Reserve(100);
    const AlignedBuffer<uint8_t> second(std::move(first));
    EXPECT_EQ(second.Capacity(), 100u);
    // Asks for less than 100, so that a capacity left behind by the move could make this skip the
    // allocation.
    first.Reserve(50);
    EXPECT_NE(first.Data(), nullptr);
}
