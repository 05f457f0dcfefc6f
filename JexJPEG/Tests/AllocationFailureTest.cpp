// Whichever allocation fails, the answer says so and every block goes back.
#include "DecoderHarness.h"
#include "Pictures.h"

#include <gtest/gtest.h>

namespace {

TEST(AllocationFailureTest, LeavesNothingBehind) {
    if (!HasTool("cjpeg"))
        GTEST_SKIP() << "cjpeg is not installed";
    const struct {
        const char* arguments;
        DecodeSettings settings;
    } cases[] = {
        {"", {}},
        {"", {.schedulerKind = 3, .stripes = true}},
        {"", {.buffered = false}},
        {"-restart 1", {.threadCount = 3}},
        {"-progressive", {}},
        {"-sample 1x1 -scans <(echo '0;1;2;')", {}},
        {"", {.options = {3, 3, 0, 0, nullptr}}},
    };
    for (const auto& decode : cases) {
        SCOPED_TRACE(decode.arguments);
        const Bytes stream = MakeStream(
            std::string("cjpeg ") + decode.arguments + " -outfile out.jpg in.ppm", 300, 100);
        const DecodedImage expected = Decode(stream, decode.settings);
        ASSERT_EQ(expected.result, 0);
        uint64_t n = 0;
        bool failed = true;
        while (failed) {
            const uint64_t before = CountingMemory::Allocations();
            CountingMemory::FailFrom(++n);
            const DecodedImage image = Decode(stream, decode.settings);
            CountingMemory::FailFrom(0);
            failed = CountingMemory::Allocations() - before >= n;
            if (image.result == 0)
                EXPECT_EQ(image, expected) << n; // it made do with fewer bands
            else
                EXPECT_EQ(image.result, eJexJPEGErrorInsufficientMemory) << n;
            ASSERT_EQ(CountingMemory::BlocksOut(), 0u) << n;
            ASSERT_LT(n, 1000u);
        }
        EXPECT_GT(n, 5u);
    }
}

} // namespace
