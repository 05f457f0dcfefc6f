#include "Development.h"

#include "CodedFrame.h"

#include <quoncore/neverdestroyed.h>

#include <algorithm>
#include <cmath>
#include <emmintrin.h>
#include <map>
#include <mutex>
#include <utility>

namespace CanonRawSDK {
namespace {

using namespace RawCamera;

std::optional<Gamut> GamutOf(uint32_t colorSpace) {
    switch (colorSpace) {
    case CRM_COLOR_REC709:
        return Gamut::Rec709;
    case CRM_COLOR_CINEMA_GAMUT:
        return Gamut::CanonCinemaGamut;
    case CRM_COLOR_REC2020:
        return Gamut::Rec2020;
    case CRM_COLOR_DCI_P3:
        return Gamut::DisplayP3;
    default:
        return std::nullopt;
    }
}

std::optional<Curve> CurveOf(uint32_t gamma) {
    switch (gamma) {
    case CRM_GAMMA_LINEAR:
        return Curve::Linear;
    case CRM_GAMMA_BT709:
    case CRM_GAMMA_WIDE_DR: // the maker's own curves aren't published
    case CRM_GAMMA_WIDE_DR_2:
    case CRM_GAMMA_DCI:
    case CRM_GAMMA_DCI_2:
        return Curve::Rec709;
    case CRM_GAMMA_CANON_LOG2:
        return Curve::CanonLog2;
    case CRM_GAMMA_CANON_LOG3:
        return Curve::CanonLog3;
    case CRM_GAMMA_ST2084:
    case CRM_GAMMA_BT2100_PQ:
        return Curve::PQ;
    default:
        return std::nullopt;
    }
}

// Conversions cost some milliseconds to make, and there are few. Never destroyed: a stream may
// still work when the program ends.
std::shared_ptr<const ColorConversion> FindConversion(const ColorSpace& from,
                                                      const ColorSpace& to) {
    using Key = std::array<uint8_t, 4>;
    static std::mutex mutex;
    static quoncore::NeverDestroyed<std::map<Key, std::shared_ptr<const ColorConversion>>> made;
    const std::scoped_lock lock(mutex);
    auto& conversion =
        (*made)[{uint8_t(from.gamut), uint8_t(from.curve), uint8_t(to.gamut), uint8_t(to.curve)}];
    if (!conversion)
        conversion = std::make_shared<ColorConversion>(from, to);
    return conversion;
}

// A lamp of a lower temperature is redder, and a picture that was set for it gets bluer.
std::array<float, 3> GainsOf(const CrmDevelopSettings& settings, uint16_t recordedTemperature) {
    constexpr float kStepsOfStop = 20; // of the adjustment from green to magenta
    const bool isKnown = recordedTemperature != 0 && recordedTemperature != UINT16_MAX;
    const float temperature = float(std::clamp(settings.colorTemperature, 1000u, 40000u));
    const float warmth = isKnown ? std::sqrt(temperature / float(recordedTemperature)) : 1;
    const float exposure = std::exp2(std::clamp(settings.adjustment2, -10.f, 10.f));
    const float green = std::exp2(-std::clamp(settings.adjustment1, -10.f, 10.f) / kStepsOfStop);
    return {exposure * warmth, exposure * green, exposure / warmth};
}

// `values` are colours from 0 to 1 in the lower three lanes.
__m128i ToWords(__m128 values) {
    // Words above 32767 don't fit signed ones, which is all that SSE2 packs.
    const __m128 limited = _mm_min_ps(_mm_max_ps(values, _mm_setzero_ps()), _mm_set1_ps(1));
    const __m128i words = _mm_cvtps_epi32(_mm_mul_ps(limited, _mm_set1_ps(65535)));
    const __m128i packed =
        _mm_packs_epi32(_mm_sub_epi32(words, _mm_set1_epi32(32768)), _mm_setzero_si128());
    return _mm_xor_si128(packed, _mm_set1_epi16(-32768));
}

void WriteARGB(const float* rgb, int32_t count, uint8_t* output) {
    for (int32_t i = 0; i < count; ++i, rgb += 3, output += 8)
        _mm_storel_epi64(reinterpret_cast<__m128i*>(output),
                         ToWords(_mm_setr_ps(1, rgb[0], rgb[1], rgb[2])));
}

void WriteRGB(const float* rgb, int32_t count, uint8_t* output) {
    for (int32_t i = 0; i < 3 * count; ++i)
        output[i] = uint8_t(std::min(std::max(rgb[i], 0.f), 1.f) * 255 + 0.5f);
}

} // namespace

std::optional<ColorRoad> FindColorRoad(const CrmDevelopSettings& settings,
                                       uint16_t recordedTemperature) {
    const auto gamut = GamutOf(settings.colorSpace);
    const auto curve = CurveOf(settings.gamma);
    if (!gamut || !curve || !std::isfinite(settings.adjustment1) ||
        !std::isfinite(settings.adjustment2))
        return std::nullopt;
    const ColorSpace target{*gamut, *curve};
    const auto gains = GainsOf(settings, recordedTemperature);
    if (gains == std::array<float, 3>{1, 1, 1})
        return ColorRoad{FindConversion(kCanonLog2, target), nullptr};
    const ColorSpace light{Gamut::CanonCinemaGamut, Curve::Linear};
    return ColorRoad{FindConversion(kCanonLog2, light), FindConversion(light, target), gains};
}

Development::Development(const MosaicRows& samples, ColorRoad colors, uint8_t* output,
                         ptrdiff_t rowBytes, uint32_t layout, WorkerTeam& team)
    : mSamples(samples), mColors(std::move(colors)), mOutput(output), mRowBytes(rowBytes),
      mLayout(layout), mTeam(team), mWords(3 * size_t(samples.width) * team.Size()),
      mRows(mWords.size()) {}

void Development::Run() {
    constexpr int32_t kRowsOfJob = 16;
    mTeam.Run((mSamples.height + kRowsOfJob - 1) / kRowsOfJob, [this](int32_t job, size_t thread) {
        const int32_t end = std::min((job + 1) * kRowsOfJob, mSamples.height);
        for (int32_t y = job * kRowsOfJob; y < end; ++y)
            DevelopRow(y, thread);
    });
}

void Development::DevelopRow(int32_t y, size_t thread) {
    constexpr float kLargestSample = ((1 << kBits) - 1) << kFinerBits;
    const auto width = size_t(mSamples.width);
    uint16_t* const words = mWords.data() + 3 * width * thread;
    float* const row = mRows.data() + 3 * width * thread;
    DevelopRows(mSamples, y, 1, words, ptrdiff_t(3 * width));
    for (size_t i = 0; i < 3 * width; ++i)
        row[i] = float(words[i]) * (1 / kLargestSample);
    mColors.first->Convert(row, width);
    if (mColors.second) {
        for (size_t i = 0; i < 3 * width; ++i)
            row[i] *= mColors.gains[i % 3];
        mColors.second->Convert(row, width);
    }
    const auto write = mLayout == CRM_OUTPUT_ARGB ? WriteARGB : WriteRGB;
    write(row, mSamples.width, mOutput + y * mRowBytes);
}

} // namespace CanonRawSDK
