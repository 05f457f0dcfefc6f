// H.264 whose fields are pictures of their own, which no encoder here writes: macroblocks
// hold their samples as they are.
#pragma once

#include <cstdint>
#include <vector>

namespace TestFilms {

struct FieldStream {
    static constexpr int kWidth = 32;
    static constexpr int kHeight = 64;

    std::vector<uint8_t> sets; // start codes, as all of it; the last is the lower fields'
    std::vector<std::vector<uint8_t>> fields; // upper and lower by turns
    std::vector<std::vector<uint8_t>> frames; // planes of 4:2:0, one after the other
};

// The pictures behind the first one.
enum class LaterFields {
    Intra,
    IntraHalfDroppable,     // no later frame needs every other one
    IntraWithoutReferences, // only their display numbers tell them apart
    Repeats,                // every other one refers to the one before, and is the same
    UpperRepeats,           // only its upper field does; no other frame is kept
    GreyAndBroken, // every other one breaks off within a block, and is droppable; the rest is grey
};
FieldStream MakeFieldStream(int frames, LaterFields later = LaterFields::Intra);

} // namespace TestFilms
