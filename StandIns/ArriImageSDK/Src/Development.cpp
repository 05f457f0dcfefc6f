/*
 * Develops a sensor's mosaic into float pixels of the wanted size. Develop widens the samples to
 * 16 bits, halves the mosaic while it stays large enough, and then has threads make the rows:
 * DevelopedRows gives full rows of the mosaic, PictureRows resamples them, and Relight applies the
 * gains in linear light. Flip and flop come last, as mere places in the output.
 */
#include "Development.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace ArriImageSdk {

using RawCamera::ColorFilter;
using RawCamera::Mosaic;
using RawCamera::MosaicRows;

namespace {

constexpr RawCamera::ColorSpace kLinearArri{RawCamera::Gamut::AlexaWideGamut,
                                            RawCamera::Curve::Linear};
constexpr int32_t kFineBits = 16; // so that averages of samples lose nothing

// Moves samples to the top of 16 bits: 4095 of 12 bits becomes 4095 << 4 = 65520. The source may
// have gaps between rows, the result has none.
Mosaic Refine(const MosaicRows& source, int32_t bits) {
    Mosaic mosaic{source.width, source.height, source.filter, {}};
    mosaic.samples.resize(size_t(source.width) * size_t(source.height));
    auto to = mosaic.samples.begin();
    for (int32_t y = 0; y < source.height; ++y)
        to = std::transform(
            source.samples + y * source.step, source.samples + y * source.step + source.width, to,
            [=](uint16_t sample) { return uint16_t(sample << (kFineBits - bits)); });
    return mosaic;
}

// Developed rows of a mosaic, of which the last two are kept.
class DevelopedRows {
public:
    DevelopedRows(const Mosaic& mosaic, float scale)
        : mMosaic(mosaic), mScale(scale), mSamples(size_t(mosaic.width) * 3) {
        for (Row& row : mRows)
            row.values.resize(mSamples.size());
    }

    // Even and odd rows have a slot each, so a reference to row y stays valid while y + 1 is
    // fetched, and is overwritten by y + 2. Resample relies on this for its two neighbours.
    const std::vector<float>& Get(int32_t y) {
        Row& row = mRows[y % 2];
        if (row.y != y) {
            RawCamera::DevelopRows(mMosaic, y, 1, mSamples.data(), ptrdiff_t(mSamples.size()));
            row.y = y;
            std::ranges::transform(mSamples, row.values.begin(),
                                   [this](uint16_t sample) { return float(sample) * mScale; });
        }
        return row.values;
    }

private:
    struct Row {
        // No row has this number, so the first Get always develops.
        int32_t y = -1;
        std::vector<float> values;
    };

    const Mosaic& mMosaic;
    const float mScale;
    std::vector<uint16_t> mSamples;
    Row mRows[2];
};

// Where the middle of a target's pixel lies between two of the source's.
struct Place {
    int32_t first = 0, second = 0;
    float part = 0; // of the second
};

// Pixel middles are matched. For 2 pixels from 4, target 0 lies at 0.5 * 4 / 2 - 0.5 = 0.5,
// halfway between 0 and 1. Places beyond the edge are clamped, and at the last pixel second equals
// first, so nothing outside is read.
Place FindPlace(int32_t target, int32_t targetSide, int32_t side) {
    const float middle = (float(target) + 0.5f) * float(side) / float(targetSide) - 0.5f;
    const float limited = std::clamp(middle, 0.f, float(side - 1));
    const auto first = int32_t(limited);
    return {first, std::min(first + 1, side - 1), limited - float(first)};
}

float Mix(float first, float second, float part) {
    return first + (second - first) * part;
}

// Rows of the picture, resampled where it has another size than the mosaic. One thread at a time.
class PictureRows {
public:
    PictureRows(const Mosaic& mosaic, float scale, int32_t width, int32_t height)
        : mMosaic(mosaic), mHeight(height), mRows(mosaic, scale), mResult(size_t(width) * 3) {
        for (int32_t x = 0; x < width; ++x)
            mColumns.push_back(FindPlace(x, width, mosaic.width));
    }

    // R, G and B for each pixel; the caller may change them.
    std::vector<float>& Get(int32_t y) {
        const bool isWhole = mHeight == mMosaic.height && mColumns.size() == size_t(mMosaic.width);
        // Rows of the same size are copied, not handed out directly, because the caller relights
        // the result and the cached row must stay as developed.
        if (isWhole)
            mResult = mRows.Get(y);
        else
            Resample(FindPlace(y, mHeight, mMosaic.height));
        return mResult;
    }

private:
    // Mixes along both rows first and then between them, for each channel.
    void Resample(const Place& vertical) {
        const std::vector<float>& above = mRows.Get(vertical.first);
        const std::vector<float>& below = mRows.Get(vertical.second);
        float* to = mResult.data();
        for (const Place& horizontal : mColumns)
            for (size_t i = 0; i < 3; ++i) {
                const size_t left = size_t(horizontal.first) * 3 + i;
                const size_t right = size_t(horizontal.second) * 3 + i;
                *to++ = Mix(Mix(above[left], above[right], horizontal.part),
                            Mix(below[left], below[right], horizontal.part), vertical.part);
            }
    }

    const Mosaic& mMosaic;
    const int32_t mHeight;
    DevelopedRows mRows;
    std::vector<Place> mColumns;
    std::vector<float> mResult;
};

} // namespace

// For a wanted temperature of 2800 against a recorded 5600, warmth is 0.5: red is halved and blue
// doubled. A tint higher by 8 doubles green. The recorded values must not be 0.
std::array<float, 3> GetGains(const Lighting& recorded, const Lighting& wanted) {
    const float exposure = float(wanted.exposureIndex) / float(recorded.exposureIndex);
    const float warmth = float(wanted.colorTemperature) / float(recorded.colorTemperature);
    const float green = std::exp2((wanted.tint - recorded.tint) / 8);
    return {exposure * warmth, exposure * green, exposure / warmth};
}

Developer::Developer(const Development& development) : mDevelopment(development) {
    // Without conversions Relight returns at once, which spares two passes over the picture and
    // their rounding.
    if (development.gains == std::array<float, 3>{1, 1, 1})
        return;
    mToLight.emplace(RawCamera::kArriLogC, kLinearArri);
    mFromLight.emplace(kLinearArri, RawCamera::kArriLogC);
}

void Developer::Relight(float* rgb, size_t pixelCount) const {
    if (!mToLight)
        return;
    mToLight->Convert(rgb, pixelCount);
    // Gains are factors of light, so they apply between the two conversions and not to LogC
    // values.
    for (size_t i = 0; i < 3 * pixelCount; ++i)
        rgb[i] *= mDevelopment.gains[i % 3];
    mFromLight->Convert(rgb, pixelCount);
}

void Developer::Develop(const MosaicRows& samples, float* picture) const {
    const int32_t bits = mDevelopment.bits;
    const int32_t width = mDevelopment.width, height = mDevelopment.height;
    Mosaic mosaic = Refine(samples, bits);
    // Halving first lets samples be averaged that resampling between two neighbours would skip. A
    // 4608 x 2592 mosaic for 1920 x 1080 is halved once: 2304 and 1296 suffice, 1152 wouldn't.
    while (mosaic.width / 2 >= std::max(width, 2) && mosaic.height / 2 >= std::max(height, 2))
        mosaic = RawCamera::HalveMosaic(mosaic);

    // The largest sample after Refine becomes 1; for 12 bits that is 1 / 65520.
    const float scale = 1 / float(((1 << bits) - 1) << (kFineBits - bits));
    const size_t channels = mosaic.filter == ColorFilter::None ? 1 : 3;
    const size_t rowValues = size_t(width) * channels;
    // Each thread has its own rows, since Get changes the cache and the result. They refer to the
    // mosaic, which must not change from here on.
    std::vector<PictureRows> rows(mProcessors->ThreadCount(),
                                  PictureRows(mosaic, scale, width, height));

    // Neighbouring rows stay with one thread, where the cache can reuse them. 1080 rows make (1080
    // + 15) / 16 = 68 jobs, the last with 8 rows.
    constexpr int32_t kRowsOfJob = 16;
    const auto paint = [&](int32_t job, size_t thread) {
        for (int32_t y = job * kRowsOfJob; y < std::min((job + 1) * kRowsOfJob, height); ++y) {
            std::vector<float>& row = rows[thread].Get(y);
            Relight(row.data(), size_t(width));
            // Jobs write separate rows of the picture, with flip too: of 1080 rows, row 0 goes to
            // 1079.
            float* const to = picture + size_t(mDevelopment.flip ? height - 1 - y : y) * rowValues;
            for (size_t x = 0; x < size_t(width); ++x)
                std::copy_n(&row[3 * (mDevelopment.flop ? size_t(width) - 1 - x : x)], channels,
                            to + x * channels);
        }
    };
    mProcessors->Run((height + kRowsOfJob - 1) / kRowsOfJob, paint);
}

} // namespace ArriImageSdk
