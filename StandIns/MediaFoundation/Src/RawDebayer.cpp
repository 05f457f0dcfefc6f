#include "MediaFoundation/ProResRaw.h"
#include "RawTransform.h"
#include "RawTransforms.h"

#include <quoncore/neverdestroyed.h>
#include <RawCamera/CameraColor.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <emmintrin.h>

namespace MediaFoundation {

using namespace ProResRaw;
using namespace RawCamera;

namespace {

constexpr ColorSpace kColorSpaces[] = {
    // from code 2 on
    {Gamut::Rec2020, Curve::HLG},
    {Gamut::CanonCinemaGamut, Curve::CanonLog2},
    {Gamut::DGamut, Curve::DLog},
    {Gamut::Rec2020, Curve::NLog},
    {Gamut::VGamut, Curve::VLog},
    {Gamut::SonySGamut3, Curve::SonySLog3},
    {Gamut::SonySGamut3Cine, Curve::SonySLog3},
};
constexpr uint32_t kFirstCode = 2;

std::vector<ColorConversion> MakeConversions() {
    std::vector<ColorConversion> made;
    for (const ColorSpace& space : kColorSpaces)
        made.emplace_back(kLinearRec709, space);
    return made;
}

// Null for linear light.
const ColorConversion* FindConversion(uint32_t code) {
    static quoncore::NeverDestroyed<const std::vector<ColorConversion>> conversions(
        MakeConversions());
    return code < kFirstCode || code >= kFirstCode + conversions->size()
               ? nullptr
               : &(*conversions)[code - kFirstCode];
}

// From samples of the sensor to linear light of Rec. 709: a sum of columns. Their order is B G R.
struct Exposed {
    __m128 red, green, blue, black;

    Exposed(const FrameMetadata& metadata, const Development& development) {
        const float scale = std::exp2(metadata.exposure) / float(metadata.white - metadata.black);
        const auto column = [&](size_t color) {
            const std::array<float, 9>& matrix = development.toRec709;
            return _mm_mul_ps(_mm_setr_ps(matrix[6 + color], matrix[3 + color], matrix[color], 0),
                              _mm_set1_ps(development.gains[color] * scale));
        };
        red = column(0);
        green = column(1);
        blue = column(2);
        // The fourth value of a pixel is 1.
        black =
            _mm_sub_ps(_mm_setr_ps(0, 0, 0, 1), _mm_mul_ps(_mm_add_ps(_mm_add_ps(red, green), blue),
                                                           _mm_set1_ps(float(metadata.black))));
    }

    __m128 Light(float r, float g, float b) const {
        return _mm_add_ps(
            _mm_add_ps(_mm_mul_ps(red, _mm_set1_ps(r)), _mm_mul_ps(green, _mm_set1_ps(g))),
            _mm_add_ps(_mm_mul_ps(blue, _mm_set1_ps(b)), black));
    }
};

bool IsSound(const FrameMetadata& metadata) {
    return metadata.version == kMetadataVersion && metadata.white > metadata.black &&
           std::isfinite(metadata.exposure);
}

// B G R x in place, through R G B.
void ConvertRow(const ColorConversion& conversion, float* pixels, size_t count,
                std::vector<float>& row) {
    for (size_t i = 0; i < count; ++i)
        for (size_t color = 0; color < 3; ++color)
            row[3 * i + color] = pixels[4 * i + 2 - color];
    conversion.Convert(row.data(), count);
    for (size_t i = 0; i < count; ++i)
        for (size_t color = 0; color < 3; ++color)
            pixels[4 * i + 2 - color] = row[3 * i + color];
}

class RawDebayer final : public RawTransform {
public:
    RawDebayer() : RawTransform("RawDebayer") {}

private:
    bool TakesInputType(const VideoType& type) const override {
        return type.subtype == kBp64 ||
               (type.subtype == kBp16 && std::min(type.width, type.height) >= 2);
    }
    std::optional<VideoType> OfferOutputType(uint32_t index) const override {
        if (index > 0)
            return std::nullopt;
        return VideoType{kDeveloped, InputType()->width, InputType()->height};
    }
    bool TakesOutputType(const VideoType& type) const override {
        return type == OfferOutputType(0) && BytesOf(type) <= UINT32_MAX;
    }
    uint64_t BytesOf(const VideoType& type) const override {
        return uint64_t(type.width) * type.height * 4 * sizeof(float);
    }

    HRESULT Process(IMFSample& input, std::span<uint8_t> bytes, IMFSample& output) override;
    void DevelopRow(const uint16_t* samples, int32_t y, const Exposed& exposed, float* pixels,
                    std::vector<uint16_t>& row) const;
};

HRESULT RawDebayer::Process(IMFSample& input, std::span<uint8_t> bytes, IMFSample&) {
    FrameMetadata metadata;
    ProcessingOverride wanted{};
    uint32_t colorCode = 0;
    HRESULT result =
        input.GetBlob(kFrameMetadata, reinterpret_cast<uint8_t*>(&metadata), sizeof(metadata));
    if (FAILED(result))
        return result;
    input.GetBlob(kProcessingOverride, reinterpret_cast<uint8_t*>(&wanted), sizeof(wanted));
    input.GetUINT32(kColorPrimaries, &colorCode);
    COM::Ref<IMFMediaBuffer> buffer;
    result = input.ConvertToContiguousBuffer(buffer.Receive());
    if (FAILED(result))
        return result;
    const LockedBuffer locked(buffer);
    if (FAILED(locked.Result()))
        return locked.Result();
    const uint32_t width = InputType()->width, height = InputType()->height;
    const size_t samplesOfPixel = InputType()->subtype == kBp16 ? 1 : 4;
    if (!IsSound(metadata) ||
        locked.Content().size() != samplesOfPixel * sizeof(uint16_t) * width * height)
        return kBadData;

    const Exposed exposed(metadata, wanted == ProcessingOverride() ? metadata.asShot : wanted);
    const ColorConversion* const conversion = FindConversion(colorCode);
    const auto* const samples = reinterpret_cast<const uint16_t*>(locked.Content().data());
    auto* const pixels = reinterpret_cast<float*>(bytes.data());
    struct Rows { // of one thread
        std::vector<uint16_t> samples;
        std::vector<float> colors;
    };
    const size_t rowSize = 3 * size_t(width);
    std::vector<Rows> rows(Workers().Size(),
                           {std::vector<uint16_t>(rowSize), std::vector<float>(rowSize)});
    constexpr int32_t kRowsOfJob = 16;
    const auto end = int32_t(height);
    Workers().Run((end + kRowsOfJob - 1) / kRowsOfJob, [&](int32_t job, size_t thread) {
        const int32_t top = job * kRowsOfJob;
        for (int32_t y = top; y < std::min(top + kRowsOfJob, end); ++y) {
            float* const row = pixels + 4 * size_t(y) * width;
            DevelopRow(samples, y, exposed, row, rows[thread].samples);
            if (conversion)
                ConvertRow(*conversion, row, width, rows[thread].colors);
        }
    });
    return S_OK;
}

void RawDebayer::DevelopRow(const uint16_t* samples, int32_t y, const Exposed& exposed,
                            float* pixels, std::vector<uint16_t>& row) const {
    const auto [subtype, width, height] = *InputType();
    if (subtype == kBp64) {
        const uint16_t* quad = samples + 4 * size_t(y) * width;
        for (uint32_t x = 0; x < width; ++x, quad += 4, pixels += 4)
            _mm_storeu_ps(pixels, exposed.Light(quad[0], float(quad[1] + quad[2]) / 2, quad[3]));
        return;
    }
    RawCamera::DevelopRows({samples, ptrdiff_t(width), int32_t(width), int32_t(height)}, y, 1,
                           row.data(), ptrdiff_t(row.size()));
    const uint16_t* rgb = row.data();
    for (uint32_t x = 0; x < width; ++x, rgb += 3, pixels += 4)
        _mm_storeu_ps(pixels, exposed.Light(rgb[0], rgb[1], rgb[2]));
}

} // namespace

COM::Ref<IMFTransform> MakeRawDebayer() {
    return COM::Make<RawDebayer>();
}

} // namespace MediaFoundation
