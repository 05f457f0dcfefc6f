// What libavcodec's parser keeps to itself: where the visible part of a picture begins, how many
// pictures it may refer to, and what it takes to read the headers of H.264's slices.
#pragma once

#include "FFmpegBridge/VideoSettings.h"
#include "Headers/BitReader.h"
#include "Headers/Units.h"

#include <array>
#include <map>
#include <vector>

namespace FFmpegBridge {

// How an H.264 stream writes its display numbers.
struct OrderCoding {
    int type = 0;
    int bits = 4; // type 0: of a number's lower end
    // Type 1: steps from reference to reference, which repeat, and what slices add to them.
    bool hasDifferences = false;
    int droppableOffset = 0;
    int lowerFieldOffset = 0;
    std::vector<int> steps;
};

struct SequenceSet {
    int cropLeft = 0; // in luma samples
    int cropTop = 0;
    int referenceFrames = 0;
    bool mayHaveFields = false;
    // Of H.264 only.
    int numberBits = 0;             // of the numbers that count references
    bool mayLackNumbers = false;    // where some of the stream's layers were taken out
    bool isInDisplayOrder = false;  // decoded as they are shown
    bool hasAdaptiveFields = false; // in frames: macroblocks may belong to one field
    bool hasChroma = true;
    bool hasSeparatePlanes = false;
    bool mayBeLossless = false;
    OrderCoding order;
    Ratio pixelAspect; // 0/0 where the stream doesn't say
    ColorCodes colors;
};

struct PictureSet {
    uint32_t sequence = 0;
    // Of H.264 only.
    bool hasArithmeticCoding = false;
    bool hasOrderDifferences = false;
    std::array<int, 2> references{1, 1}; // in each list, where the slice doesn't say
    bool hasWeights = false;             // of P slices
    bool hasBidirectionalWeights = false;
    bool hasRedundantSlices = false;
};

// Empty where it is larger than the standards allow.
std::optional<uint32_t> SetNumber(const UnitSyntax& syntax, const Unit& set);

class ParameterSets {
public:
    // Takes in the sets of an "avcC" or "hvcC" record, or of a stream with start codes.
    ParameterSets(const UnitSyntax& syntax, std::span<const uint8_t> extradata);

    void Add(const Unit& unit);
    void AddAll(std::span<const uint8_t> sample); // those behind and between its slices, too

    // All that are in force, as samples have them.
    std::vector<uint8_t> Write() const;

    // The sets that a slice refers to; null when they haven't come.
    const SequenceSet* FindForSlice(const Unit& slice) const;
    const PictureSet* FindPictureSet(const Unit& slice) const;

    // The number of the picture parameter set that came last; empty before the first.
    std::optional<uint32_t> LastPictureSet() const { return mLastPictureSet; }

private:
    void KeepUnit(const Unit& unit, uint32_t number);

    UnitSyntax mSyntax;
    std::map<uint32_t, SequenceSet> mSequences;
    std::map<uint32_t, PictureSet> mPictures;
    std::map<std::pair<int, uint32_t>, std::vector<uint8_t>> mUnits; // by type and number
    std::optional<uint32_t> mLastPictureSet;
};

} // namespace FFmpegBridge
