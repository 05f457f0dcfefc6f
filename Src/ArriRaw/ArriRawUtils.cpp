/*
 * Turns renderer ids into SDK platforms, packs float pictures into pixels of four floats, and
 * works out display aspects. Both copy functions go through CopyRows and hand it a row function
 * that already fits the target: streamed stores where the address and the step are aligned,
 * ordinary ones elsewhere. That choice is made once a picture, so the loops over pixels don't test
 * for it. Nothing is kept between calls.
 */
#include "ArriRaw/ArriRawUtils.h"

#include "ArriRaw/Constraints.h"
#include "Wendrix/GPURenderers.h"

#include <ArriImageSDK/Platform.h>

#include <emmintrin.h>

namespace Wendrix::ArriRawUtils {

using namespace ArriImageSdk;

namespace {

// Pictures are larger than the caches, and are written once: past the caches they leave the room to
// the SDK's samples. The output has to be aligned.
struct Streamed {
    static void Store(float* to, __m128 pixel) { _mm_stream_ps(to, pixel); }
};
struct Ordinary {
    static void Store(float* to, __m128 pixel) { _mm_storeu_ps(to, pixel); }
};

// The OR has its low four bits clear only when both values have, so one remainder tests the two.
// An aligned top with a step of 40 bytes fails, as its second row would start off a 16-byte
// boundary, where a streamed store faults. A negative step keeps its low bits in the conversion.
bool IsAligned(const Framework::PixelRows& rows) {
    return (reinterpret_cast<uintptr_t>(rows.top) | uintptr_t(rows.step)) % sizeof(__m128) == 0;
}

// The fourth value of a pixel is 0.
__m128 KeepColor(__m128 pixel) {
    // Lanes of all ones pass their float through unchanged; the lane of zeros clears whatever the
    // shuffles left in the fourth place.
    return _mm_and_ps(pixel, _mm_castsi128_ps(_mm_setr_epi32(-1, -1, -1, 0)));
}

template<typename Output>
void CopyGrayRow(const float* source, int width, float* to) {
    for (int x = 0; x < width; ++x, to += 4)
        Output::Store(to, KeepColor(_mm_load1_ps(source++)));
}

template<typename Output>
void CopyRgbRow(const float* source, int width, float* to) {
    int x = 0;
    // Each round reads exactly 12 floats, so no load goes past the row. A width of 10 takes two
    // rounds and leaves 2 pixels to the loop below.
    for (; x + 4 <= width; x += 4, source += 12, to += 16) {
        const __m128 first = _mm_loadu_ps(source);      // R0 G0 B0 R1
        const __m128 second = _mm_loadu_ps(source + 4); // G1 B1 R2 G2
        const __m128 third = _mm_loadu_ps(source + 8);  // B2 R3 G3 B3
        // Gives B1 G1 R1 R1: the two low lanes come from second, the two high ones from first.
        // KeepColor clears the repeated R1.
        const __m128 pixel1 = _mm_shuffle_ps(second, first, _MM_SHUFFLE(3, 3, 0, 1));
        // Pixel 2 lies across two loads and takes two shuffles: this one gives B2 B2 G2 R2, the
        // next one picks B2 G2 R2 R2 from it.
        const __m128 half2 = _mm_shuffle_ps(third, second, _MM_SHUFFLE(2, 3, 0, 0));
        const __m128 pixels[] = {_mm_shuffle_ps(first, first, _MM_SHUFFLE(3, 0, 1, 2)), pixel1,
                                 _mm_shuffle_ps(half2, half2, _MM_SHUFFLE(3, 3, 2, 0)),
                                 _mm_shuffle_ps(third, third, _MM_SHUFFLE(0, 1, 2, 3))};
        for (int i = 0; i < 4; ++i)
            Output::Store(to + 4 * i, KeepColor(pixels[i]));
    }
    for (; x < width; ++x, source += 3, to += 4)
        Output::Store(to, _mm_setr_ps(source[2], source[1], source[0], 0));
}

void CopyRows(void (*copyRow)(const float*, int, float*), const float* source, int width,
              int channels, int height, const Framework::PixelRows& target) {
    // The row number is widened before the multiplication, so that the offset into a large picture
    // isn't computed in int.
    for (int y = 0; y < height; ++y)
        copyRow(source + ptrdiff_t(y) * width * channels, width,
                reinterpret_cast<float*>(target.Row(y)));
    _mm_sfence(); // streamed pixels are there for every thread that learns of the end
}

} // namespace

const Types::UUID& PlatformIdFromGpuGuid(const quoncore::utility::Guid& renderer) {
    if (renderer == kRenderer_Metal)
        return Platform::Metal::platformId();
    if (renderer == kRenderer_CUDA)
        return Platform::Cuda::platformId();
    if (renderer == kRenderer_OpenCL)
        return Platform::OpenCl::platformId();
    // kRenderer_Fourth ends here too, although the video frames look up a device for it.
    return Platform::Cpu::platformId();
}

void CopyGrayFloatToRgbaFlipped(const float* source, int width, int height,
                                const Framework::PixelRows& target) {
    CopyRows(IsAligned(target) ? CopyGrayRow<Streamed> : CopyGrayRow<Ordinary>, source, width, 1,
             height, target);
}

void CopyRgbFloatToBgraFlipped(const float* source, int width, int height,
                               const Framework::PixelRows& target) {
    CopyRows(IsAligned(target) ? CopyRgbRow<Streamed> : CopyRgbRow<Ordinary>, source, width, 3,
             height, target);
}

// Dividing the recorded aspect by the displayed size leaves the shape of one pixel, which then
// scales the shape of the cut. With 100 x 50 displayed at an aspect of 4, a pixel is 2 wide, so a
// cut of 50 x 50 has an aspect of 2. Without a recorded aspect, pixels count as square.
Types::Rational ReadDisplayAspect(const Metadata::IMetaElement& picture, uint32_t width,
                                  uint32_t height) {
    namespace Properties = Metadata::Structural::Properties;
    // A size that is absent or 0 becomes 1, which keeps zeros out of the ratio and out of the
    // division below.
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
