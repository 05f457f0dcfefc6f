// Layouts with ten bits a sample.
#include "IntegerBlocks.h"

namespace Plexar {

namespace {

// Selects the low word of each 32-bit lane, which is the left one of two neighbouring pixels.
__m128i LowWords() {
    return _mm_set1_epi32(0xFFFF);
}

// Four samples, each for two pixels.
__m128i Double(__m128i samples) {
    // The high words must be zero on entry, since the copy is merged in by OR: 5 becomes
    // 0x00050005.
    return _mm_or_si128(samples, _mm_slli_epi32(samples, 16));
}
// The mean of each two pixels, rounded up.
__m128i Halve(__m128i words) {
    // Neighbours 3 and 4 give (3 + 4 + 1) / 2 = 4. The high words hold a meaningless average with
    // zero, which the mask clears so that callers can OR another sample in.
    return _mm_and_si128(_mm_avg_epu16(words, _mm_srli_epi32(words, 16)), LowWords());
}
// Adds in 32-bit lanes and leaves the rounding to Quarter, so that it happens once for all four
// samples.
__m128i SumPairs(__m128i words) {
    return _mm_add_epi32(_mm_and_si128(words, LowWords()), _mm_srli_epi32(words, 16));
}
// The mean of two by two pixels.
__m128i Quarter(__m128i first, __m128i second) {
    const __m128i sum = _mm_add_epi32(SumPairs(first), SumPairs(second));
    // Adding 2 before the division by 4 rounds to the nearest: 1, 2, 2, 2 sum to 7 and give 9 / 4
    // = 2.
    return _mm_srli_epi32(_mm_add_epi32(sum, _mm_set1_epi32(2)), 2);
}

// In both, the samples are the high ten bits of 16.
constexpr int kSpareBits = 6;

// Two pixels share one U and one V and take four words, or 8 bytes. A block is two vectors of 16
// bytes.
struct LumaFirstPairs {
    static constexpr int kPixels = 8;
    static constexpr int kSampleBytes = 2;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{2, 8}}};

    static IntegerBlock<1> Load(const ConstRow& from) {
        const __m128i left = _mm_srli_epi16(LoadBytes16(from[0]), kSpareBits); // Y U Y V Y U Y V
        const __m128i right = _mm_srli_epi16(LoadBytes16(from[0] + 16), kSpareBits);
        // Luma is the low word of each lane. The pack saturates as signed 16-bit, which leaves
        // ten-bit samples as they are.
        const __m128i luma =
            _mm_packs_epi32(_mm_and_si128(left, LowWords()), _mm_and_si128(right, LowWords()));
        const __m128i chroma =
            _mm_packs_epi32(_mm_srli_epi32(left, 16), _mm_srli_epi32(right, 16)); // U V U V
        // The planes of a block are V, U, Y and an unused one. Each chroma sample is doubled, so
        // that all planes have one word a pixel.
        return {{Double(_mm_srli_epi32(chroma, 16)), Double(_mm_and_si128(chroma, LowWords())),
                 luma, _mm_setzero_si128()}};
    }
    static void Store(const IntegerBlock<1>& block, const MutableRow& to) {
        // U goes to the low word and V to the high one, so interleaving with luma below yields Y U
        // Y V.
        const __m128i chroma =
            _mm_or_si128(Halve(block.planes[1]), _mm_slli_epi32(Halve(block.planes[0]), 16));
        // The shift leaves the low six bits zero. A sample above 1023 would lose its top bits
        // here.
        StoreBytes16(to[0],
                     _mm_slli_epi16(_mm_unpacklo_epi16(block.planes[2], chroma), kSpareBits));
        StoreBytes16(to[0] + 16,
                     _mm_slli_epi16(_mm_unpackhi_epi16(block.planes[2], chroma), kSpareBits));
    }
};

// Luma is a plane of its own, and U and V alternate in a second one with half the rows. Storing is
// therefore split: Store writes luma for one row, StoreChroma one chroma row for two.
struct TwoPlanes {
    static constexpr int kPixels = 8;
    static constexpr int kSampleBytes = 2;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{1, 2}, {2, 4}}};

    static IntegerBlock<1> Load(const ConstRow& from) {
        const __m128i chroma = _mm_srli_epi16(LoadBytes16(from[1]), kSpareBits);
        return {{Double(_mm_srli_epi32(chroma, 16)), Double(_mm_and_si128(chroma, LowWords())),
                 _mm_srli_epi16(LoadBytes16(from[0]), kSpareBits), _mm_setzero_si128()}};
    }
    static void Store(const IntegerBlock<1>& block, const MutableRow& to) {
        StoreBytes16(to[0], _mm_slli_epi16(block.planes[2], kSpareBits));
    }
    // Takes the blocks of two rows at the same columns and averages chroma over two by two pixels.
    static void StoreChroma(const IntegerBlock<1>& first, const IntegerBlock<1>& second,
                            const MutableRow& to) {
        const __m128i u = Quarter(first.planes[1], second.planes[1]);
        const __m128i v = Quarter(first.planes[0], second.planes[0]);
        StoreBytes16(to[1], _mm_slli_epi16(_mm_or_si128(u, _mm_slli_epi32(v, 16)), kSpareBits));
    }
};

// The first two numbers choose 32-bit lanes of low, the last two lanes of high. The casts change
// the type, not the bits.
template<int a, int b, int c, int d>
__m128i PickWords(__m128i low, __m128i high) {
    return _mm_castps_si128(Pick<a, b, c, d>(_mm_castsi128_ps(low), _mm_castsi128_ps(high)));
}

// a0 b0 c0 a1, b1 c1 a2 b2, c2 a3 b3 c3.
void InterleaveThree(__m128i a, __m128i b, __m128i c, __m128i* to) {
    const __m128i low = _mm_unpacklo_epi32(a, b);
    const __m128i high = _mm_unpackhi_epi32(a, b);
    // The inner pick gives c0 c0 a1 a1, from which the outer one takes lanes 0 and 2 after a0 b0.
    to[0] = PickWords<0, 1, 0, 2>(low, PickWords<0, 0, 2, 2>(c, low));
    to[1] = PickWords<0, 2, 0, 1>(PickWords<3, 3, 1, 1>(low, c), high);
    to[2] = PickWords<0, 2, 0, 2>(PickWords<2, 2, 2, 2>(c, high), PickWords<3, 3, 3, 3>(high, c));
}

// Undoes InterleaveThree. The results are written one after another while the source is still
// being read, so they must not lie in it.
void SeparateThree(const __m128i* from, __m128i& a, __m128i& b, __m128i& c) {
    a = PickWords<0, 3, 0, 2>(from[0], PickWords<2, 2, 1, 1>(from[1], from[2]));
    b = PickWords<0, 2, 0, 2>(PickWords<1, 1, 0, 0>(from[0], from[1]),
                              PickWords<3, 3, 2, 2>(from[1], from[2]));
    c = PickWords<0, 2, 0, 3>(PickWords<2, 2, 1, 1>(from[0], from[1]), from[2]);
}

// Lane j of row i becomes lane i of row j. Doing it twice restores the rows, so Load and Store use
// the same function.
void Transpose(__m128i (&rows)[4]) {
    const __m128i low01 = _mm_unpacklo_epi32(rows[0], rows[1]);
    const __m128i high01 = _mm_unpackhi_epi32(rows[0], rows[1]);
    const __m128i low23 = _mm_unpacklo_epi32(rows[2], rows[3]);
    const __m128i high23 = _mm_unpackhi_epi32(rows[2], rows[3]);
    rows[0] = _mm_unpacklo_epi64(low01, low23);
    rows[1] = _mm_unpackhi_epi64(low01, low23);
    rows[2] = _mm_unpacklo_epi64(high01, high23);
    rows[3] = _mm_unpackhi_epi64(high01, high23);
}

// Four groups of six pixels. After the transposition a vector holds the same word of each group.
struct V210Groups {
    static constexpr int kPixels = 24;
    static constexpr int kSampleBytes = 2;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{6, 16}}};
    using Block = IntegerBlock<3>;

    // A word holds three fields of ten bits, at shifts 0, 10 and 20; the mask drops the neighbours
    // and the two top bits.
    static __m128i Field(__m128i words, int shift) {
        return _mm_and_si128(_mm_srli_epi32(words, shift), _mm_set1_epi32(1023));
    }
    static __m128i Join(__m128i left, __m128i right) {
        return _mm_or_si128(left, _mm_slli_epi32(right, 16));
    }

    static Block Load(const ConstRow& from) {
        __m128i words[4];
        for (int i = 0; i < 4; ++i)
            words[i] = LoadBytes16(from[0] + 16 * i);
        Transpose(words);
        Block block;
        // V of the three pixel pairs lies in words 0, 2 and 3. Interleaving turns "same pair of
        // each group" back into pixel order: pairs 0, 1, 2 of the first group, then pair 0 of the
        // second.
        InterleaveThree(Double(Field(words[0], 20)), Double(Field(words[2], 0)),
                        Double(Field(words[3], 10)), block.planes);
        InterleaveThree(Double(Field(words[0], 0)), Double(Field(words[1], 10)),
                        Double(Field(words[2], 20)), block.planes + 3);
        // Luma differs within a pair, so two fields are joined where chroma was doubled.
        InterleaveThree(Join(Field(words[0], 10), Field(words[1], 0)),
                        Join(Field(words[1], 20), Field(words[2], 10)),
                        Join(Field(words[3], 0), Field(words[3], 20)), block.planes + 6);
        for (int i = 9; i < 12; ++i)
            block.planes[i] = _mm_setzero_si128();
        return block;
    }

    // The inputs must be below 1024, or they spill into the next field. 512, 64 and 512 give
    // 0x20010200.
    static __m128i Pack(__m128i low, __m128i middle, __m128i high) {
        return _mm_or_si128(low,
                            _mm_or_si128(_mm_slli_epi32(middle, 10), _mm_slli_epi32(high, 20)));
    }

    static void Store(const Block& block, const MutableRow& to) {
        // The lowest and highest four codes are sync words.
        __m128i samples[9];
        // Clamping comes before the averages, which can't leave the range again, and keeps each
        // field within its ten bits.
        for (int i = 0; i < 9; ++i)
            samples[i] = _mm_min_epi16(_mm_max_epi16(block.planes[i], _mm_set1_epi16(4)),
                                       _mm_set1_epi16(1019));
        __m128i v0, v2, v4, u0, u2, u4, y01, y23, y45;
        SeparateThree(samples, v0, v2, v4);
        SeparateThree(samples + 3, u0, u2, u4);
        SeparateThree(samples + 6, y01, y23, y45);
        const auto left = [](__m128i pair) { return _mm_and_si128(pair, LowWords()); };
        const auto right = [](__m128i pair) { return _mm_srli_epi32(pair, 16); };
        // Must mirror the fields that Load reads: U Y V, Y U Y, V Y U, Y V Y from the low bits up.
        __m128i words[4] = {
            Pack(Halve(u0), left(y01), Halve(v0)), Pack(right(y01), Halve(u2), left(y23)),
            Pack(Halve(v2), right(y23), Halve(u4)), Pack(left(y45), Halve(v4), right(y45))};
        Transpose(words);
        for (int i = 0; i < 4; ++i)
            StoreBytes16(to[0] + 16 * i, words[i]);
    }
};

} // namespace

// The result points to a static member, so nobody has to free it. Null means that the layout isn't
// one of these.
const IntegerLayout* FindWordLayout(quonmediatypes::SampleLayout layout) {
    using enum quonmediatypes::SampleLayout;
    switch (layout) {
    case YUYV10:
        return &IntegerBlocks<LumaFirstPairs>::kLayout;
    case P010:
        return &IntegerBlocks<TwoPlanes>::kLayout;
    case V210:
        return &IntegerBlocks<V210Groups>::kLayout;
    default:
        return nullptr;
    }
}

const IntegerLayout* FindByteLayout(quonmediatypes::SampleLayout layout);

// The byte layouts are asked first. The result is null if neither search knows the layout, so
// callers must check it.
const IntegerLayout* FindIntegerLayout(quonmediatypes::SampleLayout layout) {
    const IntegerLayout* bytes = FindByteLayout(layout);
    return bytes ? bytes : FindWordLayout(layout);
}

} // namespace Plexar
