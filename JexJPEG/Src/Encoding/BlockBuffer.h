#pragma once

#include "Core/Allocation.h"
#include "Encoding/SourceBlocks.h"

namespace JexJPEG::Impl {

// So many MCUs of all components make a row in pieces that stay in the processor's cache.
inline uint32_t ChunkMcus(const FrameHeader& frame) {
    constexpr uint32_t kColumns = 256;
    return std::min(kColumns / (8u * frame.maxHorizontal), frame.McusPerRow());
}

// Memory for the blocks of some MCUs.
class BlockBuffer {
public:
    BlockBuffer(const FrameHeader& frame, uint64_t mcuCount) {
        for (uint32_t c = 0; c < frame.componentCount; ++c)
            mBlocks[c] =
                DataArray<int16_t>(mcuCount * frame.components[c].BlocksPerMcu() * kBlockValues);
    }

    BlockPointers Pointers() const {
        BlockPointers pointers;
        for (uint32_t c = 0; c < kMaxComponents; ++c)
            pointers.components[c] = mBlocks[c].data();
        return pointers;
    }
    uint64_t ValueCount(uint32_t component) const { return mBlocks[component].size(); }

private:
    DataArray<int16_t> mBlocks[kMaxComponents];
};

} // namespace JexJPEG::Impl
