#include "Entropy/SequentialBlocks.h"

#include "Entropy/BlockOrder.h"
#include "Entropy/CodedValues.h"
#include "Entropy/RestartSearch.h"
#include "Parsing/Zigzag.h"

#include <algorithm>
#include <array>
#include <emmintrin.h>

namespace JexJPEG::Impl {

namespace {

// A damaged run can pass the last coefficient by 15; its value then lands at the block's start.
constexpr auto kPositions = [] {
    std::array<uint8_t, 64 + 15> positions{};
    for (size_t k = 0; k < positions.size(); ++k) {
        positions[k] = kZigzagToNatural[k % 64];
    }
    return positions;
}();

// Compilers make a slow string instruction of a fill with this size.
void ClearBlock(int16_t* block) {
    for (int i = 0; i < 64; i += 8) {
        _mm_storeu_si128(reinterpret_cast<__m128i*>(block + i), _mm_setzero_si128());
    }
}

// The lines of a block that another core has output come from its cache. Asked for three blocks
// ahead, they are here in time. The compiler's own prefetch asks for them only to read, which is no
// help; every processor takes this instruction or ignores it.
void FetchBlockAhead(const int16_t* block) {
    asm volatile("prefetchw 384(%0)\n\tprefetchw 448(%0)" : : "r"(block));
}

struct DecodedBlock {
    uint8_t endPosition;
    BlockFault fault;
};

// Into a zeroed block.
template<bool kIsBand>
DecodedBlock DecodeBlock(int16_t* block, const HuffmanTable& dcTable, const HuffmanTable& acTable,
                         int16_t& prediction, EntropyState& state) {
    BitWindow window = OpenWindow(state);
    const CodedValue dc = TakeValue<kIsBand>(window, dcTable, BlockFault::InvalidDCCode, state);
    if (dc.fault != BlockFault::None) [[unlikely]] {
        CloseWindow(window, state);
        return {0, dc.fault == BlockFault::DataEnds ? BlockFault::NoData : dc.fault};
    }
    prediction = static_cast<int16_t>(prediction + dc.value);
    block[0] = prediction;

    BlockFault fault = BlockFault::None;
    uint32_t k = 1;
    while (k < 64) {
        const CodedValue ac = TakeValue<kIsBand>(window, acTable, BlockFault::InvalidACCode, state);
        fault = ac.fault;
        const bool isEndOfBlock = ac.value == 0 && ac.run == 0;
        if (fault != BlockFault::None || isEndOfBlock) {
            break;
        }
        k += ac.run;
        block[kPositions[k]] = static_cast<int16_t>(ac.value);
        ++k;
    }
    CloseWindow(window, state);
    return {static_cast<uint8_t>(std::min(k, 64u)), fault};
}

uint32_t BlocksPerMCU(const ScanComponent& component) {
    return uint32_t{component.horizontal} * component.vertical;
}

// The MCU with this index in the runs; zeros where it has no data, or no more. False on a fault
// that isn't tolerated.
template<bool kIsBand>
bool DecodeMCU(std::span<const BlockRun> runs, uint32_t mcu, bool hasData,
               const ScanContext& context, EntropyState& state) {
    for (uint32_t j = 0; j < context.scan.componentCount; ++j) {
        const ScanComponent& component = context.scan.components[j];
        const uint32_t count = BlocksPerMCU(component);
        for (uint32_t index = mcu * count; index < (mcu + 1) * count; ++index) {
            int16_t* block = runs[j].blocks + size_t{64} * index;
            FetchBlockAhead(block);
            ClearBlock(block); // right before use, while it is in the cache
            DecodedBlock decoded = {0, BlockFault::None};
            if (hasData) {
                decoded = DecodeBlock<kIsBand>(block, context.tables.dc[component.dcTable],
                                               context.tables.ac[component.acTable],
                                               state.predictions[j], state);
            }
            if (runs[j].endPositions) {
                runs[j].endPositions[index] = decoded.endPosition;
            }
            if (decoded.fault != BlockFault::None) [[unlikely]] {
                const bool isLastBlock =
                    j + 1 == context.scan.componentCount && index + 1 == (mcu + 1) * count;
                if (decoded.fault == BlockFault::DataEnds && !isLastBlock) {
                    decoded.fault = BlockFault::NoData;
                }
                if (!AcceptFault(decoded.fault, context, state)) {
                    return false;
                }
                hasData = decoded.fault == BlockFault::InvalidACCode;
            }
            if (context.blockHandler && hasData) {
                context.blockHandler->OnBlockDecoded(block, component.component);
            }
        }
    }
    return true;
}

template<bool kIsBand>
bool DecodeRun(std::span<const BlockRun> runs, uint32_t mcuCount, const ScanContext& context,
               EntropyState& state) {
    for (uint32_t mcu = 0; mcu < mcuCount; ++mcu) {
        const MCUStep step = EnterMCU(context, state);
        if (step == MCUStep::Fail ||
            !DecodeMCU<kIsBand>(runs, mcu, step == MCUStep::Decode, context, state)) {
            return false;
        }
    }
    return true;
}

} // namespace

bool DecodeMCUs(std::span<const BlockRun> runs, uint32_t mcuCount, const ScanContext& context,
                EntropyState& state) {
    if (state.error != eJexJPEGErrorNone) {
        return false;
    }
    return state.band ? DecodeRun<true>(runs, mcuCount, context, state)
                      : DecodeRun<false>(runs, mcuCount, context, state);
}

bool DecodeScanRow(std::span<int16_t* const> areas, uint32_t mcuRow, const ScanContext& context,
                   EntropyState& state) {
    const FrameHeader& frame = context.frame;
    const ScanHeader& scan = context.scan;
    const uint32_t mcusPerRow = context.McusPerRow();
    if (context.IsInterleaved()) {
        BlockRun runs[kMaxComponents];
        for (uint32_t j = 0; j < scan.componentCount; ++j) {
            const size_t first = size_t{mcuRow} * mcusPerRow * BlocksPerMCU(scan.components[j]);
            runs[j] = {areas[scan.components[j].component] + 64 * first, nullptr};
        }
        return DecodeMCUs({runs, scan.componentCount}, mcusPerRow, context, state);
    }

    // The component's own rows, each in pieces that lie in one MCU of the frame.
    const uint8_t index = scan.components[0].component;
    const FrameComponent& component = frame.components[index];
    const uint32_t endRow = std::min((mcuRow + 1) * component.vertical, context.McuRows());
    for (uint32_t row = mcuRow * component.vertical; row < endRow; ++row) {
        for (uint32_t column = 0; column < mcusPerRow; column += component.horizontal) {
            const BlockRun run = {areas[index] + 64 * BlockIndex(frame, component, row, column),
                                  nullptr};
            const uint32_t count = std::min<uint32_t>(component.horizontal, mcusPerRow - column);
            if (!DecodeMCUs({&run, 1}, count, context, state)) {
                return false;
            }
        }
    }
    return true;
}

} // namespace JexJPEG::Impl
