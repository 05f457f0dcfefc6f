#include "ArriRaw/ArriRawUtils.h"

#include "ArriRaw/Constraints.h"
#include "Wendrix/GPURenderers.h"

#include <ArriImageSDK/Platform.h>

#include <emmintrin.h>

namespace Wendrix::ArriRawUtils {

using namespace ArriImageSdk;

const Types::UUID& PlatformIdFromGpuGuid(const quoncore::utility::Guid& renderer) {
    if (renderer == kRenderer_Metal)
        return Platform::Metal::platformId();
    if (renderer == kRenderer_CUDA)
        return Platform::Cuda::platformId();
    if (renderer == kRenderer_OpenCL)
        return Platform::OpenCl::platformId();
    return Platform::Cpu::platformId();
}

void CopyGrayFloatToRgbaFlipped(const float* source, int width, int height,
                                const Framework::PixelRows& target) {
    const __m128 isColor = _mm_castsi128_ps(_mm_setr_epi32(-1, -1, -1, 0));
    for (int y = 0; y < height; ++y) {
        auto* to = reinterpret_cast<float*>(target.Row(y));
        for (int x = 0; x < width; ++x, to += 4)
            _mm_storeu_ps(to, _mm_and_ps(_mm_load1_ps(source++), isColor));
    }
}

void CopyRgbFloatToBgraFlipped(const float* source, int width, int height,
                               const Framework::PixelRows& target) {
    const __m128 isColor = _mm_castsi128_ps(_mm_setr_epi32(-1, -1, -1, 0));
    for (int y = 0; y < height; ++y) {
        auto* to = reinterpret_cast<float*>(target.Row(y));
        int x = 0;
        for (; x + 4 <= width; x += 4, source += 12, to += 16) {
            const __m128 first = _mm_loadu_ps(source);      // R0 G0 B0 R1
            const __m128 second = _mm_loadu_ps(source + 4); // G1 B1 R2 G2
            const __m128 third = _mm_loadu_ps(source + 8);  // B2 R3 G3 B3
            const __m128 pixel1 = _mm_shuffle_ps(second, first, _MM_SHUFFLE(3, 3, 0, 1));
            const __m128 half2 = _mm_shuffle_ps(third, second, _MM_SHUFFLE(2, 3, 0, 0));
            const __m128 pixels[] = {_mm_shuffle_ps(first, first, _MM_SHUFFLE(3, 0, 1, 2)), pixel1,
                                     _mm_shuffle_ps(half2, half2, _MM_SHUFFLE(3, 3, 2, 0)),
                                     _mm_shuffle_ps(third, third, _MM_SHUFFLE(0, 1, 2, 3))};
            for (int i = 0; i < 4; ++i)
                _mm_storeu_ps(to + 4 * i, _mm_and_ps(pixels[i], isColor));
        }
        for (; x < width; ++x, source += 3, to += 4)
            _mm_storeu_ps(to, _mm_setr_ps(source[2], source[1], source[0], 0));
    }
}

Types::Rational ReadDisplayAspect(const Metadata::IMetaElement& picture, uint32_t width,
                                  uint32_t height) {
    namespace Properties = Metadata::Structural::Properties;
    const auto read = [&](std::string_view name) {
        return std::max(ArriRaw::ReadConstrained<uint32_t>(picture, name).value_or(0), 1u);
    };
    const Types::Rational displayed(read(Properties::displayWidth()),
                                    read(Properties::displayHeight()));
    const Types::Rational shape = width && height ? Types::Rational(width, height) : displayed;
    const auto aspect = Metadata::readProperty<Types::Rational>(picture, Properties::aspectRatio());
    return aspect ? *aspect / displayed * shape : shape;
}

} // namespace Wendrix::ArriRawUtils
