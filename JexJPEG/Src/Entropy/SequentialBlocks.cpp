#include "Entropy/SequentialBlocks.h"

#include "Entropy/CodedValues.h"
#include "Entropy/RestartSearch.h"
#include "Syntax/BlockOrder.h"
#include "Syntax/Zigzag.h"

#include <algorithm>
#include <array>
#include <emmintrin.h>

namespace JexJPEG::Impl {

namespace {

// A damaged run can pass the last coefficient by 15; its value then lands at the block's start.
constexpr auto kPositions = [] {
    std::array<uint8_t, 64 + 15> positions{};
    for (size_t k = 0; k < positions.size(); ++k)
        positions[k] = kZigzagToNatural[k % 64];
    return positions;
}();

// Compilers make a slow string instruction of a fill with this size.
void ClearBlock(int16_t* block) {
    for (int i = 0; i < 64; i += 8)
        _mm_storeu_si128(reinterpret_cast<__m128i*>(block + i), _mm_setzero_si128());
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

// A value that the lookahead holds whole takes no more bits than that, so several follow one
// refill.
constexpr int kValuesPerRefill = 5;
constexpr int32_t kBitsOfValues = kValuesPerRefill * HuffmanTable::kLookaheadBits;
static_assert(kBitsOfValues <= kRefilledBits);

// Takes as many pairs of such values as one refill brings, up to where the block may be full or
// something else comes.
[[gnu::always_inline]] inline void TakePairs(BitWindow& window, const HuffmanTable::Pair* pairs,
                                             int16_t* block, uint32_t& k) {
#pragma GCC unroll 5
    for (int i = 0; i < kValuesPerRefill; ++i) {
        const HuffmanTable::Pair pair = pairs[window.bits >> (64 - HuffmanTable::kLookaheadBits)];
        const uint32_t second = k + pair.toSecond;
        if (pair.first == 0 || second >= 63)
            break;
        window.Consume(pair.length);
        block[kPositions[k + pair.toFirst]] = pair.first;
        block[kPositions[second]] = pair.second;
        k += pair.toNext;
    }
}

// Into a zeroed block.
template<bool kIsBand>
[[gnu::always_inline]] inline DecodedBlock
DecodeBlock(BitWindow& window, int16_t* block, const HuffmanTable& dcTable,
            const HuffmanTable& acTable, int16_t& prediction, EntropyState& state) {
    const CodedValue dc = TakeValue<kIsBand>(window, dcTable, BlockFault::InvalidDCCode, state);
    if (dc.fault != BlockFault::None) [[unlikely]]
        return {0, dc.fault == BlockFault::DataEnds ? BlockFault::NoData : dc.fault};
    prediction = int16_t(prediction + dc.value);
    block[0] = prediction;

    const HuffmanTable::Pair* const pairs = acTable.Pairs(); // null in small images
    uint32_t k = 1;
    while (k < 64) {
        // Without asking whether it is time: the answer would often be guessed wrong.
        window = Refill<kIsBand>(window, state);
        if (pairs && window.held >= kBitsOfValues) [[likely]] {
            TakePairs(window, pairs, block, k);
            if (window.held < HuffmanTable::kLookaheadBits)
                continue;
            const HuffmanTable::Lookahead next = acTable.Find(window.bits);
            if (next.Value() != 0) {
                window.Consume(next.Length());
                k += next.Run();
                block[kPositions[k]] = int16_t(next.Value());
                ++k;
                continue;
            }
            if (next.IsEndOfBlock()) {
                window.Consume(next.Length());
                return {uint8_t(k), BlockFault::None};
            }
        }
        const CodedValue ac = TakeValue<kIsBand>(window, acTable, BlockFault::InvalidACCode, state);
        const bool isEndOfBlock = ac.value == 0 && ac.run == 0;
        if (ac.fault != BlockFault::None || isEndOfBlock)
            return {uint8_t(k), ac.fault};
        k += ac.run;
        block[kPositions[k]] = int16_t(ac.value);
        ++k;
    }
    return {64, BlockFault::None};
}

uint32_t BlocksPerMCU(const ScanComponent& component) {
    return uint32_t{component.horizontal} * component.vertical;
}

// The MCU with this index in the runs; zeros where it has no data, or no more. False on a fault
// that isn't tolerated.
template<bool kIsBand>
bool DecodeMCU(std::span<const BlockRun> runs, uint32_t mcu, bool hasData,
               const ScanContext& context, EntropyState& state) {
    BitWindow window = OpenWindow(state);
    for (uint32_t j = 0; j < context.scan.componentCount; ++j) {
        const ScanComponent& component = context.scan.components[j];
        const uint32_t count = BlocksPerMCU(component);
        for (uint32_t index = mcu * count; index < (mcu + 1) * count; ++index) {
            int16_t* block = runs[j].blocks + size_t{64} * index;
            FetchBlockAhead(block);
            ClearBlock(block); // right before use, while it is in the cache
            DecodedBlock decoded = {0, BlockFault::None};
            if (hasData) {
                decoded = DecodeBlock<kIsBand>(window, block, context.tables.dc[component.dcTable],
                                               context.tables.ac[component.acTable],
                                               state.predictions[j], state);
            }
            if (runs[j].endPositions)
                runs[j].endPositions[index] = decoded.endPosition;
            if (decoded.fault != BlockFault::None) [[unlikely]] {
                const bool isLastBlock =
                    j + 1 == context.scan.componentCount && index + 1 == (mcu + 1) * count;
                if (decoded.fault == BlockFault::DataEnds && !isLastBlock)
                    decoded.fault = BlockFault::NoData;
                CloseWindow(window, state);
                if (!AcceptFault(decoded.fault, context, state))
                    return false;
                window = OpenWindow(state);
                hasData = decoded.fault == BlockFault::InvalidACCode;
            }
            if (context.blockHandler && hasData)
                context.blockHandler->OnBlockDecoded(block, component.component);
        }
    }
    CloseWindow(window, state);
    return true;
}

template<bool kIsBand>
bool DecodeRun(std::span<const BlockRun> runs, uint32_t mcuCount, const ScanContext& context,
               EntropyState& state) {
    for (uint32_t mcu = 0; mcu < mcuCount; ++mcu) {
        const MCUStep step = EnterMCU(context, state);
        if (step == MCUStep::Fail ||
            !DecodeMCU<kIsBand>(runs, mcu, step == MCUStep::Decode, context, state))
            return false;
    }
    return true;
}

} // namespace

bool DecodeMCUs(std::span<const BlockRun> runs, uint32_t mcuCount, const ScanContext& context,
                EntropyState& state) {
    if (state.error != eJexJPEGErrorNone)
        return false;
    return state.band ? DecodeRun<true>(runs, mcuCount, context, state)
                      : DecodeRun<false>(runs, mcuCount, context, state);
}

bool DecodeSequentialScan(std::span<int16_t* const> areas, const ScanContext& context,
                          EntropyState& state) {
    const ScanHeader& scan = context.scan;
    const uint32_t columns = context.McusPerRow(), rows = context.McuRows();
    if (context.IsInterleaved()) {
        BlockRun runs[kMaxComponents];
        for (uint32_t j = 0; j < scan.componentCount; ++j)
            runs[j] = {areas[scan.components[j].component], nullptr};
        return DecodeMCUs({runs, scan.componentCount}, columns * rows, context, state);
    }

    // The component's own rows, each in pieces that lie in one MCU of the frame.
    const uint8_t index = scan.components[0].component;
    const FrameComponent& component = context.frame.components[index];
    for (uint32_t row = 0; row < rows; ++row)
        for (uint32_t column = 0; column < columns; column += component.horizontal) {
            const BlockRun run = {
                areas[index] + 64 * BlockIndex(context.frame, component, row, column), nullptr};
            const uint32_t count = std::min<uint32_t>(component.horizontal, columns - column);
            if (!DecodeMCUs({&run, 1}, count, context, state))
                return false;
        }
    return true;
}

} // namespace JexJPEG::Impl
