#include "ReferenceResampler.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

std::vector<uint8_t> ReduceLine(const std::vector<uint8_t>& samples, uint32_t targetSize,
                                double scale) {
    const auto size = double(samples.size());
    std::vector<uint8_t> reduced;
    for (uint32_t i = 0; i < targetSize; ++i) {
        const double center = (i + 0.5) / targetSize * size;
        const int first = std::max(0, int(center - 2 * scale + 0.5));
        const int last = std::min(int(size), int(center + 2 * scale + 0.5));
        std::vector<double> weights;
        for (int j = first; j < last; ++j) {
            const double x = std::abs((j + 0.5 - center) * (1 / scale));
            weights.push_back(x < 1   ? 1.25 * x * x * x - 2.25 * x * x + 1
                              : x < 2 ? -0.75 * x * x * x + 3.75 * x * x - 6 * x + 3
                                      : 0);
        }
        const double factor = 16384 / std::accumulate(weights.begin(), weights.end(), 0.0);
        int sum = 8192;
        for (int j = first; j < last; ++j)
            sum += samples[j] * int(weights[j - first] * factor + 0.5);
        reduced.push_back(uint8_t(std::clamp(sum >> 14, 0, 255)));
    }
    return reduced;
}

double HorizontalScale(double ratio, bool vectorKernels) {
    if (vectorKernels)
        for (const int scale : {2, 4, 6, 8})
            if (ratio < scale + 1)
                return scale;
    return ratio;
}

Plane ReduceHeight(const Plane& source, uint32_t height) {
    Plane target{source.width, height, std::vector<uint8_t>(size_t{source.width} * height)};
    for (uint32_t x = 0; x < source.width; ++x) {
        std::vector<uint8_t> column;
        for (uint32_t y = 0; y < source.height; ++y)
            column.push_back(source.At(x, y));
        column = ReduceLine(column, height, double(source.height) / height);
        for (uint32_t y = 0; y < height; ++y)
            target.samples[size_t{y} * source.width + x] = column[y];
    }
    return target;
}

} // namespace

Plane Reduce(const Plane& source, uint32_t width, uint32_t height, bool vectorKernels) {
    const Plane rows = height < source.height ? ReduceHeight(source, height) : source;
    if (width == source.width)
        return rows;
    const double scale = HorizontalScale(double(source.width) / width, vectorKernels);
    Plane target{width, height, {}};
    for (uint32_t y = 0; y < height; ++y) {
        const auto* row = &rows.samples[size_t{y} * source.width];
        const auto reduced = ReduceLine({row, row + source.width}, width, scale);
        target.samples.insert(target.samples.end(), reduced.begin(), reduced.end());
    }
    return target;
}
