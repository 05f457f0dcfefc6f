#include "Kernels/RowGroups.h"

namespace JexJPEG::Impl {

namespace {

__m128i Load(const int16_t* from) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
}

Samples LoadSamples(const int16_t* component) {
    const auto eight = [](const int16_t* from) {
        return _mm_srai_epi16(_mm_adds_epi16(Load(from), _mm_set1_epi16(1027)), 3);
    };
    return _mm_packus_epi16(eight(component), eight(component + 8));
}

// Eight words of one colour, 6 fraction bits. Below one whole sample they count as 0.
__m128i Round(__m128i wide) {
    const __m128i rounded = _mm_srli_epi16(_mm_add_epi16(wide, _mm_set1_epi16(32)), 6);
    return _mm_andnot_si128(_mm_cmplt_epi16(wide, _mm_set1_epi16(64)), rounded);
}

struct EightColors {
    __m128i red, green, blue;
};

EightColors ConvertEight(const int16_t* y, const int16_t* cb, const int16_t* cr) {
    // Chroma within half a sample of neutral counts as none.
    const auto chroma = [](const int16_t* from) {
        const __m128i c = Load(from);
        const __m128i counts = _mm_or_si128(_mm_cmpgt_epi16(c, _mm_set1_epi16(4)),
                                            _mm_cmplt_epi16(c, _mm_set1_epi16(-4)));
        return _mm_slli_epi16(_mm_and_si128(c, counts), 3);
    };
    const auto high = [](__m128i a, int16_t factor) {
        return _mm_mulhi_epi16(a, _mm_set1_epi16(factor));
    };
    const __m128i luma = _mm_add_epi16(_mm_slli_epi16(Load(y), 3), _mm_set1_epi16(8192));
    const __m128i b = chroma(cb), r = chroma(cr);
    const __m128i red = _mm_add_epi16(r, high(r, 26345)); // 1.402
    const __m128i green = _mm_add_epi16(_mm_sub_epi16(r, high(r, 18734)), high(b, 22554));
    const __m128i blue = _mm_sub_epi16(_mm_add_epi16(b, b), high(b, 14942)); // 1.772
    return {Round(_mm_add_epi16(luma, red)), Round(_mm_sub_epi16(luma, green)),
            Round(_mm_add_epi16(luma, blue))};
}

void ConvertYCbCr(const int16_t* const* components, ptrdiff_t at, Samples* colors) {
    const int16_t* y = components[0] + at;
    const int16_t* cb = components[1] + at;
    const int16_t* cr = components[2] + at;
    const EightColors first = ConvertEight(y, cb, cr), second = ConvertEight(y + 8, cb + 8, cr + 8);
    colors[0] = _mm_packus_epi16(first.red, second.red);
    colors[1] = _mm_packus_epi16(first.green, second.green);
    colors[2] = _mm_packus_epi16(first.blue, second.blue);
}

template<class Output>
void ConvertYCbCrToRGB(const RowConversion& rows) {
    ConvertToColors<Output>(rows, ConvertRowsYCbCrToRGB, 3, [&](ptrdiff_t at, Samples* colors) {
        ConvertYCbCr(rows.components, at, colors);
    });
}

template<class Output>
void ConvertYCCKToCMYK(const RowConversion& rows) {
    ConvertGroups<Output>(rows, 4, ConvertRowsYCCKToCMYK, [&](ptrdiff_t at, Samples* samples) {
        ConvertYCbCr(rows.components, at, samples);
        for (int i = 0; i < 3; ++i)
            samples[i] = _mm_xor_si128(samples[i], _mm_set1_epi8(-1));
        samples[3] = LoadSamples(rows.components[3] + at);
    });
}

template<class Output>
void CopyNative(const RowConversion& rows) {
    ConvertToColors<Output>(rows, ConvertRowsNative, rows.componentCount,
                            [&](ptrdiff_t at, Samples* samples) {
                                for (int i = 0; i < rows.componentCount; ++i)
                                    samples[i] = LoadSamples(rows.components[i] + at);
                            });
}

} // namespace

void ConvertRowsNativeVector(const RowConversion& rows) {
    if (rows.planes->columnStep == 1)
        CopyNative<PlanarOutput>(rows);
    else
        CopyNative<InterleavedOutput>(rows);
}

void ConvertRowsGreyToRGBVectorPlanar(const RowConversion& rows) {
    ConvertToColors<PlanarOutput>(
        rows, ConvertRowsGreyToRGB, 3, [&](ptrdiff_t at, Samples* colors) {
            colors[0] = colors[1] = colors[2] = LoadSamples(rows.components[0] + at);
        });
}

void ConvertRowsYCbCrToRGBVector(const RowConversion& rows) {
    ConvertYCbCrToRGB<InterleavedOutput>(rows);
}

void ConvertRowsYCbCrToRGBVectorPlanar(const RowConversion& rows) {
    ConvertYCbCrToRGB<PlanarOutput>(rows);
}

void ConvertRowsYCCKToCMYKVector(const RowConversion& rows) {
    ConvertYCCKToCMYK<InterleavedOutput>(rows);
}

void ConvertRowsYCCKToCMYKVectorPlanar(const RowConversion& rows) {
    ConvertYCCKToCMYK<PlanarOutput>(rows);
}

} // namespace JexJPEG::Impl
