// The resampler's formula, one sample at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

struct Plane {
    uint32_t width, height;
    std::vector<uint8_t> samples;
    uint8_t At(uint32_t x, uint32_t y) const { return samples[size_t{y} * width + x]; }
};

// The vector code's horizontal kernels have only so many lengths.
Plane Reduce(const Plane& source, uint32_t width, uint32_t height, bool vectorKernels);
