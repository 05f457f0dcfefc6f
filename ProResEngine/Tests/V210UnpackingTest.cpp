/*
 * Tests the opposite direction to packing: v210 words are spread into 16-bit samples with the 10
 * bits at the top. V216Sample extracts a single sample straight from the packed bytes and serves
 * as the reference for both tests. One runs the SSE2, AVX2 and AVX-512 kernels on whole groups,
 * the other the row function on widths that end inside a group.
 */
#include "Sources/V210Unpacking.h"

#include "GuardedPicture.h"
#include "KernelForms.h"
#include "ReferenceRgb.h"

#include <vector>

using namespace ProResEncoder;

namespace {

uint16_t Little16(const uint8_t* bytes) {
    return uint16_t(bytes[0] | bytes[1] << 8);
}

uint16_t V216Sample(const uint8_t* v210, int32_t index) {
    // Three samples to a word: index 7 is in word 2, at byte 8, shifted down by 10. The final
    // shift moves it to the top of 16 bits.
    return uint16_t((LittleEndianWord(v210 + index / 3 * 4) >> (index % 3 * 10) & 1023) << 6);
}

class V210Unpacking : public WideKernelForms {};
INSTANTIATE_WIDE_KERNEL_FORMS(V210Unpacking);

} // namespace

TEST_P(V210Unpacking, GivesTheSamplesOfWholeGroups) {
    std::mt19937 random(7);
    for (const int32_t groups : {0, 1, 2, 4, 11}) {
        GuardedPicture source(size_t(groups) * 16 + 1, 1, 16, GuardedEnd::Last);
        GuardedPicture target(size_t(groups) * 24 + 1, 1, 24, GuardedEnd::Last);
        source.FillRandomly(random);
        // From here on a write to the source faults, so a kernel that touches its input can't go
        // unnoticed.
        source.MakeReadOnly();
        Select(*UnpackV210GroupsSSE2, *UnpackV210GroupsAVX2,
               *UnpackV210GroupsAVX512)(source.Row(0) + 1, target.Row(0) + 1, groups);
        for (int32_t i = 0; i < groups * 12; ++i)
            ASSERT_EQ(Little16(target.Row(0) + 1 + 2 * i), V216Sample(source.Row(0) + 1, i)) << i;
    }
}

TEST(V210Rows, UnpackInWholePairs) {
    constexpr int32_t kRows = 3;
    std::mt19937 random(7);
    for (const int32_t width : kGuardedWidths)
        for (const bool bottomUp : {false, true}) {
            SCOPED_TRACE(testing::Message() << "width " << width << " bottom up " << bottomUp);
            // Input comes in whole groups of 16 bytes, output in whole pairs of 8. A width of 1
            // reads 16 bytes but may write only 8, and the strip's guard catches the rest of the
            // group if it is written.
            const int32_t used = (width + 5) / 6 * 16;
            const int32_t pairBytes = (width + 1) / 2 * 8;
            // Bottom-up rows have a negative stride and no gap, top-down rows a gap of 4 bytes.
            GuardedPicture source(size_t(used), kRows, bottomUp ? -used : used + 4,
                                  GuardedEnd::Last);
            GuardedPicture strip(size_t(pairBytes), kRows, pairBytes, GuardedEnd::Last);
            source.FillRandomly(random);
            source.MakeReadOnly();
            UnpackV210Rows(source.Row(0), source.RowBytes(), strip.Row(0), strip.RowBytes(), width,
                           kRows, 1);
            for (int32_t row = 0; row < kRows; ++row)
                for (int32_t i = 0; i < pairBytes / 2; ++i)
                    ASSERT_EQ(Little16(strip.Row(row) + 2 * i), V216Sample(source.Row(row), i));
        }
}
