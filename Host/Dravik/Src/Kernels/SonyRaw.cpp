#include "Kernels.h"
#include "PixelVectors.h"

#include <algorithm>
#include <cstring>
#include <optional>

namespace Dravik {

namespace {

// A value for every 16-bit word: the first float of its texel.
class Table {
public:
    explicit Table(const TextureBinding& binding) : mBinding(binding) {}

    float Get(uint16_t word) const {
        const size_t index = std::min<size_t>(word, mBinding.texelCount - 1);
        float value;
        std::memcpy(&value, mBinding.address + index * mBinding.texelBytes, sizeof(value));
        return value;
    }

private:
    const TextureBinding mBinding;
};

struct Conversion {
    const Table table;
    const __m128 factors; // of B, G, R and alpha
    const __m128 offset;
    const __m128 alpha;
    const std::optional<PixelMatrix> matrix;
    const __m128 low, high;

    __m128 Apply(const uint16_t* bgrx) const {
        const __m128 values =
            _mm_setr_ps(table.Get(bgrx[0]), table.Get(bgrx[1]), table.Get(bgrx[2]), 0);
        __m128 pixel = _mm_add_ps(_mm_mul_ps(values, factors), offset);
        if (matrix)
            pixel = matrix->Apply(_mm_shuffle_ps(pixel, pixel, _MM_SHUFFLE(2, 2, 2, 2)),
                                  _mm_shuffle_ps(pixel, pixel, _MM_SHUFFLE(1, 1, 1, 1)),
                                  _mm_shuffle_ps(pixel, pixel, _MM_SHUFFLE(0, 0, 0, 0)));
        const __m128 limited = _mm_min_ps(_mm_max_ps(pixel, low), high);
        const __m128 isColor = _mm_castsi128_ps(_mm_setr_epi32(-1, -1, -1, 0));
        return _mm_or_ps(_mm_and_ps(isColor, limited), alpha);
    }
};

std::optional<PixelMatrix> GetMatrix(const KernelArguments& arguments, size_t firstRow) {
    std::array<float, 9> rows;
    for (size_t i = 0; i < rows.size(); ++i)
        rows[i] = arguments.GetValue<MatrixRow>(firstRow + i / 3)[i % 3];
    return PixelMatrix(rows);
}

void Convert(const KernelArguments& arguments, const WorkItems& items, bool hasMatrix) {
    const auto getInteger = [&](size_t index) { return arguments.GetValue<int32_t>(index); };
    const auto getFloat = [&](size_t index) { return arguments.GetValue<float>(index); };
    const auto* const source = arguments.GetValue<const std::byte*>(0);
    auto* const target = arguments.GetValue<std::byte*>(2);
    const size_t sourceRowBytes = size_t(getInteger(3)) * GetPixelBytes(true);
    const bool half = getInteger(6) == 0;
    const size_t targetRowBytes = size_t(getInteger(5)) * GetPixelBytes(half);
    const auto width = uint32_t(getInteger(7));
    const auto height = uint32_t(getInteger(8));
    const float offset = getFloat(13);
    const Conversion conversion{
        .table = Table(arguments.GetValue<TextureBinding>(1)),
        .factors = _mm_setr_ps(getFloat(12), getFloat(11), getFloat(10), 0),
        .offset = _mm_set1_ps(offset),
        .alpha = _mm_setr_ps(0, 0, 0, float(getInteger(9))),
        .matrix = hasMatrix ? GetMatrix(arguments, 14) : std::nullopt,
        .low = _mm_set1_ps(getFloat(hasMatrix ? 17 : 14)),
        .high = _mm_set1_ps(getFloat(hasMatrix ? 18 : 15)),
    };

    for (uint32_t y = items.top; y < std::min(items.bottom, height); ++y)
        for (uint32_t x = 0; x < std::min(items.right, width); ++x) {
            uint16_t bgrx[4];
            std::memcpy(bgrx, source + y * sourceRowBytes + x * sizeof(bgrx), sizeof(bgrx));
            StorePixel(target + y * targetRowBytes, x, conversion.Apply(bgrx), half);
        }
}

} // namespace

void SonyRawConvert(const KernelArguments& arguments, const WorkItems& items) {
    Convert(arguments, items, false);
}

void SonyRawConvertWithMatrix(const KernelArguments& arguments, const WorkItems& items) {
    Convert(arguments, items, true);
}

} // namespace Dravik
