#include "Common/AlignedBuffer.h"
#include "ReferenceBlocks.h"
#include "Sources/SourceFetch.h"
#include "Stores/PixelStores.h"
#include "Stores/ScalarLayouts.h"

#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

using namespace ProResDecoder;
using namespace ProResPixelFormat;
using ProResCodec::kChroma422;
using ProResCodec::kChroma444;

namespace {

constexpr int32_t kAlphaStride = 128; // 16 samples of 4 bytes, and the next macroblock's

const StoreMember& FindMember(uint32_t format, uint32_t chromaFormat, bool alpha,
                              uint32_t hReduction = 0, uint32_t vReduction = 0) {
    const StoreMember* found = nullptr;
    int32_t count = 0;
    for (const auto& family : {kPacked422Stores, kYCbCrAStores, kFloatStores, kSmallBlockStores})
        for (const StoreMember& member : family)
            if (member.storeFormat == format && member.chromaFormat == chromaFormat &&
                member.alpha == alpha && member.hReduction == hReduction &&
                member.vReduction == vReduction) {
                found = &member;
                ++count;
            }
    if (count != 1)
        throw std::logic_error("a combination has " + std::to_string(count) + " stores");
    return *found;
}

// A macroblock with its surroundings, which no store may touch.
class Output {
public:
    Output(uint32_t seed, bool aligned, bool bottomUp)
        : mStride(bottomUp ? -kRowBytes : kRowBytes), mBegin(aligned ? 32 : 35) {
        mBytes.Reserve(kBytes);
        std::mt19937 random(seed);
        for (size_t i = 0; i < kBytes; ++i)
            mBytes.Data()[i] = uint8_t(random());
    }
    uint8_t* Row(int32_t row) {
        return mBytes.Data() + (mStride < 0 ? 16 : 1) * kRowBytes + mBegin + row * mStride;
    }
    int32_t Stride() const { return mStride; }
    std::vector<uint8_t> Bytes() const { return {mBytes.Data(), mBytes.Data() + kBytes}; }

private:
    static constexpr int32_t kRowBytes = 16 * 16 + 64;
    static constexpr size_t kBytes = 18 * kRowBytes;
    AlignedBuffer<uint8_t> mBytes;
    int32_t mStride;
    int32_t mBegin;
};

// Exactly as large as the store may read.
struct Input {
    std::vector<int16_t> blocks;
    std::vector<uint8_t> alpha;
};

Input MakeInput(const StoreMember& member, std::mt19937& random) {
    const uint32_t samples = ProResCodec::BlocksPerMacroblock(member.chromaFormat) *
                             (8 >> member.hReduction) * (8 >> member.vReduction);
    Input input{std::vector<int16_t>(samples), {}};
    // The 8-, 10- and 13-bit ranges, their ends, and what lies far outside.
    const int32_t range = 1 << (8 + random() % 9);
    for (int16_t& sample : input.blocks)
        sample = int16_t(int32_t(random() % uint32_t(range)) - range / 2);
    if (member.alpha)
        input.alpha.resize(15 * kAlphaStride + 64);
    for (uint8_t& sample : input.alpha)
        sample = uint8_t(random());
    return input;
}

void CallStore(PixelStore* store, Output& output, int32_t rows, const Input& input) {
    store(output.Row(0), input.blocks.data(), output.Stride(), rows,
          input.alpha.empty() ? nullptr : input.alpha.data(), kAlphaStride, 1, nullptr);
    _mm_sfence();
}

template<typename Layout>
constexpr std::array<StoreMember, 4> MakeReferences() {
    return {MakeMember<ScalarLayout<Layout>, kChroma422, false>(),
            MakeMember<ScalarLayout<Layout>, kChroma422, true>(),
            MakeMember<ScalarLayout<Layout>, kChroma444, false>(),
            MakeMember<ScalarLayout<Layout>, kChroma444, true>()};
}

template<typename Layout>
constexpr std::array<StoreMember, 2> MakeOpaqueReferences() {
    return {MakeMember<ScalarLayout<Layout>, kChroma422, false>(),
            MakeMember<ScalarLayout<Layout>, kChroma444, false>()};
}

template<typename Layout>
constexpr auto MakeReferencesBySize() {
    return JoinMembers(MakeMembersBySize<ScalarLayout<Layout>, kChroma422, false>(),
                       MakeMembersBySize<ScalarLayout<Layout>, kChroma422, true>(),
                       MakeMembersBySize<ScalarLayout<Layout>, kChroma444, false>(),
                       MakeMembersBySize<ScalarLayout<Layout>, kChroma444, true>());
}

constexpr auto kReferences = JoinMembers(
    MakeOpaqueReferences<ScalarV216>(), MakeOpaqueReferences<ScalarW216>(),
    MakeOpaqueReferences<ScalarW210>(),
    MakeMembersBySize<ScalarLayout<Scalar2vuy>, kChroma422, false>(),
    MakeMembersBySize<ScalarLayout<Scalar2vuy>, kChroma444, false>(),
    MakeReferencesBySize<ScalarR408>(), MakeReferencesBySize<ScalarY408>(),
    MakeReferences<ScalarV408>(), MakeReferences<ScalarY416>(), MakeReferences<ScalarR4fl>());

std::string Name(const StoreMember& member) {
    std::string name;
    for (const int32_t shift : {24, 16, 8, 0})
        name += char(member.storeFormat >> shift);
    return name + (member.chromaFormat == kChroma422 ? " 4:2:2" : " 4:4:4") +
           (member.alpha ? " alpha " : " ") + std::to_string(member.hReduction) + "," +
           std::to_string(member.vReduction);
}

} // namespace

TEST(YCbCrStores, MatchTheScalarForm) {
    std::mt19937 random(12);
    for (const StoreMember& reference : kReferences) {
        SCOPED_TRACE(Name(reference));
        const StoreMember& member =
            FindMember(reference.storeFormat, reference.chromaFormat, reference.alpha,
                       reference.hReduction, reference.vReduction);
        for (int32_t rows = 0; rows <= 16 >> reference.vReduction; ++rows)
            for (const bool aligned : {false, true})
                for (const bool bottomUp : {false, true}) {
                    const Input input = MakeInput(member, random);
                    const uint32_t seed = random();
                    Output expected(seed, aligned, bottomUp), actual(seed, aligned, bottomUp);
                    CallStore(reference.store, expected, rows, input);
                    CallStore(aligned ? member.alignedStore : member.store, actual, rows, input);
                    ASSERT_EQ(actual.Bytes(), expected.Bytes()) << rows << " rows";
                }
    }
}

// The smallest blocks are stored by the scalar form itself. Sample i of the macroblock is i - 128,
// so that it becomes the code value i.
TEST(YCbCrStores, PlaceTheSamplesOfTheSmallestBlocks) {
    using Bytes = std::vector<uint8_t>;
    int16_t blocks[24];
    for (int32_t i = 0; i < 24; ++i)
        blocks[i] = int16_t(i - 128);
    const auto expect = [&](uint32_t format, uint32_t chromaFormat, uint32_t h, uint32_t v,
                            const std::vector<Bytes>& expected) {
        const StoreMember& member = FindMember(format, chromaFormat, false, h, v);
        Bytes output(64);
        member.store(output.data(), blocks, 16, int32_t(expected.size()), nullptr, 0, 1, nullptr);
        for (size_t row = 0; row < expected.size(); ++row) {
            const auto begin = output.begin() + ptrdiff_t(row) * 16;
            EXPECT_EQ(Bytes(begin, begin + ptrdiff_t(expected[row].size())), expected[row])
                << Name(member) << " row " << row;
        }
    };
    expect(k2vuy, kChroma422, 2, 3, {{8, 1, 10, 1, 9, 2, 11, 3}, {12, 4, 14, 5, 13, 6, 15, 7}});
    expect(k2vuy, kChroma422, 3, 2, {{8, 1, 10, 2}, {9, 1, 11, 3}, {12, 4, 14, 6}, {13, 5, 15, 7}});
    expect(k2vuy, kChroma422, 3, 3, {{4, 1, 5, 1}, {6, 2, 7, 3}});
    expect(k2vuy, kChroma444, 2, 3, {{8, 1, 10, 1, 16, 2, 18, 3}, {12, 4, 14, 5, 20, 6, 22, 7}});
    expect(k2vuy, kChroma444, 3, 3, {{4, 1, 5, 1}, {6, 2, 7, 3}});
    constexpr uint8_t a = 255;
    expect(kY408, kChroma422, 2, 3,
           {{a, 0, 8, 10, a, 1, 8, 10, a, 2, 9, 11, a, 3, 9, 11},
            {a, 4, 12, 14, a, 5, 12, 14, a, 6, 13, 15, a, 7, 13, 15}});
    expect(kY408, kChroma444, 3, 2,
           {{a, 0, 8, 10, a, 2, 16, 18},
            {a, 1, 9, 11, a, 3, 17, 19},
            {a, 4, 12, 14, a, 6, 20, 22},
            {a, 5, 13, 15, a, 7, 21, 23}});
    expect(kY408, kChroma444, 3, 3, {{a, 0, 4, 5, a, 1, 8, 9}, {a, 2, 6, 7, a, 3, 10, 11}});
    expect(kR408, kChroma422, 3, 3, {{a, 0, 4, 5, a, 0, 4, 5}, {a, 0, 6, 7, a, 0, 6, 7}});
}

// The alpha plane is never reduced: a pixel takes the top left sample of its area.
TEST(YCbCrStores, SampleTheAlphaOfReducedPictures) {
    uint8_t alpha[16 * 16];
    for (int32_t i = 0; i < 256; ++i)
        alpha[i] = uint8_t(i);
    const int16_t blocks[12 * 64] = {};
    int32_t sizes = 0;
    for (const auto& family : {kYCbCrAStores, kSmallBlockStores})
        for (const StoreMember& member : family) {
            if (member.storeFormat != kR408 || !member.alpha)
                continue;
            ++sizes;
            const int32_t h = member.hReduction, v = member.vReduction;
            uint8_t output[16 * 64];
            member.store(output, blocks, 64, 16 >> v, alpha, 16, 1, nullptr);
            for (int32_t row = 0; row < 16 >> v; ++row)
                for (int32_t column = 0; column < 16 >> h; ++column)
                    ASSERT_EQ(output[row * 64 + column * 4], (row << v) * 16 + (column << h))
                        << Name(member);
        }
    EXPECT_EQ(sizes, 20); // ten from either chroma format
}

// The first pixel, or pair of pixels, of a uniform macroblock.
TEST(YCbCrStores, KnownValues) {
    using Bytes = std::vector<uint8_t>;
    const auto expect = [](uint32_t format, int16_t luma, int16_t cb, int16_t cr,
                           const Bytes& expected) {
        int16_t blocks[12 * 64];
        for (int32_t i = 0; i < 12 * 64; ++i)
            blocks[i] = i < 4 * 64 ? luma : i / 64 % 2 == 0 ? cb : cr;
        for (const uint32_t chromaFormat : {kChroma422, kChroma444}) {
            const StoreMember& member = FindMember(format, chromaFormat, false);
            Bytes output(256);
            member.store(output.data(), blocks, 256, 1, nullptr, 0, 1, nullptr);
            output.resize(expected.size());
            EXPECT_EQ(output, expected) << Name(member);
        }
    };
    expect(k2vuy, 0, -128, 127, {1, 128, 254, 128});
    expect(k2vuy, 200, -300, 300, {1, 254, 254, 254});
    expect(kR408, 127, -128, 127, {255, 239, 0, 255});
    expect(kR408, -112, -300, 300, {255, 0, 0, 255});
    expect(kR408, -111, 0, 1, {255, 1, 128, 129});
    expect(kY408, 127, -128, -300, {255, 255, 0, 0});
    expect(kV408, 300, -300, 0, {1, 254, 128, 235});
    expect(kV216, -4097, 0, 4095, {0x00, 0x80, 0x00, 0x00, 0xF8, 0xFF, 0x00, 0x00});
    expect(kW216, 600, -600, 0, {0x00, 0x01, 0xC0, 0xFE, 0x00, 0x80, 0xC0, 0xFE});
    expect(kW210, 600, -600, 0, {0x04, 0x00, 0xFB, 0x03, 0x00, 0x02, 0xFB, 0x03});
    expect(kY416, 1, -5000, 5000, {0xFF, 0xFF, 0x08, 0x80, 0x00, 0x00, 0xF8, 0xFF});
    expect(kR4fl, -3584, 0, 4095, // 1, 0, 128 / 255, 1
           {0, 0, 0x80, 0x3F, 0, 0, 0, 0, 0x81, 0x80, 0x00, 0x3F, 0, 0, 0x80, 0x3F});
    expect(kR4fl, 4064, -5000, 0, // 1, 239 / 255, 0, 128 / 255
           {0, 0, 0x80, 0x3F, 0xF1, 0xEF, 0x6F, 0x3F, 0, 0, 0, 0, 0x81, 0x80, 0x00, 0x3F});
}

TEST(YCbCrStores, PutChromaBetweenTwoPairsHalfway) {
    int16_t blocks[8 * 64] = {};
    int16_t* const cb = blocks + 4 * 64;
    cb[0] = 1, cb[1] = 4, cb[7] = 9;
    uint16_t words[16 * 4];
    FindMember(kY416, kChroma422, false)
        .store(reinterpret_cast<uint8_t*>(words), blocks, sizeof(words), 1, nullptr, 0, 1, nullptr);
    EXPECT_EQ(words[2], 32776);
    EXPECT_EQ(words[4 + 2], 32788);
    EXPECT_EQ(words[8 + 2], 32800);
    EXPECT_EQ(words[15 * 4 + 2], 32840) << "the next macroblock isn't known here";

    float floats[16 * 4];
    FindMember(kR4fl, kChroma422, false)
        .store(reinterpret_cast<uint8_t*>(floats), blocks, sizeof(floats), 1, nullptr, 0, 1,
               nullptr);
    EXPECT_FLOAT_EQ(floats[4 + 2], 4098.5f / 8160);
    EXPECT_FLOAT_EQ(floats[15 * 4 + 2], 4105.0f / 8160);
}

// What a 4:4:4 picture has where 4:2:2 has these blocks. The odd pixels' chroma is random.
std::vector<int16_t> WithAllChroma(const std::vector<int16_t>& blocks422, std::mt19937& random) {
    return ReferenceBlocks(true, [&](int32_t row, int32_t column) {
        const size_t luma =
            size_t(row / 8 * 2 + column / 8) * 64 + size_t(row % 8 * 8 + column % 8);
        const size_t cb = size_t(4 + row / 8 * 2) * 64 + size_t(row % 8 * 8 + column / 2);
        if (column % 2 == 0)
            return ReferenceSample{blocks422[luma], blocks422[cb], blocks422[cb + 64]};
        return ReferenceSample{blocks422[luma], int16_t(random()), int16_t(random())};
    });
}

// Whatever the layout, the encoder reads the same samples back.
TEST(YCbCrStores, AreReadBackByTheEncoder) {
    const struct {
        uint32_t format;
        int32_t bits;
    } cases[] = {{k2vuy, 8},  {kR408, 8},  {kY408, 8},  {kV408, 8},
                 {kW216, 10}, {kV216, 13}, {kY416, 13}, {kR4fl, 13}};
    std::mt19937 random(13);
    for (const auto& test : cases)
        for (const uint32_t chromaFormat : {kChroma422, kChroma444}) {
            const uint32_t sourceFormat = test.format == kW216 ? kV216 : test.format;
            const uint32_t sourceChroma = Is422(sourceFormat) ? kChroma422 : chromaFormat;
            const StoreMember& member = FindMember(test.format, chromaFormat, false);

            // 12-bit samples that every layout can hold, and as the inverse transform gives them.
            std::vector<int16_t> expected(ProResCodec::BlocksPerMacroblock(sourceChroma) * 64);
            std::vector<int16_t> blocks;
            const int32_t step = test.bits < 12 ? 1 << (12 - test.bits) : 1;
            for (int16_t& sample : expected) {
                sample = int16_t(-1792 + int32_t(random() % 3808) / step * step);
                blocks.push_back(int16_t(sample * (1 << test.bits) / 4096));
            }
            if (sourceChroma != chromaFormat)
                blocks = WithAllChroma(blocks, random);

            Output output(1, true, false);
            member.alignedStore(output.Row(0), blocks.data(), output.Stride(), 16, nullptr, 0, 1,
                                nullptr);
            _mm_sfence();
            std::vector<int16_t> fetched(expected.size());
            ProResEncoder::FetchMacroblock(
                ProResEncoder::SelectSourceFetch(sourceFormat, sourceChroma, 1), output.Row(0),
                output.Stride(), 16, 16, fetched.data());
            EXPECT_EQ(fetched, expected) << Name(member);
        }
}
