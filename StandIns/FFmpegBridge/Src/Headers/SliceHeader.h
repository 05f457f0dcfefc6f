// What the header of an H.264 slice says of its picture's place in the stream, and of the pictures
// that it refers to.
#pragma once

#include "FFmpegBridge/Picture.h"
#include "Headers/ParameterSets.h"

namespace FFmpegBridge {

// A step in a list of references, or of what happens to kept pictures; the standard's numbers.
struct ReferenceStep {
    uint32_t operation = 0;
    int value = 0;
    int longNumber = 0; // of operation 3 on kept pictures
};

struct SliceHeader {
    PictureType type = PictureType::Unknown;
    bool isIntra = false; // also of types that Unknown stands for
    bool isIDR = false;
    bool isReference = false;
    int number = 0; // counts references, up to the end, which is 0 again
    int numberEnd = 16;
    bool isField = false;
    bool isLowerField = false;
    int order = 0;                         // the lower end of its display number
    std::array<int, 2> orderDifferences{}; // or what is added to it
    // The two lists: how many references they have, and what sets them apart from the usual ones.
    std::array<int, 2> references{};
    std::array<std::vector<ReferenceStep>, 2> listSteps;
    bool staysLong = false; // an IDR picture that is kept until the stream says otherwise
    std::vector<ReferenceStep> keepSteps; // of references behind this one; then the oldest go

    // Display numbers and references begin anew behind this picture.
    bool EndsSequence() const;
};

// `slice` belongs to these sets.
SliceHeader ReadSliceHeader(const Unit& slice, const PictureSet& picture,
                            const SequenceSet& sequence);

} // namespace FFmpegBridge
