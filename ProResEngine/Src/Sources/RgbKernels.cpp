#include "Sources/RgbKernels.h"

#include "Common/RoundingMode.h"
#include "Sources/MacroblockBlocks.h"
#include "Sources/RgbPixels.h"

namespace ProResEncoder {
namespace {

template<typename Layout>
class RgbBlockLayout {
public:
    static constexpr int32_t kBytesPerPixel = Layout::kBytesPerPixel;

    explicit RgbBlockLayout(uint32_t matrix)
        : RgbBlockLayout(SelectCoefficients<Layout, 4, 1>(matrix)) {}

    PixelSamples Read(const uint8_t* src) const {
        const RgbPixels first = Layout::Read(src);
        const RgbPixels second = Layout::Read(src + 4 * kBytesPerPixel);
        return {_mm_sub_epi16(Convert(mY, first, second), _mm_set1_epi16(1792)),
                Convert(mCb, first, second), Convert(mCr, first, second)};
    }

private:
    explicit RgbBlockLayout(const RgbToYCbCrCoefficients& factors)
        : mY(factors.y), mCb(factors.cb), mCr(factors.cr) {}

    static __m128i Convert(const RgbWeights& weights, const RgbPixels& first,
                           const RgbPixels& second) {
        return _mm_packs_epi32(_mm_cvtps_epi32(weights.Apply(first)),
                               _mm_cvtps_epi32(weights.Apply(second)));
    }

    RgbWeights mY;
    RgbWeights mCb;
    RgbWeights mCr;
};

template<typename Layout>
void ConvertRgbBlock444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    const ScopedRoundToNearest rounding;
    WriteBlocks444(RgbBlockLayout<Layout>(matrix), src, rowBytes, blocks);
}

template<typename Layout>
void ConvertRgbBlock422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    const ScopedRoundToNearest rounding;
    WriteBlocks422(RgbBlockLayout<Layout>(matrix), src, rowBytes, blocks);
}

} // namespace

void ConvertArgb8Block422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    ConvertRgbBlock422<Argb8Layout>(src, rowBytes, blocks, matrix);
}

void ConvertArgb8Block444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    ConvertRgbBlock444<Argb8Layout>(src, rowBytes, blocks, matrix);
}

void ConvertB64aBlock422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    ConvertRgbBlock422<B64aLayout>(src, rowBytes, blocks, matrix);
}

void ConvertB64aBlock444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    ConvertRgbBlock444<B64aLayout>(src, rowBytes, blocks, matrix);
}

void ConvertB64vBlock422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    ConvertRgbBlock422<B64vLayout>(src, rowBytes, blocks, matrix);
}

void ConvertB64vBlock444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    ConvertRgbBlock444<B64vLayout>(src, rowBytes, blocks, matrix);
}

void ConvertR10kBlock444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    ConvertRgbBlock444<R10kLayout>(src, rowBytes, blocks, matrix);
}

void ConvertR210Block444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    ConvertRgbBlock444<R210Layout>(src, rowBytes, blocks, matrix);
}

void ConvertN302Block444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    ConvertRgbBlock444<N302Layout>(src, rowBytes, blocks, matrix);
}

} // namespace ProResEncoder
