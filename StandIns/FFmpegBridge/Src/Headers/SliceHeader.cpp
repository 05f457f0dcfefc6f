#include "Headers/SliceHeader.h"

#include <algorithm>

namespace FFmpegBridge {
namespace {

constexpr int kMostSteps = 66;

// Which lists a slice has.
int ListsOf(const SliceHeader& slice) {
    return slice.isIntra ? 0 : slice.type == PictureType::B ? 2 : 1;
}

void ReadType(BitReader& bits, SliceHeader& slice) {
    constexpr uint32_t kTypes = 5;
    constexpr PictureType kNames[kTypes] = {PictureType::P, PictureType::B, PictureType::I,
                                            PictureType::Unknown, PictureType::Unknown};
    const uint32_t type = bits.Unsigned() % kTypes;
    slice.type = kNames[type];
    slice.isIntra = type == 2 || type == 4;
}

void ReadOrder(BitReader& bits, const PictureSet& picture, const OrderCoding& order,
               SliceHeader& slice) {
    const bool hasBoth = picture.hasOrderDifferences && !slice.isField;
    if (order.type == 0) {
        slice.order = int(bits.Bits(order.bits));
        if (hasBoth)
            slice.orderDifferences[1] = bits.Signed();
    } else if (order.hasDifferences) {
        slice.orderDifferences[0] = bits.Signed();
        if (hasBoth)
            slice.orderDifferences[1] = bits.Signed();
    }
}

void ReadLists(BitReader& bits, const PictureSet& picture, SliceHeader& slice) {
    constexpr uint32_t kEnd = 3, kMostReferences = 32;
    const auto lists = size_t(ListsOf(slice));
    if (lists == 0)
        return;
    if (slice.type == PictureType::B)
        bits.Bit(); // direct prediction
    const bool saysCounts = bits.Bit();
    for (size_t list = 0; list < lists; ++list)
        slice.references[list] = saysCounts
                                     ? int(std::min(bits.Unsigned(), kMostReferences - 1)) + 1
                                     : picture.references[list];
    for (size_t list = 0; list < lists; ++list) {
        if (!bits.Bit())
            continue;
        for (int step = 0; step < kMostSteps; ++step) {
            const uint32_t operation = bits.Unsigned();
            if (operation == kEnd)
                break;
            slice.listSteps[list].push_back({operation, int(bits.Unsigned())});
        }
    }
}

void SkipWeights(BitReader& bits, const SequenceSet& sequence, const SliceHeader& slice) {
    bits.Unsigned(); // denominator of luma
    if (sequence.hasChroma)
        bits.Unsigned();
    for (size_t list = 0; list < size_t(ListsOf(slice)); ++list)
        for (int reference = 0; reference < slice.references[list]; ++reference) {
            for (int left = bits.Bit() ? 2 : 0; left > 0; --left)
                bits.Signed();
            for (int left = sequence.hasChroma && bits.Bit() ? 4 : 0; left > 0; --left)
                bits.Signed();
        }
}

void ReadKeepSteps(BitReader& bits, SliceHeader& slice) {
    if (slice.isIDR) {
        bits.Bit(); // whether earlier pictures are shown
        slice.staysLong = bits.Bit();
        return;
    }
    const bool hasSteps = bits.Bit();
    for (int step = 0; hasSteps && step < kMostSteps; ++step) {
        const uint32_t operation = bits.Unsigned();
        if (operation == 0)
            break;
        ReferenceStep& read = slice.keepSteps.emplace_back(ReferenceStep{operation});
        if (operation != 5)
            read.value = int(bits.Unsigned());
        if (operation == 3)
            read.longNumber = int(bits.Unsigned());
    }
}

} // namespace

bool SliceHeader::EndsSequence() const {
    return std::ranges::any_of(keepSteps,
                               [](const ReferenceStep& step) { return step.operation == 5; });
}

SliceHeader ReadSliceHeader(const Unit& unit, const PictureSet& picture,
                            const SequenceSet& sequence) {
    BitReader bits(unit.body);
    SliceHeader slice;
    slice.isIDR = unit.type == 5;
    slice.isReference = unit.isReference;
    bits.Unsigned(); // first macroblock
    ReadType(bits, slice);
    bits.Unsigned(); // picture set
    if (sequence.hasSeparatePlanes)
        bits.Skip(2);
    slice.number = int(bits.Bits(sequence.numberBits));
    slice.numberEnd = 1 << sequence.numberBits;
    slice.isField = sequence.mayHaveFields && bits.Bit();
    slice.isLowerField = slice.isField && bits.Bit();
    if (slice.isIDR)
        bits.Unsigned();
    ReadOrder(bits, picture, sequence.order, slice);
    if (picture.hasRedundantSlices)
        bits.Unsigned();
    ReadLists(bits, picture, slice);
    if ((picture.hasWeights && slice.type != PictureType::B && !slice.isIntra) ||
        (picture.hasBidirectionalWeights && slice.type == PictureType::B))
        SkipWeights(bits, sequence, slice);
    if (slice.isReference)
        ReadKeepSteps(bits, slice);
    return slice;
}

} // namespace FFmpegBridge
