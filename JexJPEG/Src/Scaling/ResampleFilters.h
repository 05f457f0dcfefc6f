// Cubic convolution of 8-bit samples: the weights, and the two passes that apply them.
#pragma once

#include "Core/Allocation.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace JexJPEG::Impl {

// The source samples that make up one target sample.
struct Contribution {
    uint32_t first = 0;
    uint32_t count = 0;
    const int16_t* weights = nullptr; // 14 fraction bits
};

// Room that a row of samples needs: the passes read and write whole groups.
constexpr uint32_t PaddedRowSize(uint32_t samples) {
    return (samples + 15) / 16 * 16;
}

// One contribution for each target sample along a dimension.
class Contributions {
public:
    // The kernel reaches over two samples to each side, "scale" times as far in the source.
    Contributions(uint32_t sourceSize, uint32_t targetSize, double scale);

    const Contribution& operator[](uint32_t target) const { return mEntries[target]; }
    uint32_t Size() const { return uint32_t(mEntries.size()); }
    // Every entry may be read as that many, a multiple of 8: zero weights follow its own, and the
    // samples are still inside the padded row.
    uint32_t TapCount() const { return mTapCount; }

private:
    uint32_t mTapCount;
    std::vector<Contribution> mEntries;
    DataArray<int16_t> mWeights;
};

// Weighs rows into one. "rows" is the contribution's first row.
using ColumnFilter = void (*)(uint8_t* out, const uint8_t* rows, ptrdiff_t rowStep,
                              const Contribution& contribution, uint32_t width);
void FilterColumnsScalar(uint8_t* out, const uint8_t* rows, ptrdiff_t rowStep,
                         const Contribution& contribution, uint32_t width);
void FilterColumnsVector(uint8_t* out, const uint8_t* rows, ptrdiff_t rowStep,
                         const Contribution& contribution, uint32_t width);

// Shortens a row to as many samples as there are contributions.
using RowFilter = void (*)(uint8_t* out, const uint8_t* row, const Contributions& contributions);
void FilterRowScalar(uint8_t* out, const uint8_t* row, const Contributions& contributions);
void FilterRowVector(uint8_t* out, const uint8_t* row, const Contributions& contributions);

} // namespace JexJPEG::Impl
