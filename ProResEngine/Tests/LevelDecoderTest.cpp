/*
 * Checks the SSE2 and AVX2 level decoders against a slow reference that reads bit by bit. Slices
 * of random shape are filled with coded levels, some are then damaged, and they are decoded in
 * groups by the kernels and part by part by the reference. Both must give the same coefficients
 * and agree on whether a slice is intact. Place() has to run first, since both paths take the
 * coefficient offsets it sets. The random seed is fixed, so both forms see the same slices.
 */
#include "Decoder/LevelDecoder.h"

#include "CodingOrder.h"
#include "Encoder/SliceCoder.h"
#include "KernelForms.h"
#include "Syntax/Codebooks.h"
#include "Syntax/ScanTables.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <vector>

using namespace ProResCodec;
using namespace ProResDecoder;

namespace {

using Bytes = std::vector<uint8_t>;
using Coefficients = std::vector<int16_t>;

// One bit and one code at a time, by the format's rules alone.
class ReferencePart {
public:
    // Keeps references, so the data and the places must outlive the object.
    ReferencePart(const Bytes& data, const CoefficientPlaces& places)
        : mData(data), mPlaces(places) {}

    // False for damaged data; what came before it has been decoded.
    bool Decode(int16_t* coefficients) {
        // An empty part counts as intact and leaves its coefficients untouched.
        return mData.empty() || (DecodeDc(coefficients) && DecodeAc(coefficients));
    }

private:
    // The next 32 bits, first bit highest, without moving on. Bits behind the end read as 0, so a
    // code may run past the data; DecodeAc() finds that out at the end through IsInside().
    uint32_t Next32() const {
        uint32_t bits = 0;
        for (size_t i = 0; i < 32; ++i) {
            const size_t bit = mNext + i;
            bits = bits << 1 | (bit / 8 < mData.size() ? mData[bit / 8] >> (7 - bit % 8) & 1u : 0);
        }
        return bits;
    }
    bool Read(CodebookIndex book, uint32_t& value) {
        // 32 zero bits start no code, so they are damage wherever a value is due.
        if (Next32() == 0)
            return false;
        const DecodedValue code = DecodeValue(kCodebooks[book], Next32());
        value = code.value;
        mNext += code.length;
        return code.length <= 32;
    }
    bool IsInside() const { return mNext <= 8 * mData.size(); }

    bool DecodeDc(int16_t* coefficients) {
        // The first block has a codebook of its own and leaves the difference at 3, so the second
        // block is read with kDcBooks[3].
        int32_t level = 0, difference = 3;
        for (uint32_t block = 0; block < mPlaces.blockCount; ++block) {
            uint32_t code;
            if (!Read(block ? kDcBooks[std::min(std::abs(difference), 3)] : kFirstDcBook, code))
                return false;
            // Odd codes are negative: 0, 1, 2, 3 and 4 give 0, -1, 1, -2 and 2.
            const int32_t read = code & 1 ? -int32_t(code / 2) - 1 : int32_t(code / 2);
            // The sign is relative to the previous difference: after -2, a read of -2 means +2,
            // and a read of 2 means -2 again.
            if (block > 0)
                difference = difference < 0 ? -read : read;
            level += block > 0 ? difference : read;
            coefficients[mPlaces.offsets[block]] = int16_t(level);
        }
        return true;
    }
    bool DecodeAc(int16_t* coefficients) {
        // The DC levels fill the first blockCount places, so the AC levels start right behind
        // them. Run and level hold the previous values, which choose the next codebooks; 4 and 2
        // serve for the first.
        uint32_t run = 4, level = 2, place = mPlaces.blockCount;
        // Nothing but zeros in the next 32 bits, counting those behind the end, closes the part.
        while (Next32() != 0) {
            const CodebookIndex runBook = kRunBooks[std::min(run, 15u)];
            const CodebookIndex levelBook = kLevelBooks[std::min(level, 9u)];
            if (!Read(runBook, run))
                return false;
            // The place never passes the count, so the subtraction cannot wrap, whereas place +
            // run could with a huge run.
            if (run >= mPlaces.count - place)
                return mPlaces.isReduced; // the last levels have no place in a reduced block
            // Levels are coded less one, so code 0 is magnitude 1. The raised value also chooses
            // the next level's codebook.
            if (!Read(levelBook, level) || ++level > 16383)
                return false;
            const bool isNegative = Next32() >> 31;
            ++mNext;
            place += run;
            coefficients[mPlaces.offsets[place++]] =
                int16_t(isNegative ? -int32_t(level) : int32_t(level));
        }
        return IsInside();
    }

    const Bytes& mData;
    const CoefficientPlaces& mPlaces;
    size_t mNext = 0;
};

// Y', Cb and Cr as they lie in a slice.
struct Slice {
    Bytes data[3];
    uint32_t log2Width;
    bool is444;
    ScanTable scan;
    uint32_t blockSamples;
};

// Room for the largest luma part: 4 << 3 = 32 blocks of 64 coefficients make 2048.
constexpr uint32_t kFirstChroma = 2048;

struct DecodedParts {
    bool isIntact = true;
    Coefficients coefficients = Coefficients(2 * kMaxSliceCoefficients);

    // Coefficients count for damaged slices too, so a kernel must stop at the same level as the
    // reference. What lies from kNowhere on is not compared.
    bool operator==(const DecodedParts& other) const {
        return isIntact == other.isIntact &&
               std::equal(coefficients.begin(), coefficients.begin() + kNowhere,
                          other.coefficients.begin());
    }
};

class LevelDecoderForms : public KernelForms {
protected:
    void Place(const Slice& slice) {
        const uint32_t chromaBlocks = (slice.is444 ? 4u : 2u) << slice.log2Width;
        mPlaces[0].Set(slice.scan.positions, slice.scan.length, 4u << slice.log2Width,
                       slice.blockSamples);
        // Cb and Cr blocks alternate, so the blocks of one plane lie two block lengths apart, and
        // Offset() starts Cr one block behind Cb. Both planes can then share one set of places.
        mPlaces[1].Set(slice.scan.positions, slice.scan.length, chromaBlocks,
                       2 * slice.blockSamples);
    }

    DecodedParts DecodeByReference(const Slice& slice) {
        DecodedParts decoded;
        // The &= does not short-circuit, so the parts behind a damaged one are decoded as well.
        for (uint32_t i = 0; i < 3; ++i)
            decoded.isIntact &= ReferencePart(slice.data[i], mPlaces[i > 0])
                                    .Decode(decoded.coefficients.data() + Offset(slice, i));
        return decoded;
    }

    // Several slices of one shape.
    std::vector<DecodedParts> Decode(const std::vector<Slice>& slices) {
        std::vector<DecodedParts> decoded(slices.size());
        std::vector<std::array<Bytes, 3>> padded(slices.size());
        std::vector<SliceParts> parts(slices.size());
        for (size_t slice = 0; slice < slices.size(); ++slice)
            for (uint32_t i = 0; i < 3; ++i) {
                Bytes& data = padded[slice][i] = slices[slice].data[i];
                const uint32_t size = uint32_t(data.size());
                // Padding comes before data() is taken, as resizing may move the bytes. The size
                // handed over leaves the padding out.
                data.resize(size + kPartPadding);
                parts[slice].parts[i] = {
                    data.data(), size,
                    decoded[slice].coefficients.data() + Offset(slices[slice], i), &mPlaces[i > 0]};
            }
        Select(kLevelDecoderSSE2, kLevelDecoderAVX2).decode(parts.data(), uint32_t(parts.size()));
        for (size_t slice = 0; slice < slices.size(); ++slice)
            decoded[slice].isIntact = parts[slice].isIntact;
        return decoded;
    }

private:
    static uint32_t Offset(const Slice& slice, uint32_t part) {
        return part == 0 ? 0 : kFirstChroma + (part - 1) * slice.blockSamples;
    }
    std::array<CoefficientPlaces, 2> mPlaces;
};

// Levels as in pictures: `spread` bits at most, more zeros the higher their position.
Bytes EncodePart(uint32_t blocks, const uint8_t* scan, uint32_t spread, std::mt19937& random) {
    std::vector<int16_t> levels(blocks * 64);
    const uint32_t busy = 1 + random() % 64;
    // DC is always drawn. With busy at 64, the first eight positions are always drawn too, but the
    // last eight with a chance of 64 / 8 = 8 in 64.
    for (size_t i = 0; i < levels.size(); ++i)
        if (i % 64 == 0 || random() % 64 < busy / (1 + i % 64 / 8))
            levels[i] = int16_t(random() % (2u << random() % spread)); // 2 * magnitude + sign
    // 1 would be a zero with a negative sign, so it becomes a plain 0.
    std::ranges::replace(levels, int16_t{1}, int16_t{0});
    Bytes data(1 << 17);
    ProResBitWriter writer(data.data(), int64_t(data.size()));
    ProResPlaneStatistics statistics;
    const std::vector<int16_t> ordered = InCodingOrder(levels.data(), 64, blocks, scan);
    ProResEncoder::CodeCoefficientsBudgeted(statistics, {ordered.data(), blocks}, writer);
    data.resize(writer.Close());
    return data;
}

// Most parts stay whole.
void FillWithData(Slice& slice, const uint8_t* scan, std::mt19937& random) {
    const uint32_t spread = 1 + random() % 14;
    for (uint32_t part = 0; part < 3; ++part) {
        const uint32_t blocks = (part == 0 || slice.is444 ? 4u : 2u) << slice.log2Width;
        Bytes& data = slice.data[part];
        data = EncodePart(blocks, scan, spread, random);
        // Four cases in twelve do damage: a cut, one flipped bit, a tail of zeros, or noise
        // throughout. A cut may leave nothing, which counts as intact.
        switch (random() % 12) {
        case 0:
            data.resize(random() % data.size());
            break;
        case 1:
            data[random() % data.size()] ^= uint8_t(1 << random() % 8);
            break;
        case 2:
            std::fill(data.begin() + ptrdiff_t(random() % data.size()), data.end(), uint8_t{0});
            break;
        case 3:
            std::ranges::generate(data, [&] { return uint8_t(random()); });
            break;
        }
    }
}

} // namespace

TEST_P(LevelDecoderForms, DecodeWhatTheRulesSay) {
    std::mt19937 random(12);
    int intactCount = 0, damagedCount = 0;
    for (int i = 0; i < 1600; ++i) {
        Slice shape;
        shape.log2Width = random() % 4;
        shape.is444 = random() % 2;
        const uint32_t mode = random() % 2, level = random() % 3 ? 0 : random() % 4;
        shape.scan = SelectScanTable(mode, level);
        shape.blockSamples = shape.scan.length;
        std::vector<Slice> slices(1 + random() % kSlicesTogether, shape);
        // The data is coded with the scan of level 0 even if a reduced one decodes it, so levels
        // without a place in the smaller block turn up as well.
        for (Slice& slice : slices)
            FillWithData(slice, SelectScanTable(mode, 0).positions, random);
        Place(shape);
        const std::vector<DecodedParts> decoded = Decode(slices);
        for (size_t slice = 0; slice < slices.size(); ++slice) {
            const DecodedParts expected = DecodeByReference(slices[slice]);
            ASSERT_TRUE(decoded[slice] == expected) << i << ", slice " << slice;
            ++(expected.isIntact ? intactCount : damagedCount);
        }
    }
    // Guards the test itself: agreement would mean little if nearly all slices were whole, or
    // nearly all damaged.
    EXPECT_GT(intactCount, 1000);
    EXPECT_GT(damagedCount, 500);
}
INSTANTIATE_KERNEL_FORMS(LevelDecoderForms);
