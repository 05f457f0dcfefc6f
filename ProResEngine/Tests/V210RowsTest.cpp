/*
 * Tests the packing of 16-bit 4:2:2 rows into v210, where three 10-bit samples share a 32-bit
 * word. Random samples are written in the source layout by PutW216, packed by the code under test
 * and read back by GetV210, so the comparison is between plain lists of samples. The kernels for
 * whole groups are tested first, then the row function that also has to finish incomplete groups
 * and refuse unsuitable strides. Guarded pictures catch access beyond the rows.
 */
#include "Stores/V210Rows.h"

#include "GuardedPicture.h"
#include "KernelForms.h"
#include "ReferenceRgb.h"
#include "Stores/StoreTables.h"

#include <cstring>
#include <vector>

using namespace ProResDecoder;

namespace {

class V210Packing : public KernelForms {};
INSTANTIATE_KERNEL_FORMS(V210Packing);

// Cb, Y', Cr, Y' of 10 bits each, and so on.
std::vector<uint16_t> RandomSamples(int32_t count, std::mt19937& random) {
    std::vector<uint16_t> samples(static_cast<size_t>(count));
    for (uint16_t& sample : samples)
        sample = uint16_t(random() % 1024);
    return samples;
}

// Puts the 10 bits at the top of a little-endian 16-bit word, with six zero bits below: 512
// becomes 0x8000, stored as 00 80.
void PutW216(uint8_t* dst, const std::vector<uint16_t>& samples) {
    for (const uint16_t sample : samples) {
        *dst++ = uint8_t(sample << 6);
        *dst++ = uint8_t(sample >> 2);
    }
}

// The two bits above a word's last sample count with it: they have to be 0.
std::vector<uint16_t> GetV210(const uint8_t* src, int32_t groups) {
    std::vector<uint16_t> samples;
    for (int32_t i = 0; i < groups * 4; ++i) {
        // A group is 16 bytes: four words with 12 samples, which make 6 pixels. The first sample
        // sits in the lowest bits.
        const uint32_t word = LittleEndianWord(src + i * 4);
        samples.insert(samples.end(),
                       {uint16_t(word & 1023), uint16_t(word >> 10 & 1023), uint16_t(word >> 20)});
    }
    return samples;
}

} // namespace

TEST_P(V210Packing, PutsThreeSamplesIntoAWord) {
    std::mt19937 random(9);
    for (const int32_t groups : {0, 1, 2, 3, 8}) {
        // 12 samples take 24 bytes here and 16 in the target. The extra byte keeps both pictures
        // from being empty when there are 0 groups.
        GuardedPicture source(size_t(groups) * 24 + 1, 1, 24, GuardedEnd::Last);
        GuardedPicture target(size_t(groups) * 16 + 1, 1, 16, GuardedEnd::Last);
        const std::vector<uint16_t> samples = RandomSamples(groups * 12, random);
        PutW216(source.Row(0) + 1, samples);
        Select(*PackV210GroupsSSE2, *PackV210GroupsAVX2)(source.Row(0) + 1, target.Row(0) + 1,
                                                         groups);
        EXPECT_EQ(GetV210(target.Row(0) + 1, groups), samples);
    }
}

TEST_P(V210Packing, EndsWithAWholePairAndBlack) {
    constexpr int32_t kRows = 3;
    std::mt19937 random(10);
    for (const int32_t width : kGuardedWidths) {
        SCOPED_TRACE(width);
        // The source is read in whole pairs and the target written in whole groups. A width of 7
        // has 4 pairs, or 16 samples, and 2 groups, or 24 samples.
        const int32_t groups = (width + 5) / 6, pairs = (width + 1) / 2;
        GuardedPicture source(size_t(pairs) * 8, kRows, pairs * 8, GuardedEnd::Last);
        // The stride leaves a gap of 4 bytes between rows, so packing has to follow the stride
        // instead of running on.
        GuardedPicture target(size_t(groups) * 16, kRows, groups * 16 + 4, GuardedEnd::Last);
        std::vector<std::vector<uint16_t>> expected;
        for (int32_t row = 0; row < kRows; ++row) {
            expected.push_back(RandomSamples(pairs * 4, random));
            PutW216(source.Row(row), expected.back());
            // Samples alternate between chroma at even and luma at odd positions, so the rest of
            // the last group is 512 and 64 in turn, which is black.
            while (expected.back().size() < size_t(groups) * 12)
                expected.back().push_back(expected.back().size() % 2 == 0 ? 512 : 64);
        }
        PackW216RowsToV210(source.Row(0), source.RowBytes(), target.Row(0), target.RowBytes(),
                           width, kRows, GetParam());
        for (int32_t row = 0; row < kRows; ++row)
            EXPECT_EQ(GetV210(target.Row(row), groups), expected[size_t(row)]);
    }
}

TEST_P(V210Packing, LeavesRowsThatAreTooShort) {
    const std::vector<uint8_t> source(7 * 4 * 2, 0x40);
    std::vector<uint8_t> target(4 * 32, 1);
    const std::vector<uint8_t> untouched = target;
    // 7 pixels need two groups, 32 bytes, so 31 is one byte short. Starting 64 bytes in keeps both
    // rows inside the vector for each of these strides, so that a stray write shows up in the
    // comparison.
    for (const int32_t stride : {31, 0, -32})
        PackW216RowsToV210(source.data(), 28, target.data() + 64, stride, 7, 2, GetParam());
    // Here the stride is sufficient, but there are no rows to pack.
    PackW216RowsToV210(source.data(), 28, target.data(), 32, 7, 0, GetParam());
    EXPECT_EQ(target, untouched);
}
