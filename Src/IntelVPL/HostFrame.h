// How the host's frames lie in memory, as far as the GPU has to know.
#pragma once

#include <array>
#include <cstddef>
#include <optional>

namespace Wendrix::IntelVPL {

// A column is what an OpenCL image has as one pixel: a sample, a pair of chroma samples, or two
// pixels of 4:2:2.
struct HostPlane {
    size_t firstRow;
    size_t rows;
    size_t columns;
    size_t columnBytes;
};

struct HostFrame {
    size_t step; // bytes from row to row, of all planes
    size_t planeCount;
    std::array<HostPlane, 2> planes;

    size_t Size() const {
        const HostPlane& last = planes[planeCount - 1];
        return step * (last.firstRow + last.rows);
    }
};

constexpr size_t HalfRoundedUp(int size) {
    return size_t(size) / 2 + size_t(size) % 2;
}

// Empty for sizes below 1, rows that can't hold the picture, and frames that kernels can't address:
// they count bytes in 32 bits, and store 16-bit samples only at even addresses.
std::optional<HostFrame> DescribeBiPlanarFrame(int step, int width, int height, bool isP010);
std::optional<HostFrame> DescribeY210Frame(int step, int width, int height);

} // namespace Wendrix::IntelVPL
