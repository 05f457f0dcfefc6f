#include "Entropy/ProgressiveScans.h"

#include "Entropy/CodedValues.h"
#include "Entropy/NonZeroCoefficients.h"
#include "Entropy/RestartSearch.h"
#include "Syntax/BlockOrder.h"
#include "Syntax/Zigzag.h"

#include <array>
#include <bit>

namespace JexJPEG::Impl {

namespace {

// A scan's band of coefficients, and where they stand in a block.
struct Band {
    uint32_t first;
    uint32_t last;
    uint32_t shift;
    uint32_t step; // from one coefficient to the next
    std::array<uint16_t, 64> positions;
};

Band MakeBand(const ScanHeader& scan, uint32_t step) {
    Band band = {scan.spectralStart, scan.spectralEnd, scan.approximationLow, step, {}};
    for (size_t k = 0; k < 64; ++k)
        band.positions[k] = uint16_t(kZigzagToNatural[k] * step);
    return band;
}

int16_t ScaleUp(int32_t value, uint32_t shift) {
    return int16_t(value * (1 << shift));
}

// 0 where the data ends, with fewer than 0 bits held.
inline uint32_t TakeBit(BitWindow& window, EntropyState& state) {
    if (window.held == 0)
        window = Refill<false>(window, state);
    const uint32_t bit = uint32_t(window.bits >> 63);
    window.Consume(1);
    return bit;
}

inline uint32_t TakeBits(BitWindow& window, uint32_t count) {
    const uint32_t value = uint32_t(window.bits >> 1 >> (63 - count));
    window.Consume(int32_t(count));
    return value;
}

BlockFault FaultOf(const BitWindow& window) {
    return window.held < 0 ? BlockFault::DataEnds : BlockFault::None;
}

BlockFault DecodeDCScanBlock(int16_t* block, uint32_t entry, const ScanContext& context,
                             EntropyState& state) {
    const ScanHeader& scan = context.scan;
    BitWindow window = OpenWindow(state);
    BlockFault fault;
    if (scan.approximationHigh == 0) {
        const HuffmanTable& table = context.tables.dc[scan.components[entry].dcTable];
        const CodedValue difference =
            TakeValue<false>(window, table, BlockFault::InvalidDCCode, state);
        fault = difference.fault;
        if (fault == BlockFault::None) {
            int16_t& prediction = state.predictions[entry];
            prediction = int16_t(prediction + difference.value);
            block[0] = ScaleUp(prediction, scan.approximationLow);
        }
    } else {
        const int32_t bit = int32_t(TakeBit(window, state));
        block[0] = int16_t(block[0] + ScaleUp(bit, scan.approximationLow));
        fault = FaultOf(window);
    }
    CloseWindow(window, state);
    return fault == BlockFault::DataEnds ? BlockFault::NoData : fault;
}

BlockFault DecodeACFirstBlock(int16_t* block, const Band& band, const HuffmanTable& table,
                              EntropyState& state) {
    if (state.endOfBandRun > 0) {
        --state.endOfBandRun;
        return BlockFault::None;
    }
    BitWindow window = OpenWindow(state);
    BlockFault fault = BlockFault::None;
    for (uint32_t k = band.first; k <= band.last; ++k) {
        // No code: the band ends.
        const CodedValue ac = TakeValue<false>(window, table, BlockFault::None, state);
        fault = ac.fault;
        if (fault != BlockFault::None)
            break;
        if (ac.value == 0 && ac.run < 15) {
            state.endOfBandRun = (1u << ac.run) - 1 + TakeBits(window, ac.run);
            fault = FaultOf(window);
            break;
        }
        k += ac.run;
        if (k > band.last)
            break;
        block[band.positions[k]] = ScaleUp(ac.value, band.shift);
    }
    CloseWindow(window, state);
    return fault;
}

// Moves coefficients further away from 0, each when its next bit says so.
inline void CorrectAll(uint64_t indexes, int16_t* block, const Band& band, BitWindow& window,
                       EntropyState& state) {
    for (; indexes != 0 && window.held >= 0; indexes &= indexes - 1) {
        int16_t& coefficient = block[band.positions[std::countr_zero(indexes)]];
        const int32_t step = coefficient > 0 ? 1 << band.shift : -(1 << band.shift);
        const int32_t isSet = int32_t(TakeBit(window, state));
        coefficient = int16_t(coefficient + step * isSet);
    }
}

BlockFault DecodeACRefinementBlock(int16_t* block, const Band& band, const HuffmanTable& table,
                                   EntropyState& state) {
    // Sets of zigzag indexes. "rest" is what lies before us.
    uint64_t rest = (~uint64_t{0} >> (63 - band.last)) & (~uint64_t{0} << band.first);
    const uint64_t nonZero = FindNonZero(block, band.step) & rest;

    BitWindow window = OpenWindow(state);
    while (state.endOfBandRun == 0 && rest != 0 && window.held >= 0) {
        window = RefillForSymbol<false>(window, state);
        HuffmanTable::Symbol code = table.FindSymbol(window.bits);
        if (code.length == HuffmanTable::kLongCode)
            code = {0, 0}; // no code: the band ends
        window.Consume(code.length);
        const uint32_t run = code.symbol >> 4;
        int32_t value = 0;
        if ((code.symbol & 15) != 0) {
            value = TakeBits(window, 1) ? 1 << band.shift : -(1 << band.shift);
        } else if (run < 15) {
            state.endOfBandRun = (1u << run) + TakeBits(window, run);
            break;
        }

        // The new coefficient stands behind "run" others that stay zero.
        uint64_t zeros = rest & ~nonZero;
        for (uint32_t i = 0; i < run; ++i)
            zeros &= zeros - 1;
        const uint64_t target = zeros & -zeros;
        const uint64_t passed = target != 0 ? rest & (target - 1) : rest;
        CorrectAll(passed & nonZero, block, band, window, state);
        if (window.held < 0)
            break;
        if (target != 0)
            block[band.positions[std::countr_zero(target)]] = int16_t(value);
        rest &= ~(passed | target);
    }
    if (state.endOfBandRun > 0) {
        --state.endOfBandRun;
        CorrectAll(rest & nonZero, block, band, window, state);
    }
    CloseWindow(window, state);
    return FaultOf(window);
}

BlockFault DecodeACScanBlock(int16_t* block, const Band& band, const ScanContext& context,
                             EntropyState& state) {
    const HuffmanTable& table = context.tables.ac[context.scan.components[0].acTable];
    return context.scan.approximationHigh == 0 ? DecodeACFirstBlock(block, band, table, state)
                                               : DecodeACRefinementBlock(block, band, table, state);
}

// Calls decode(block) for every block of a scan with one component that has data.
template<class Decode>
bool WalkComponent(const CoefficientArea& area, const ScanContext& context, EntropyState& state,
                   Decode decode) {
    const FrameComponent& component =
        context.frame.components[context.scan.components[0].component];
    const size_t toNextMCU = size_t{component.horizontal} * (component.vertical - 1);
    const uint32_t rows = context.McuRows();
    const uint32_t columns = context.McusPerRow();
    for (uint32_t row = 0; row < rows; ++row) {
        size_t index = BlockIndex(context.frame, component, row, 0);
        uint32_t columnInMCU = 0;
        for (uint32_t column = 0; column < columns; ++column) {
            const MCUStep step = EnterMCU(context, state);
            if (step == MCUStep::Fail ||
                (step == MCUStep::Decode &&
                 !AcceptFault(decode(area.coefficients + 64 * area.step * index), context, state)))
                return false;
            ++index;
            if (++columnInMCU == component.horizontal) {
                columnInMCU = 0;
                index += toNextMCU;
            }
        }
    }
    return true;
}

BlockFault DecodeDCScanMCU(std::span<const CoefficientArea> areas, size_t mcu,
                           const ScanContext& context, EntropyState& state) {
    for (uint32_t j = 0; j < context.scan.componentCount; ++j) {
        const ScanComponent& component = context.scan.components[j];
        const CoefficientArea& area = areas[component.component];
        const size_t count = size_t{component.horizontal} * component.vertical;
        for (size_t index = mcu * count; index < (mcu + 1) * count; ++index) {
            int16_t* block = area.coefficients + 64 * area.step * index;
            const BlockFault fault = DecodeDCScanBlock(block, j, context, state);
            if (fault != BlockFault::None)
                return fault;
        }
    }
    return BlockFault::None;
}

bool DecodeInterleavedDCScan(std::span<const CoefficientArea> areas, const ScanContext& context,
                             EntropyState& state) {
    const size_t count = size_t{context.McusPerRow()} * context.McuRows();
    for (size_t mcu = 0; mcu < count; ++mcu) {
        const MCUStep step = EnterMCU(context, state);
        if (step == MCUStep::Fail ||
            (step == MCUStep::Decode &&
             !AcceptFault(DecodeDCScanMCU(areas, mcu, context, state), context, state)))
            return false;
    }
    return true;
}

// An AC scan's blocks take no bit as long as these are no code, or the table was never built.
// Refinements still do for coefficients that a block already has.
bool IsCodeNext(const ScanContext& context, EntropyState& state) {
    const HuffmanTable& table = context.tables.ac[context.scan.components[0].acTable];
    const BitWindow window = RefillForSymbol<false>(OpenWindow(state), state);
    CloseWindow(window, state);
    const int length = table.FindSymbol(window.bits).length;
    if (length == HuffmanTable::kLongCode) // in a first scan it may also be the end of the data
        return context.scan.approximationHigh == 0 &&
               JudgeUnknownCode(window, BlockFault::None) != BlockFault::None;
    return length > 0;
}

} // namespace

bool PassBlocks(const ScanContext& context, bool areZero, EntropyState& state) {
    const uint32_t count = context.McusPerRow() * context.McuRows();
    if (state.mcusToSkip >= count) {
        state.mcusToSkip -= count;
        state.mcusToGo -= count;
        return true;
    }
    if (context.scan.spectralStart == 0 || state.mcusToSkip > 0 || state.restartsToGo < count ||
        (context.scan.approximationHigh > 0 && !areZero))
        return false;
    if (state.endOfBandRun == 0 && !IsCodeNext(context, state))
        state.endOfBandRun = count;
    if (state.endOfBandRun < count)
        return false;
    state.endOfBandRun -= count;
    state.restartsToGo -= count;
    state.mcusToGo -= count;
    return true;
}

bool DecodeProgressiveScan(std::span<const CoefficientArea> areas, const ScanContext& context,
                           EntropyState& state) {
    if (state.error != eJexJPEGErrorNone)
        return false;
    if (context.IsInterleaved())
        return DecodeInterleavedDCScan(areas, context, state);
    const CoefficientArea& area = areas[context.scan.components[0].component];
    if (context.scan.spectralStart == 0) {
        return WalkComponent(area, context, state, [&](int16_t* block) {
            return DecodeDCScanBlock(block, 0, context, state);
        });
    }
    const Band band = MakeBand(context.scan, area.step);
    return WalkComponent(area, context, state, [&](int16_t* block) {
        return DecodeACScanBlock(block, band, context, state);
    });
}

} // namespace JexJPEG::Impl
