/*
 * Splits an image's coefficient blocks into the scans of a progressive JPEG and codes them.
 * ProgressiveScript turns a fixed script into scan headers, and PutScan takes each header to the
 * DC or the AC coder. CountScan and CodeScan share that path and differ just in their output, so
 * the symbols counted are those written later, as long as frame, scan and blocks stay the same. A
 * refinement scan adds one bit to what earlier scans sent, so the scans must keep the script's
 * order.
 */
#include "Coding/ProgressiveCoder.h"

#include "Coding/SymbolOutput.h"
#include "Core/Allocation.h"
#include "Entropy/NonZeroCoefficients.h"
#include "Syntax/BlockOrder.h"
#include "Syntax/Zigzag.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace JexJPEG::Impl {

namespace {

// One scan of all components for DC values, otherwise one for each component.
struct ScriptStep {
    // A start of 0 marks a DC step. Both ends are zigzag indexes and belong to the band.
    uint8_t spectralStart, spectralEnd;
    uint8_t approximationHigh, approximationLow;
    uint8_t lumaTable, chromaTable; // for AC coefficients; the fourth component has luma's
};
constexpr ScriptStep kTwoBands[] = {{0, 0, 0, 0}, {1, 5, 0, 0, 0, 2}, {6, 63, 0, 0, 1, 3}};
constexpr ScriptStep kFourBands[] = {
    {0, 0, 0, 0}, {1, 2, 0, 0, 0, 2}, {3, 5, 0, 0, 0, 2}, {6, 14, 0, 0, 1, 3}, {15, 63, 0, 0, 1, 3},
};
constexpr ScriptStep kRefined[] = {
    {0, 0, 0, 0},
    {1, 5, 0, 1, 0, 3},
    {6, 63, 0, 1, 1, 3},
    {1, 63, 1, 0, 2, 2},
};
// AC values first go without their two lowest bits, DC values without one. A refining step's high
// is the low of the step before it on the same coefficients.
constexpr ScriptStep kRefinedTwice[] = {
    {0, 0, 0, 1},        {1, 5, 0, 2, 0, 3}, {6, 63, 0, 2, 1, 3},
    {1, 63, 2, 1, 2, 2}, {0, 0, 1, 0},       {1, 63, 1, 0, 2, 2},
};
constexpr std::span<const ScriptStep> kScripts[] = {kTwoBands, kFourBands, kRefined, kRefinedTwice};

bool HasLumaTables(uint8_t component) {
    return component == 0 || component == 3;
}

// The coefficient without its lowest bits, which go towards 0.
int32_t DropBits(int32_t value, int32_t bits) {
    // -5 without one bit becomes -2, where a plain shift would give -3. PutRefinement relies on
    // this, as its correction bits come from the magnitude.
    return value < 0 ? -(-value >> bits) : value >> bits;
}

// One component's AC coefficients in a band of frequencies.
template<class Output>
class ACCoder {
public:
    ACCoder(const ScanHeader& scan, typename Output::Table& table, Output output,
            uint64_t blockCount)
        : mTable(table), mOutput(output), mFirst(scan.spectralStart), mLast(scan.spectralEnd),
          mLow(scan.approximationLow),
          mBand(~uint64_t{0} >> (63 - mLast) & ~uint64_t{0} << mFirst) {
        // Correction bits have no symbols, so counting needs no memory for them. A run ends at
        // kLongestRun blocks at the latest, which bounds the array however large the image is.
        if (Output::kWrites && scan.approximationHigh > 0)
            mRunCorrections = DataArray<uint64_t>(std::min<uint64_t>(blockCount, kLongestRun));
    }

    // The first bits of all coefficients that have some.
    void PutFirst(const int16_t* block) {
        mOutput.MakeRoom();
        uint64_t toCome = FindLarge(block, 1 << mLow);
        // One before the band, so that zeros at its start count: in a band from 6, a first value
        // at 9 gives 9 - 5 - 1 = 3.
        int position = mFirst - 1;
        // The waiting run stands for earlier blocks and must be out before this block's first
        // symbol.
        if (toCome != 0)
            EndRun();
        for (; toCome != 0; toCome &= toCome - 1) {
            const int next = std::countr_zero(toCome);
            int zeros = next - position - 1;
            // Run 15 with size 0 stands for 16 zeros: 35 zeros take two of these and leave 3.
            for (; zeros > 15; zeros -= 16)
                mOutput.PutSymbol(mTable, 15, 0);
            mOutput.PutValue(mTable, uint32_t(zeros),
                             DropBits(block[kZigzagToNatural[next]], mLow));
            position = next;
        }
        // Zeros up to the band's end get no symbols of their own. A block without any value comes
        // here too, as position is still below mFirst.
        if (position < mLast)
            ContinueRun(kNoBits);
    }

    // One bit more: as a symbol where it is the coefficient's first, else as it is. Such correction
    // bits stand behind the symbol that passes them.
    void PutRefinement(const int16_t* block) {
        mOutput.MakeRoom();
        uint64_t toCome = FindLarge(block, 1 << mLow);
        // Values that reach 1 << mLow but not 2 << mLow were 0 in the scans before; with mLow 0
        // these are 1 and -1.
        uint64_t isNew = toCome & ~FindLarge(block, 2 << mLow);
        uint64_t corrections = kNoBits;
        int position = mFirst - 1, zeros = 0;
        // Stops behind the last new coefficient, not the last one: zeros after it belong to the
        // run, and a symbol for 16 of them would be wasted.
        for (; isNew != 0; toCome &= toCome - 1) {
            const int next = std::countr_zero(toCome);
            // Coefficients that are already known don't count as zeros; they move position on and
            // leave just a correction bit.
            zeros += next - position - 1;
            position = next;
            for (; zeros > 15; zeros -= 16)
                PutWithCorrections(15, 0, 0, corrections);
            const int16_t value = block[kZigzagToNatural[next]];
            if ((isNew >> next & 1) == 0) {
                corrections = AddCorrection(corrections, value);
                continue;
            }
            // The new coefficient's magnitude is 1 at this precision, so its sign is all that is
            // left to say: 1 for positive.
            PutWithCorrections(uint32_t(zeros), 1, value > 0, corrections);
            isNew &= isNew - 1;
            zeros = 0;
        }
        // Known coefficients behind the last new one still need their bits, which wait with the
        // run until its symbol is out.
        for (; toCome != 0; toCome &= toCome - 1)
            corrections =
                AddCorrection(corrections, block[kZigzagToNatural[std::countr_zero(toCome)]]);
        if (position < mLast)
            ContinueRun(corrections);
    }

    // Must follow the last block, or a run that is still open would be lost.
    void Finish() {
        mOutput.MakeRoom();
        EndRun();
        mOutput.Finish();
    }

private:
    static constexpr uint32_t kLongestRun = 32767;
    // Up to 63 bits with a 1 above them.
    static constexpr uint64_t kNoBits = 1;

    uint64_t FindLarge(const int16_t* block, int smallest) const {
        return mBand & (smallest == 1 ? FindNonZeroSSE2(block)
                                      : FindMagnitudesSSE2(block, int16_t(smallest)));
    }
    // The marker moves up with each bit, so leading zeros count as well: kNoBits followed by 0 and
    // 1 is 101 in binary, two bits long.
    uint64_t AddCorrection(uint64_t corrections, int16_t value) const {
        return corrections << 1 | (uint32_t(std::abs(value)) >> mLow & 1);
    }
    void PutCorrections(uint64_t corrections) {
        const int count = std::bit_width(corrections) - 1;
        // PutBits takes up to 32 bits at once, so 40 corrections go out as the upper 8 and then
        // the lower 32.
        if (count > 32)
            mOutput.PutBits(uint32_t(corrections >> 32) & ((1u << (count - 32)) - 1), count - 32);
        const int low = std::min(count, 32);
        mOutput.PutBits(uint32_t(corrections & ((uint64_t{1} << low) - 1)), low);
    }
    void PutWithCorrections(uint32_t zeros, uint32_t size, uint32_t bits, uint64_t& corrections) {
        // Has to come first: the run's symbol and corrections belong to blocks before this one.
        EndRun();
        mOutput.PutSymbol(mTable, zeros, size);
        mOutput.PutBits(bits, int32_t(size));
        PutCorrections(corrections);
        corrections = kNoBits;
    }

    // Blocks that end without a new coefficient share a symbol.
    void ContinueRun(uint64_t corrections) {
        if (mRunCorrections)
            mRunCorrections[mRun] = corrections;
        // At 32767 blocks size is 14, the largest run length a symbol can name here, since 15 with
        // size 0 means 16 zeros.
        if (++mRun == kLongestRun)
            EndRun();
    }
    void EndRun() {
        if (mRun == 0)
            return;
        // The symbol gives the run's highest bit and the bits behind it the rest: 5 blocks are
        // size 2 and the bits 01, a single block is size 0 and no bits.
        const int size = std::bit_width(mRun) - 1;
        mOutput.PutSymbol(mTable, uint32_t(size), 0);
        mOutput.PutBits(mRun & ((1u << size) - 1), size);
        if (mRunCorrections)
            for (uint32_t i = 0; i < mRun; ++i) {
                // Each block can bring up to 63 bits and a run thousands of blocks, so room made
                // once would not do.
                mOutput.MakeRoom();
                PutCorrections(mRunCorrections[i]);
            }
        // Callers made room before they ended the run, and it may be used up; their own symbols
        // are still to come.
        mOutput.MakeRoom();
        mRun = 0;
    }

    typename Output::Table& mTable;
    Output mOutput;
    int mFirst, mLast; // zigzag indexes
    int mLow;          // bits that are left for later scans
    // A bit for each zigzag index from mFirst to mLast; 1 to 5 gives 0x3E.
    uint64_t mBand;
    uint32_t mRun = 0;
    DataArray<uint64_t> mRunCorrections; // by block of the run
};

// The component's own blocks, row by row.
template<class Use>
void ForOwnBlocks(const FrameHeader& frame, const FrameComponent& component, const int16_t* blocks,
                  Use use) {
    const uint32_t blocksPerRow = frame.OwnBlocksPerRow(component);
    // Blocks lie MCU by MCU, so a row has to jump over the MCU's other rows. With 2 by 2 blocks,
    // row 0 reads blocks 0 and 1, skips 2 and 3, and goes on at 4.
    const uint32_t otherRows = 64 * component.horizontal * (component.vertical - 1);
    for (uint32_t row = 0; row < frame.OwnBlockRows(component); ++row) {
        const int16_t* block = blocks + 64 * BlockIndex(frame, component, row, 0);
        uint32_t leftInMcu = component.horizontal;
        for (uint32_t column = 0; column < blocksPerRow; ++column, block += 64) {
            if (leftInMcu == 0) {
                block += otherRows;
                leftInMcu = component.horizontal;
            }
            --leftInMcu;
            use(block);
        }
    }
}

template<class Output>
void PutACScan(const FrameHeader& frame, const ScanHeader& scan, ImageBlocks blocks,
               typename Output::Tables& tables, Output output) {
    const uint8_t index = scan.components[0].component;
    const FrameComponent& component = frame.components[index];
    const uint64_t blockCount =
        uint64_t{frame.OwnBlocksPerRow(component)} * frame.OwnBlockRows(component);
    // A single coder for the whole scan, because runs go on from block to block and from row to
    // row.
    ACCoder<Output> coder(scan, tables.ac[scan.components[0].acTable], output, blockCount);
    if (scan.approximationHigh == 0)
        ForOwnBlocks(frame, component, blocks[index],
                     [&coder](const int16_t* block) { coder.PutFirst(block); });
    else
        ForOwnBlocks(frame, component, blocks[index],
                     [&coder](const int16_t* block) { coder.PutRefinement(block); });
    coder.Finish();
}

// Without its lowest bits a DC value is rounded down.
template<class Output>
void PutDCScan(const FrameHeader& frame, const ScanHeader& scan, ImageBlocks blocks,
               typename Output::Tables& tables, Output output) {
    // DC scans take the blocks in the order they are stored, so one pointer for each component
    // just moves on. The index c serves both frame and scan, which therefore must list the same
    // components in the same order.
    const int16_t* next[kMaxComponents];
    std::ranges::copy(blocks.first(frame.componentCount), next);
    int32_t predictions[kMaxComponents] = {};
    const uint64_t mcuCount = uint64_t{frame.McusPerRow()} * frame.McuRows();
    for (uint64_t mcu = 0; mcu < mcuCount; ++mcu)
        for (uint32_t c = 0; c < scan.componentCount; ++c) {
            output.MakeRoom();
            for (uint32_t i = 0; i < frame.components[c].BlocksPerMcu(); ++i, next[c] += 64) {
                const int32_t value = *next[c] >> scan.approximationLow;
                if (scan.approximationHigh > 0) {
                    // Shifting rounds down, so the lowest bit completes negative values too: -5
                    // was sent as -3, and -3 * 2 + 1 is -5 again.
                    output.PutBits(value & 1, 1);
                    continue;
                }
                output.PutValue(tables.dc[scan.components[c].dcTable], 0,
                                int16_t(value - predictions[c]));
                predictions[c] = value;
            }
        }
    output.Finish();
}

template<class Output>
void PutScan(const FrameHeader& frame, const ScanHeader& scan, ImageBlocks blocks,
             typename Output::Tables& tables, Output output) {
    if (scan.spectralStart == 0)
        PutDCScan(frame, scan, blocks, tables, output);
    else
        PutACScan(frame, scan, blocks, tables, output);
}

} // namespace

// The script must be an index into kScripts, 0 to 3; it isn't checked. Three components with
// script 0 give 7 scans: one for DC and two bands for each component.
std::vector<ScanHeader> ProgressiveScript(uint32_t script, const FrameHeader& frame) {
    std::vector<ScanHeader> scans;
    for (const ScriptStep& step : kScripts[script]) {
        const bool isDC = step.spectralStart == 0;
        ScanHeader scan;
        scan.spectralStart = step.spectralStart;
        scan.spectralEnd = step.spectralEnd;
        scan.approximationHigh = step.approximationHigh;
        scan.approximationLow = step.approximationLow;
        for (uint8_t i = 0; i < frame.componentCount; ++i) {
            ScanComponent& component = scan.components[scan.componentCount++];
            component.component = i;
            if (isDC) {
                component.horizontal = frame.components[i].horizontal;
                component.vertical = frame.components[i].vertical;
                component.dcTable = HasLumaTables(i) ? 0 : 1;
                continue;
            }
            component.acTable = HasLumaTables(i) ? step.lumaTable : step.chromaTable;
            scans.push_back(scan);
            // The header is used again for the next component, which must land in the first slot,
            // as PutACScan reads no other.
            scan.componentCount = 0;
        }
        if (isDC)
            scans.push_back(scan);
    }
    return scans;
}

void CodeScan(const FrameHeader& frame, const ScanHeader& scan, ImageBlocks blocks,
              const CodeTables& tables, BitWriter& writer) {
    PutScan(frame, scan, blocks, tables, SymbolWriter(writer));
}

void CountScan(const FrameHeader& frame, const ScanHeader& scan, ImageBlocks blocks,
               SymbolStatistics& statistics) {
    PutScan(frame, scan, blocks, statistics, SymbolCounter());
}

} // namespace JexJPEG::Impl
