// Chooses quantisation tables for one image: for each coefficient of each component the coarsest
// step whose error stays a small part of what the coefficient usually is.
#pragma once

#include "Core/Allocation.h"
#include "Quantization/QuantSettings.h"

#include <cstdint>

namespace JexJPEG::Impl {

class JPEGLilliput final : public JPEGAllocator {
public:
    // The method is one of kOptimizedTables401 to 403.
    JPEGLilliput(uint32_t method, uint32_t componentCount);

    // Blocks as a forward transform gives them, with that transform's scale.
    void AddBlocks(const int16_t* blocks, uint64_t blockCount, uint32_t component, int32_t scale);
    // Once all blocks were seen.
    QuantValues ChooseTable(uint32_t component) const;

private:
    static constexpr uint32_t kBins = 2048;

    struct Moments {
        double mean;
        double deviation;
    };
    // The number of blocks by the coefficient's magnitude.
    const uint32_t* Histogram(uint32_t component, uint32_t position) const {
        return &mHistograms[(size_t{component} * 64 + position) * kBins];
    }
    Moments Measure(const uint32_t* histogram) const;
    double RelativeError(const uint32_t* histogram, double mean, uint32_t step) const;
    uint16_t FindStep(const uint32_t* histogram, double mean, double target, uint32_t limit) const;

    uint32_t mMethod;
    uint64_t mBlockCount = 0; // of the first component, and so of each
    DataArray<uint32_t> mHistograms;
};

} // namespace JexJPEG::Impl
