// FFmpeg decodes pictures that consist of the packed headers and of what the arithmetic encoder
// makes. Every tree block is a slice of its own, so that nothing is predicted from another.
#include "UnitStream.h"

#include <algorithm>
#include <random>

using namespace Wendrix::MfxHwH265Encode;

namespace {

// The field holds thirty times the level: 6.2 x 30 = 186.
constexpr uint8_t kLevel6Point2 = 186; // no picture here is too large for it

// Holds the parameter sets of a one-picture stream. A test sets further fields after construction
// and before Decode, which writes the sets and every slice from them.
struct CodedPicture {
    SPSRecord sps{.sps_temporal_id_nesting_flag = 1};
    PPSRecord pps{};
    int treeBlockSize = 16;

    CodedPicture(int width, int height, int log2TreeBlock, int log2CodingBlock)
        : treeBlockSize(1 << log2TreeBlock) {
        sps.layers.general.profile_idc = 1;
        sps.layers.general.profile_compatibility_flags = 0x60000000;
        sps.layers.general.level_idc = kLevel6Point2;
        sps.pic_width_in_luma_samples = width;
        sps.pic_height_in_luma_samples = height;
        sps.log2_min_luma_coding_block_size_minus3 = log2CodingBlock - 3;
        sps.log2_diff_max_min_luma_coding_block_size = log2TreeBlock - log2CodingBlock;
        // Transforms go from 4 samples up to the tree block's size, but not beyond 32: the
        // difference is 3 for tree blocks of 64 and 32, and 2 for 16.
        sps.log2_diff_max_min_luma_transform_block_size = std::min(log2TreeBlock, 5) - 2;
    }

    // packBlock(writer, x, y, qp) codes the tree block there, up to its end.
    template<class PackBlock>
    Bytes Decode(std::mt19937& random, const PackBlock& packBlock) const {
        UnitStream stream;
        stream.AddParameterSets({.layers = sps.layers, .vps_temporal_id_nesting_flag = 1}, sps,
                                pps);
        // Counts the tree blocks row by row, the order in which slices give their address. 200 x
        // 136 in blocks of 64 makes 4 x 3 = 12 slices.
        uint32_t address = 0;
        for (int y = 0; y < int(sps.pic_height_in_luma_samples); y += treeBlockSize)
            for (int x = 0; x < int(sps.pic_width_in_luma_samples); x += treeBlockSize) {
                const int qp = int(random() % 52);
                const SliceHeaderRecord slice{.slice_segment_address = address,
                                              .slice_type = kSliceI,
                                              .first_slice_segment_in_pic_flag = address == 0,
                                              .slice_qp_delta = int8_t(qp - 26)};
                stream.Add([&](BitstreamWriter& writer) {
                    HeaderPacker::PackSSH(
                        writer,
                        {.nal_unit_type = kIDRWithLeadingPictures, .nuh_temporal_id_plus1 = 1}, sps,
                        pps, slice, nullptr, false, nullptr);
                    // The header has ended with the stop bit and alignment, so the arithmetic code
                    // begins at a whole byte.
                    writer.InitArithmeticEncoder();
                    packBlock(writer, x, y, qp);
                });
                ++address;
            }
        const TemporaryFile file(".hevc", stream.Contents());
        return RunTool("ffmpeg -v error -i " + file.Path() + " -f rawvideo -");
    }
};

// The state that a slice with this quantizer begins with: ITU-T H.265, 9.3.2.2
uint8_t InitContext(int initValue, int qp) {
    // 139 gives slope -5 and offset 72. At qp 0 the state is 72, which means symbol 1 and state 8.
    // At qp 26, -130 >> 4 rounds down to -9, and 63 becomes symbol 0 and state 0. 154 has slope 0
    // and gives 64 at any qp.
    const int slope = (initValue >> 4) * 5 - 45, offset = ((initValue & 15) << 3) - 16;
    const int state = std::clamp((slope * qp >> 4) + offset, 1, 126);
    return uint8_t(state < 64 ? 63 - state : state); // from 64 on, that is also the symbol's bit
}

// Raw samples in a quadtree that is split at random.
class RawTree {
public:
    // One object serves one tree block. Contexts and depths start anew with it, as each tree block
    // is a slice and sees no neighbours: depth 0 on both sides is never deeper than the block at
    // hand.
    RawTree(BitstreamWriter& writer, const CodedPicture& picture, const Bytes& samples, int qp,
            std::mt19937& random)
        : mWriter(writer), mSPS(picture.sps), mSamples(samples),
          mRandom(random), mSplit{InitContext(139, qp), InitContext(141, qp), InitContext(157, qp)},
          mPartMode(InitContext(184, qp)), mLeft(64 / 8), mAbove(64 / 8) {}

    void Pack(int x, int y, int size, int depth) {
        const int width = int(mSPS.pic_width_in_luma_samples);
        const int height = int(mSPS.pic_height_in_luma_samples);
        // A part that lies wholly outside the picture isn't coded at all.
        if (x >= width || y >= height)
            return;
        const bool fits = x + size <= width && y + size <= height;
        const bool isSmallest = size == 8;
        // A block across the edge must be split, and one of 64 too, since raw blocks end at 32.
        // Blocks of 8 don't cross the edge, as the tests' widths and heights are multiples of 8.
        const bool isSplit = !isSmallest && (!fits || size == 64 || mRandom() % 2);
        int &left = mLeft[y / 8 % 8], &above = mAbove[x / 8 % 8];
        // The flag is written only where the decoder can't tell by itself. Its context is the
        // number of neighbours, left and above, that are split deeper than this block.
        if (fits && !isSmallest)
            mWriter.EncodeDecision(&mSplit[(left > depth) + (above > depth)], isSplit);
        if (isSplit) {
            const int half = size / 2;
            // Upper left, upper right, lower left, lower right. Later parts use the depths that
            // earlier ones have stored.
            for (int part = 0; part < 4; ++part)
                Pack(x + part % 2 * half, y + part / 2 * half, half, depth + 1);
            return;
        }
        // One entry stands for 8 samples, so a block of 32 sets 4 on each side for the blocks to
        // its right and below.
        std::fill_n(&left, size / 8, depth);
        std::fill_n(&above, size / 8, depth);
        // Only the smallest coding block says how it is partitioned; 1 keeps it whole.
        if (isSmallest)
            mWriter.EncodeDecision(&mPartMode, 1);
        mWriter.EncodeTerminateAndFlush(); // raw samples follow
        const uint8_t* plane = mSamples.data();
        PackSamples(plane + y * width + x, width, size);
        plane += width * height;
        // The two chroma planes follow the luma plane, each with half its width and height and so
        // a quarter of its size.
        for (int chroma = 0; chroma < 2; ++chroma, plane += width * height / 4)
            PackSamples(plane + y / 2 * (width / 2) + x / 2, width / 2, size / 2);
        // Raw samples interrupt the arithmetic code, which starts afresh behind them. The contexts
        // go on from where they were.
        mWriter.InitArithmeticEncoder();
    }

private:
    void PackSamples(const uint8_t* samples, int rowBytes, int size) {
        // Rows lie rowBytes apart in the plane but follow each other directly in the stream. The
        // last argument is the place in the source, in bits.
        for (int row = 0; row < size; ++row)
            mWriter.PutBitsFromBuffer(uint32_t(size) * 8, samples, uint32_t(row * rowBytes) * 8);
    }

    BitstreamWriter& mWriter;
    const SPSRecord& mSPS;
    const Bytes& mSamples;
    std::mt19937& mRandom;
    uint8_t mSplit[3], mPartMode;
    std::vector<int> mLeft, mAbove; // depths in the tree block
};

// The order of groups in a block, and of coefficients in a group
struct Place {
    int x, y;
};
// Each diagonal runs from the lower left to the upper right. The index is the place in coding
// order, which is gone through backwards, from 15 to 0.
constexpr Place kDiagonals[] = {{0, 0}, {0, 1}, {1, 0}, {0, 2}, {1, 1}, {2, 0}, {0, 3}, {1, 2},
                                {2, 1}, {3, 0}, {1, 3}, {2, 2}, {3, 1}, {2, 3}, {3, 2}, {3, 3}};

// The levels of a block of 16 x 16 samples, the last of which isn't 0: ITU-T H.265, 7.3.8.11
class Residual {
public:
    using Levels = int[16][16];

    // One object serves one block: the contexts begin as in a new slice, and no group counts as
    // coded yet.
    Residual(BitstreamWriter& writer, int qp) : mWriter(writer) {
        const auto init = [&](uint8_t* contexts, std::initializer_list<int> values) {
            for (const int value : values)
                *contexts++ = InitContext(value, qp);
        };
        init(mLastX, {125, 127, 140, 109});
        init(mLastY, {125, 127, 140, 109});
        init(mCodedGroup, {91, 171});
        init(mSignificant, {111, 107, 125, 141, 179, 153, 125});
        init(mAboveOne,
             {140, 92, 137, 138, 140, 152, 138, 139, 153, 74, 149, 92, 139, 107, 122, 152});
        init(mAboveTwo, {138, 153, 136, 167});
    }

    void Pack(const Levels& levels) {
        // 7 is the largest prefix for 16 samples, so no 0 ends it. It stands for 12, to which the
        // suffix adds 3. Each context serves two bins, and the four bypass bins below are both
        // suffixes.
        for (uint8_t* const last : {mLastX, mLastY}) // prefix 7 and suffix 3 are place 15
            for (int bin = 0; bin < 7; ++bin)
                mWriter.EncodeDecision(&last[bin / 2], 1);
        for (int bin = 0; bin < 4; ++bin)
            mWriter.EncodeBypass(1);
        for (int group = 15; group >= 0; --group)
            PackGroup(levels, group);
    }

private:
    void PackGroup(const Levels& levels, int group) {
        const auto [groupX, groupY] = kDiagonals[group];
        int values[16];
        for (int n = 0; n < 16; ++n)
            values[n] = levels[4 * groupY + kDiagonals[n].y][4 * groupX + kDiagonals[n].x];
        // The groups to the right and below come earlier in this order, so their entries are
        // final. The fifth row and column of mIsCoded stay false and stand for the outside of the
        // block.
        const bool right = mIsCoded[groupY][groupX + 1], below = mIsCoded[groupY + 1][groupX];
        const bool isCoded = group == 0 || std::ranges::any_of(values, [](int v) { return v; });
        mIsCoded[groupY][groupX] = isCoded;
        // Group 15 has the last level and group 0 counts as coded even when it is all zeros, so
        // neither has a flag.
        if (group > 0 && group < 15)
            mWriter.EncodeDecision(&mCodedGroup[right || below], isCoded);
        if (!isCoded)
            return;
        PackSignificance(values, group, right, below);
        PackValues(values, group);
    }

    void PackSignificance(const int (&values)[16], int group, bool right, bool below) {
        // In such a group the flag has promised a level. If the other 15 are 0, the one at place 0
        // can't be, and its bin is left out.
        bool isImplied = group > 0 && group < 15; // that the first one counts, when no other does
        // In the last group, place 15 is known from the last position and has no bin of its own.
        for (int n = group == 15 ? 14 : 15; n >= 0; --n) {
            if (n > 0 || !isImplied)
                mWriter.EncodeDecision(&mSignificant[SignificanceContext(n, group, right, below)],
                                       values[n] != 0);
            isImplied = isImplied && values[n] == 0;
        }
    }

    static int SignificanceContext(int n, int group, bool right, bool below) {
        const auto [x, y] = kDiagonals[n];
        if (group == 0 && n == 0)
            return 0;
        // The more likely a level is, the higher the number: near the top when the group to the
        // right is coded, near the left side when the one below is. In a later group with just the
        // right one coded, a place in row 0 gets 1 + 2 + 3 = 6.
        const int nearness = right && below ? 2
                             : right        ? std::max(2 - y, 0)
                             : below        ? std::max(2 - x, 0)
                             : x + y == 0   ? 2
                                            : x + y < 3;
        return 1 + nearness + (group > 0 ? 3 : 0);
    }

    void PackValues(const int (&values)[16], int group) {
        // The choice depends on how the previously coded group ended: mRun is still 0 if that one
        // had a flagged level above one. So it must be read before the reset below.
        const int set = (group > 0 ? 2 : 0) + (mRun == 0);
        mRun = 1;
        int flags = 0, firstAboveOne = -1;
        // At most 8 levels of a group get this flag, and the first of them above one also gets the
        // next. The rest is left to PackRemaining.
        for (int n = 15; n >= 0 && flags < 8; --n) {
            if (values[n] == 0)
                continue;
            const bool isAboveOne = std::abs(values[n]) > 1;
            mWriter.EncodeDecision(&mAboveOne[4 * set + mRun], isAboveOne);
            // Climbs to 3 with levels of one. After a larger level it stays 0 for the rest of the
            // group.
            mRun = isAboveOne ? 0 : mRun == 0 ? 0 : std::min(mRun + 1, 3);
            if (isAboveOne && firstAboveOne < 0)
                firstAboveOne = n;
            ++flags;
        }
        if (firstAboveOne >= 0)
            mWriter.EncodeDecision(&mAboveTwo[set], std::abs(values[firstAboveOne]) > 2);
        for (int n = 15; n >= 0; --n)
            if (values[n] != 0)
                mWriter.EncodeBypass(values[n] < 0);
        int rice = 0, coded = 0;
        for (int n = 15; n >= 0; --n) {
            if (values[n] == 0)
                continue;
            // The smallest size that the flags leave open: 3 for the level with both flags, 2 for
            // others among the first 8, and 1 behind them. A flagged level of 1 is below 2 and
            // thus complete, while one of 5 leaves 3 to be coded.
            const int known = ++coded > 8 ? 1 : n == firstAboveOne ? 3 : 2;
            const int size = std::abs(values[n]);
            if (size < known)
                continue;
            PackRemaining(size - known, rice);
            // Larger levels make the next remainders start with more plain bits. From rice 0, a
            // level of 4 raises it to 1, and then it takes one above 6. The change must come after
            // the level itself is coded.
            if (size > 3 << rice)
                rice = std::min(rice + 1, 4);
        }
    }

    void PackRemaining(int value, int rice) {
        int length = rice, prefix = value >> rice;
        if (prefix > 3) {
            value -= 3 << rice;
            // Each further one in the prefix doubles the range of the suffix. With rice 0, 9
            // leaves 6, and the loop takes off 1 and 2: prefix 5, and the rest 3 in 2 bits, so
            // 11111 0 11.
            for (prefix = 3; value >= 1 << length; ++prefix)
                value -= 1 << length++;
        }
        for (; prefix > 0; --prefix)
            mWriter.EncodeBypass(1);
        mWriter.EncodeBypass(0);
        // Writes just the lowest `length` bits. For a short prefix that cuts off the part which
        // the prefix has told: 5 with rice 1 is 110 and then 1.
        while (--length >= 0)
            mWriter.EncodeBypass(value >> length & 1);
    }

    BitstreamWriter& mWriter;
    uint8_t mLastX[4], mLastY[4], mCodedGroup[2], mSignificant[7], mAboveOne[16], mAboveTwo[4];
    bool mIsCoded[5][5] = {};
    int mRun = 1; // of small levels; 0 after a larger one
};

} // namespace

TEST(CodedPictures, FFmpegDecodesRawSamplesInRandomQuadtrees) {
    std::mt19937 random(5);
    const struct {
        int width, height, log2TreeBlock;
    } cases[] = {{64, 64, 6}, {200, 136, 6}, {72, 104, 5}, {136, 40, 4}};
    for (const auto& [width, height, log2TreeBlock] : cases) {
        SCOPED_TRACE(testing::Message() << width << " x " << height);
        CodedPicture picture(width, height, log2TreeBlock, 3);
        picture.sps.chroma_format_idc = 1;
        picture.sps.pcm_enabled_flag = 1;
        // The filter would otherwise change samples that must come back exactly.
        picture.sps.pcm_loop_filter_disabled_flag = 1;
        picture.sps.pcm_sample_bit_depth_luma_minus1 = 7;
        picture.sps.pcm_sample_bit_depth_chroma_minus1 = 7;
        // Raw blocks go from 8 up to the tree block's size, but not beyond 32. RawTree splits
        // blocks of 64 for that reason.
        picture.sps.log2_diff_max_min_pcm_luma_coding_block_size = std::min(log2TreeBlock, 5) - 3;

        Bytes samples(width * height * 3 / 2);
        for (uint8_t& sample : samples)
            sample = random() % 4 ? uint8_t(random()) : 0; // zeros need emulation prevention
        const Bytes decoded =
            picture.Decode(random, [&](BitstreamWriter& writer, int x, int y, int qp) {
                RawTree(writer, picture, samples, qp, random).Pack(x, y, picture.treeBlockSize, 0);
                // Ends the slice behind its one tree block, with the same kind of bin that
                // announces raw samples.
                writer.EncodeTerminateAndFlush();
            });
        EXPECT_TRUE(decoded == samples);
    }
}

// Thousands of bins in a row, with all states and ranges
TEST(CodedPictures, FFmpegDecodesLevelsWithoutLoss) {
    std::mt19937 random(7);
    constexpr int kWidth = 176, kHeight = 96;
    // Coding blocks are as large as tree blocks, so there is no split flag, but a partition mode
    // is coded.
    CodedPicture picture(kWidth, kHeight, 4, 4);
    picture.sps.layers.general.profile_idc = 4; // grey
    // Without transform and quantization the levels are the differences from the prediction, which
    // makes the result exact at any qp.
    picture.pps.transquant_bypass_enabled_flag = 1;

    Bytes samples(kWidth * kHeight);
    const Bytes decoded =
        picture.Decode(random, [&](BitstreamWriter& writer, int x, int y, int qp) {
            // Both change from block to block, so that dense and nearly empty blocks with small
            // and large levels occur.
            const int spread = 1 << random() % 8, rareness = 1 << random() % 8;
            Residual::Levels levels;
            for (int row = 0; row < 16; ++row)
                for (int column = 0; column < 16; ++column) {
                    int& level = levels[row][column];
                    level = random() % rareness ? 0 : int(random() % (2 * spread)) - spread;
                    // Residual gives the lower right corner as the place of the last level, so it
                    // must not be 0.
                    if (row + column == 30 && level == 0)
                        level = 1;
                    // With no neighbours to predict from, each sample is predicted as 128. Levels
                    // go from -128 to 127, so the sum fits a byte.
                    samples[(y + row) * kWidth + x + column] = uint8_t(128 + level);
                }
            uint8_t bypass = InitContext(154, qp), partMode = InitContext(184, qp);
            uint8_t isLikely = InitContext(184, qp), hasLevels = InitContext(141, qp);
            // The order in which a decoder expects the elements: no transform, whole block,
            // direction, presence of levels, the levels.
            writer.EncodeDecision(&bypass, 1);
            writer.EncodeDecision(&partMode, 1);
            writer.EncodeDecision(&isLikely, 1); // the first of the likely directions
            writer.EncodeBypass(0);
            writer.EncodeDecision(&hasLevels, 1);
            Residual(writer, qp).Pack(levels);
            writer.EncodeTerminateAndFlush();
        });
    EXPECT_TRUE(decoded == samples);
}
