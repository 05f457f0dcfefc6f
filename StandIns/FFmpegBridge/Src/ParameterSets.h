// What libavcodec's parser keeps to itself: where the visible part of a picture begins, and how
// many pictures it may refer to.
#pragma once

#include "BitReader.h"
#include "FFmpegBridge/VideoSettings.h"
#include "Units.h"

#include <map>

namespace FFmpegBridge {

struct SequenceSet {
    int cropLeft = 0; // in luma samples
    int cropTop = 0;
    int referenceFrames = 0;
    bool mayHaveFields = false;
    // Of H.264 only.
    int numberBits = 0;          // of the numbers that count references
    bool mayLackNumbers = false; // where some of the stream's layers were taken out
    bool hasSeparatePlanes = false;
    Ratio pixelAspect; // 0/0 where the stream doesn't say
    ColorCodes colors;
};

// Empty where it is larger than the standards allow.
std::optional<uint32_t> SetNumber(const UnitSyntax& syntax, const Unit& set);

class ParameterSets {
public:
    // Takes in the sets of an "avcC" or "hvcC" record, or of a stream with start codes.
    ParameterSets(const UnitSyntax& syntax, std::span<const uint8_t> extradata);

    void Add(const Unit& unit);

    // The set that a slice refers to; null when it hasn't come.
    const SequenceSet* FindForSlice(const Unit& slice) const;
    // Of an H.264 slice, whose set has come.
    int ReferenceNumberOf(const Unit& slice) const;

    // The number of the picture parameter set that came last; empty before the first.
    std::optional<uint32_t> LastPictureSet() const { return mLastPictureSet; }

private:
    const SequenceSet* FindSequence(const Unit& slice, BitReader& bits) const;

    UnitSyntax mSyntax;
    std::map<uint32_t, SequenceSet> mSequences;
    std::map<uint32_t, uint32_t> mPictures; // and their sequence sets
    std::optional<uint32_t> mLastPictureSet;
};

} // namespace FFmpegBridge
