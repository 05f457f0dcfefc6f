// The vector forms, written once for every width of vector. The including file defines, for its
// instruction set:
//     Words   sixteen 16-bit words; their sums wrap
//     SplitBytes<Step>(upper, lower, groups)   sixteen pixels of 3 or 4 bytes each in two rows: by
//                                              the byte's position, the two groups
//     AddNeighbours(bytes)   sums of two bytes side by side
// and the functions on words that are called below.
//
// Everything here is private to the including file: one of them is made for wider vectors, and the
// linker must not lend its copies to the others.
#pragma once

namespace JexJPEG::Impl {

namespace {

__m128i LoadBytes(const uint8_t* from) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
}
void StoreBytes(uint8_t* to, __m128i bytes) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), bytes);
}

__m128i LoadGroup(const uint8_t* from) {
    return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(from));
}

// Sixteen pixels of each row at a time. The last ones are copied first: behind them memory may end.
template<uint32_t Step>
void SplitPackedPixels(const PixelGroups& pixels, const GroupPlaces& to, const uint8_t* first) {
    uint8_t* places[Step] = {}; // by position in the pixel
    uint32_t span = 0;          // from a pixel's first byte that is read to behind its last one
    for (int32_t channel = 0; channel < pixels.channelCount; ++channel) {
        const auto position = uint32_t(pixels.channels[channel] - first);
        if (places[position]) // grey given as red, green and blue, for instance
            return kSourceColorsScalar.splitPixels(pixels, to);
        places[position] = to.channels[channel];
        span = position + 1 > span ? position + 1 : span;
    }
    for (uint32_t group = 0; group < pixels.groupCount; group += 2, first += 16 * Step) {
        const bool isPair = group + 1 < pixels.groupCount;
        const uint8_t *upper = first, *lower = first + pixels.secondRow;
        uint8_t last[2][16 * Step];
        if (!isPair || (pixels.endRow && group + 2 == pixels.groupCount)) {
            const uint32_t size = (isPair ? 15 : 7) * Step + span;
            std::memcpy(last[0], upper, size);
            std::memcpy(last[1], lower, size);
            upper = last[0], lower = last[1];
        }
        GroupPair groups[Step];
        SplitBytes<Step>(upper, lower, groups);
        for (uint32_t i = 0; i < Step; ++i) {
            if (!places[i])
                continue;
            StoreBytes(places[i] + to.offsets[group], groups[i].left);
            if (isPair)
                StoreBytes(places[i] + to.offsets[group + 1], groups[i].right);
        }
    }
}

void SplitPlanes(const PixelGroups& pixels, const GroupPlaces& to) {
    for (int32_t channel = 0; channel < pixels.channelCount; ++channel)
        for (uint32_t group = 0; group < pixels.groupCount; ++group) {
            const uint8_t* const from = pixels.channels[channel] + 8 * group;
            StoreBytes(to.channels[channel] + to.offsets[group],
                       _mm_unpacklo_epi64(LoadGroup(from), LoadGroup(from + pixels.secondRow)));
        }
}

void SplitPixels(const PixelGroups& pixels, const GroupPlaces& to) {
    if (pixels.step == 1)
        return SplitPlanes(pixels, to);
    const uint8_t *first = pixels.channels[0], *last = first;
    for (int32_t channel = 1; channel < pixels.channelCount; ++channel) {
        const uint8_t* const address = pixels.channels[channel];
        first = address < first ? address : first;
        last = address > last ? address : last;
    }
    const bool isPacked = uintptr_t(last) - uintptr_t(first) < pixels.step;
    if (isPacked && pixels.step == 3)
        SplitPackedPixels<3>(pixels, to, first);
    else if (isPacked && pixels.step == 4)
        SplitPackedPixels<4>(pixels, to, first);
    else
        kSourceColorsScalar.splitPixels(pixels, to);
}

void AveragePairs(uint8_t* to, const uint8_t* const* from, uint8_t rounding) {
    const __m128i half = _mm_set1_epi16(rounding);
    for (int at = 0; at < 64; at += 16) { // two rows of the left block, and of the right one
        const __m128i left = AddNeighbours(LoadBytes(from[0] + at));
        const __m128i right = AddNeighbours(LoadBytes(from[1] + at));
        const __m128i upper = _mm_add_epi16(_mm_unpacklo_epi64(left, right), half);
        const __m128i lower = _mm_add_epi16(_mm_unpackhi_epi64(left, right), half);
        StoreBytes(to + at, _mm_packus_epi16(_mm_srli_epi16(upper, 1), _mm_srli_epi16(lower, 1)));
    }
}

void AverageQuads(uint8_t* to, const uint8_t* const* from, uint8_t rounding) {
    const auto average = [half = _mm_set1_epi16(rounding)](const uint8_t* leftRows,
                                                           const uint8_t* rightRows) {
        const __m128i left = AddNeighbours(LoadBytes(leftRows));
        const __m128i right = AddNeighbours(LoadBytes(rightRows));
        const __m128i sums =
            _mm_add_epi16(_mm_unpacklo_epi64(left, right), _mm_unpackhi_epi64(left, right));
        return _mm_srli_epi16(_mm_add_epi16(sums, half), 2);
    };
    for (int half = 0; half < 2; ++half, from += 2)
        for (int at = 0; at < 64; at += 32, to += 16)
            StoreBytes(to, _mm_packus_epi16(average(from[0] + at, from[1] + at),
                                            average(from[0] + at + 16, from[1] + at + 16)));
}

// A channel times Whole + 2^Shift * Factor / 2^17. The product's high half is twice the fraction,
// so that averaging it with 0 rounds it: the result is exactly that of the scalar form.
template<int Whole, int Shift, uint16_t Factor>
Words Product(Words channel) {
    Words product = RoundedHalf(MultiplyHighUnsigned(ShiftLeft<Shift>(channel), Factor));
    if constexpr ((Whole & 1) != 0)
        product = product + channel;
    if constexpr ((Whole & 4) != 0)
        product = product + ShiftLeft<2>(channel);
    if constexpr ((Whole & 8) != 0)
        product = product + ShiftLeft<3>(channel);
    return product;
}

Words Luma(Words red, Words green, Words blue) {
    return Product<1, 3, 61997>(red) + Product<8, 2, 45613>(green) + Product<0, 2, 59769>(blue) -
           Splat(2048);
}
Words BlueDifference(Words red, Words green, Words blue) {
    return ShiftLeft<3>(blue) - Product<1, 2, 55679>(red) - Product<4, 2, 42625>(green);
}
Words RedDifference(Words red, Words green, Words blue) {
    return ShiftLeft<3>(red) - Product<5, 2, 55679>(green) - Product<0, 2, 42625>(blue);
}

template<Words (*Convert)(Words, Words, Words)>
void ConvertColors(int16_t* samples, const ChannelBlocks& from, size_t blockCount) {
    const __m128i inversion = _mm_set1_epi8(char(from.inversion));
    const auto load = [&](int channel, size_t at) {
        return Widen(_mm_xor_si128(LoadBytes(from.channels[channel] + at), inversion));
    };
    for (size_t at = 0; at < 64 * blockCount; at += 16)
        Store(samples + at, Convert(load(0, at), load(1, at), load(2, at)));
}

void CopyChannel(int16_t* samples, const ChannelBlocks& from, size_t blockCount) {
    const __m128i inversion = _mm_set1_epi8(char(from.inversion));
    for (size_t at = 0; at < 64 * blockCount; at += 16) {
        const Words channel = Widen(_mm_xor_si128(LoadBytes(from.channels[0] + at), inversion));
        Store(samples + at, ShiftLeft<4>(channel) - Splat(2048));
    }
}

constexpr SourceColorsTable kVectorColors = {
    .splitPixels = SplitPixels,
    .averagePairs = AveragePairs,
    .averageQuads = AverageQuads,
    .copy = CopyChannel,
    .luma = ConvertColors<Luma>,
    .blueDifference = ConvertColors<BlueDifference>,
    .redDifference = ConvertColors<RedDifference>,
};

} // namespace

} // namespace JexJPEG::Impl
