#include "Headers/ParameterSets.h"

#include <algorithm>

namespace FFmpegBridge {
namespace {

constexpr uint32_t kMostSequenceSets = 32;
constexpr uint32_t kMostPictureSets = 256;
constexpr uint32_t kLargestCrop = 1 << 16;

struct NumberedSequence {
    uint32_t number = 0;
    SequenceSet set;
};

bool HasChromaFields(uint32_t profile) {
    constexpr uint32_t kProfiles[] = {100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 139, 134, 135};
    return std::find(std::begin(kProfiles), std::end(kProfiles), profile) != std::end(kProfiles);
}

void SkipScalingList(BitReader& bits, int size) {
    int last = 8, next = 8;
    for (int at = 0; at < size && next != 0; ++at) {
        next = (last + bits.Signed()) & 0xFF;
        last = next == 0 ? last : next;
    }
}

// How many luma samples one step of the crop fields stands for.
struct CropStep {
    int columns = 1;
    int rows = 1;
};

CropStep StepOf(uint32_t chromaFormat) {
    return {chromaFormat == 1 || chromaFormat == 2 ? 2 : 1, chromaFormat == 1 ? 2 : 1};
}

void ReadCrop(BitReader& bits, const CropStep& step, SequenceSet& set) {
    const uint32_t left = bits.Unsigned();
    bits.Unsigned(); // right
    const uint32_t top = bits.Unsigned();
    bits.Unsigned(); // bottom
    if (left < kLargestCrop && top < kLargestCrop) {
        set.cropLeft = int(left) * step.columns;
        set.cropTop = int(top) * step.rows;
    }
}

uint32_t ReadH264Chroma(BitReader& bits, SequenceSet& set) {
    const uint32_t chromaFormat = bits.Unsigned();
    set.hasSeparatePlanes = chromaFormat == 3 && bits.Bit();
    set.hasChroma = chromaFormat != 0 && !set.hasSeparatePlanes;
    bits.Unsigned(); // depth of luma
    bits.Unsigned(); // and chroma
    set.mayBeLossless = bits.Bit();
    if (bits.Bit())
        for (int list = 0; list < (chromaFormat == 3 ? 12 : 8); ++list)
            if (bits.Bit())
                SkipScalingList(bits, list < 6 ? 16 : 64);
    return set.hasSeparatePlanes ? 0 : chromaFormat;
}

OrderCoding ReadH264Order(BitReader& bits) {
    OrderCoding order;
    order.type = int(std::min(bits.Unsigned(), 2u));
    if (order.type == 0)
        order.bits = int(4 + std::min(bits.Unsigned(), 12u));
    if (order.type != 1)
        return order;
    order.hasDifferences = !bits.Bit();
    order.droppableOffset = bits.Signed();
    order.lowerFieldOffset = bits.Signed();
    for (uint32_t left = std::min(bits.Unsigned(), 255u); left > 0; --left)
        order.steps.push_back(bits.Signed());
    return order;
}

Ratio ReadAspect(BitReader& bits) {
    constexpr Ratio kAspects[] = {{0, 0},   {1, 1},    {12, 11}, {10, 11}, {16, 11}, {40, 33},
                                  {24, 11}, {20, 11},  {32, 11}, {80, 33}, {18, 11}, {15, 11},
                                  {64, 33}, {160, 99}, {4, 3},   {3, 2},   {2, 1}};
    constexpr uint32_t kWritten = 255;
    const uint32_t number = bits.Bits(8);
    if (number == kWritten) {
        const int numerator = int(bits.Bits(16));
        return {numerator, int(bits.Bits(16))};
    }
    return number < std::size(kAspects) ? kAspects[number] : kAspects[0];
}

void ReadDisplay(BitReader& bits, SequenceSet& set) {
    if (bits.Bit())
        set.pixelAspect = ReadAspect(bits);
    if (bits.Bit())
        bits.Bit(); // overscan
    if (!bits.Bit())
        return;
    bits.Skip(3); // where the signal comes from
    set.colors.isFullRange = bits.Bit();
    if (bits.Bit()) {
        set.colors.primaries = int(bits.Bits(8));
        set.colors.transfer = int(bits.Bits(8));
        set.colors.matrix = int(bits.Bits(8));
    }
}

NumberedSequence ReadH264Sequence(BitReader bits) {
    constexpr uint32_t kBaseline = 66; // has no B pictures
    NumberedSequence sequence;
    const uint32_t profile = bits.Bits(8);
    bits.Skip(16); // constraints, level
    sequence.number = bits.Unsigned();
    const uint32_t chromaFormat = HasChromaFields(profile) ? ReadH264Chroma(bits, sequence.set) : 1;
    sequence.set.numberBits = int(4 + std::min(bits.Unsigned(), 12u));
    sequence.set.order = ReadH264Order(bits);
    sequence.set.isInDisplayOrder = profile == kBaseline || sequence.set.order.type == 2;
    sequence.set.referenceFrames = int(std::min(bits.Unsigned(), 16u));
    sequence.set.mayLackNumbers = bits.Bit();
    bits.Unsigned(); // width
    bits.Unsigned(); // height
    CropStep step = StepOf(chromaFormat);
    sequence.set.mayHaveFields = !bits.Bit();
    if (sequence.set.mayHaveFields) {
        step.rows *= 2;
        sequence.set.hasAdaptiveFields = bits.Bit();
    }
    bits.Bit(); // direct inference
    if (bits.Bit())
        ReadCrop(bits, step, sequence.set);
    if (bits.Bit())
        ReadDisplay(bits, sequence.set);
    return sequence;
}

void SkipSliceGroups(BitReader& bits) {
    const uint32_t last = std::min(bits.Unsigned(), 7u);
    if (last == 0)
        return;
    const uint32_t type = bits.Unsigned();
    if (type == 0)
        for (uint32_t group = 0; group <= last; ++group)
            bits.Unsigned(); // run
    if (type == 2)
        for (uint32_t corner = 0; corner < 2 * last; ++corner)
            bits.Unsigned();
    if (type >= 3 && type <= 5) {
        bits.Bit(); // direction
        bits.Unsigned();
    }
    if (type == 6) {
        const int numberBits = last > 3 ? 3 : last > 1 ? 2 : 1;
        for (uint32_t left = bits.Unsigned() + 1; left > 0 && !bits.IsPastEnd(); --left)
            bits.Skip(numberBits);
    }
}

PictureSet ReadH264Picture(BitReader& bits) {
    PictureSet set;
    set.sequence = bits.Unsigned();
    set.hasArithmeticCoding = bits.Bit();
    set.hasOrderDifferences = bits.Bit();
    SkipSliceGroups(bits);
    for (int& references : set.references)
        references = int(std::min(bits.Unsigned(), 31u)) + 1;
    set.hasWeights = bits.Bit();
    set.hasBidirectionalWeights = bits.Bits(2) == 1;
    for (int quantiser = 0; quantiser < 3; ++quantiser)
        bits.Signed();
    bits.Skip(2); // loop filter, intra prediction
    set.hasRedundantSlices = bits.Bit();
    return set;
}

void SkipProfiles(BitReader& bits, int subLayers) {
    constexpr int kProfileBits = 88, kLevelBits = 8, kMostSubLayers = 8;
    bits.Skip(kProfileBits + kLevelBits);
    bool hasProfile[kMostSubLayers] = {}, hasLevel[kMostSubLayers] = {};
    for (int layer = 0; layer < subLayers; ++layer) {
        hasProfile[layer] = bits.Bit();
        hasLevel[layer] = bits.Bit();
    }
    if (subLayers > 0)
        bits.Skip(2 * (kMostSubLayers - subLayers));
    for (int layer = 0; layer < subLayers; ++layer)
        bits.Skip((hasProfile[layer] ? kProfileBits : 0) + (hasLevel[layer] ? kLevelBits : 0));
}

NumberedSequence ReadHEVCSequence(BitReader bits) {
    NumberedSequence sequence;
    bits.Skip(4); // video parameter set
    const int subLayers = int(bits.Bits(3));
    bits.Bit();
    SkipProfiles(bits, subLayers);
    sequence.number = bits.Unsigned();
    uint32_t chromaFormat = bits.Unsigned();
    if (chromaFormat == 3 && bits.Bit())
        chromaFormat = 0;
    bits.Unsigned(); // width
    bits.Unsigned(); // height
    if (bits.Bit())
        ReadCrop(bits, StepOf(chromaFormat), sequence.set);
    bits.Unsigned(); // depth of luma
    bits.Unsigned(); // and chroma
    bits.Unsigned(); // bits of the picture order
    for (int layer = bits.Bit() ? 0 : subLayers; layer <= subLayers; ++layer) {
        sequence.set.referenceFrames = int(std::min(bits.Unsigned(), 16u)); // without the picture
        bits.Unsigned();
        bits.Unsigned();
    }
    return sequence;
}

// Calls `work` with each set of the record.
template<class Work>
void EachSetOfRecord(bool isHEVC, std::span<const uint8_t> record, Work work) {
    size_t at = isHEVC ? 22 : 5;
    auto read = [&](int bytes) {
        size_t value = 0;
        for (int byte = 0; byte < bytes; ++byte)
            value = value << 8 | (at < record.size() ? record[at++] : 0);
        return value;
    };
    const size_t lists = isHEVC ? read(1) : 2; // H.264: sequence sets, then picture sets
    for (size_t list = 0; list < lists; ++list) {
        if (isHEVC)
            read(1); // type
        const size_t count = isHEVC ? read(2) : list == 0 ? read(1) & 0x1F : read(1);
        for (size_t set = 0; set < count && at < record.size(); ++set) {
            const size_t length = read(2);
            const size_t bytes = std::min(length, record.size() - at);
            work(record.subspan(at, bytes));
            at += bytes;
        }
    }
}

NumberedSequence ReadSequence(const UnitSyntax& syntax, const Unit& unit) {
    const BitReader bits(unit.body);
    return syntax.IsHEVC() ? ReadHEVCSequence(bits) : ReadH264Sequence(bits);
}

} // namespace

std::optional<uint32_t> SetNumber(const UnitSyntax& syntax, const Unit& set) {
    BitReader bits(set.body);
    uint32_t number = 0, end = kMostPictureSets;
    if (set.kind == UnitKind::SequenceSet) {
        number = ReadSequence(syntax, set).number;
        end = kMostSequenceSets;
    } else {
        number = set.kind == UnitKind::PictureSet ? bits.Unsigned() : bits.Bits(4); // HEVC's "VPS"
    }
    return number < end ? std::optional(number) : std::nullopt;
}

ParameterSets::ParameterSets(const UnitSyntax& syntax, std::span<const uint8_t> extradata)
    : mSyntax(syntax) {
    if (syntax.LengthBytes() > 0) {
        EachSetOfRecord(syntax.IsHEVC(), extradata, [&](std::span<const uint8_t> set) {
            if (const std::optional<Unit> unit = syntax.Parse(set))
                Add(*unit);
        });
        return;
    }
    AddAll(extradata);
}

void ParameterSets::AddAll(std::span<const uint8_t> sample) {
    UnitReader units(mSyntax, sample);
    while (const std::optional<Unit> unit = units.Next())
        Add(*unit);
}

void ParameterSets::KeepUnit(const Unit& unit, uint32_t number) {
    constexpr size_t kMostBytes = 1 << 16, kStartCodeBytes = 3;
    std::span<const uint8_t> body = unit.body;
    if (const auto next = SkipStartCode(body); mSyntax.LengthBytes() == 0 && !next.empty())
        body = body.first(body.size() - next.size() - kStartCodeBytes);
    if (body.size() < kMostBytes)
        mUnits[{unit.type, number}].assign(body.begin(), body.end());
}

std::vector<uint8_t> ParameterSets::Write() const {
    constexpr uint8_t kReference = 0x60;
    std::vector<uint8_t> sets;
    for (const auto& [place, body] : mUnits) {
        const uint8_t type = uint8_t(place.first);
        const std::vector<uint8_t> header = mSyntax.IsHEVC()
                                                ? std::vector<uint8_t>{uint8_t(type << 1), 1}
                                                : std::vector<uint8_t>{uint8_t(kReference | type)};
        for (int byte = mSyntax.LengthBytes() - 1; byte >= 0; --byte)
            sets.push_back(uint8_t((header.size() + body.size()) >> 8 * byte));
        if (mSyntax.LengthBytes() == 0)
            sets.insert(sets.end(), {0, 0, 1});
        sets.insert(sets.end(), header.begin(), header.end());
        sets.insert(sets.end(), body.begin(), body.end());
    }
    return sets;
}

void ParameterSets::Add(const Unit& unit) {
    BitReader bits(unit.body);
    if (unit.kind == UnitKind::SequenceSet) {
        const NumberedSequence sequence = ReadSequence(mSyntax, unit);
        if (sequence.number >= kMostSequenceSets)
            return;
        mSequences[sequence.number] = sequence.set;
        KeepUnit(unit, sequence.number);
    } else if (unit.kind == UnitKind::PictureSet) {
        const uint32_t number = bits.Unsigned();
        if (number >= kMostPictureSets)
            return;
        mPictures[number] =
            mSyntax.IsHEVC() ? PictureSet{.sequence = bits.Unsigned()} : ReadH264Picture(bits);
        mLastPictureSet = number;
        KeepUnit(unit, number);
    } else if (mSyntax.IsHEVC() && unit.type == kVideoSet) {
        KeepUnit(unit, bits.Bits(4));
    }
}

const PictureSet* ParameterSets::FindPictureSet(const Unit& slice) const {
    BitReader bits(slice.body);
    if (mSyntax.IsHEVC()) {
        bits.Bit(); // first slice
        if (mSyntax.IsRandomAccess(slice))
            bits.Bit(); // output of earlier pictures
    } else {
        bits.Unsigned(); // first macroblock
        bits.Unsigned(); // type
    }
    const auto picture = mPictures.find(bits.Unsigned());
    return picture == mPictures.end() ? nullptr : &picture->second;
}

const SequenceSet* ParameterSets::FindForSlice(const Unit& slice) const {
    const PictureSet* const picture = FindPictureSet(slice);
    const auto sequence = picture ? mSequences.find(picture->sequence) : mSequences.end();
    return sequence == mSequences.end() ? nullptr : &sequence->second;
}

} // namespace FFmpegBridge
