#include "TestFilms/FieldStream.h"

#include "BitWriter.h"

#include <algorithm>
#include <cstddef>

namespace TestFilms {

namespace {

using Bytes = std::vector<uint8_t>;

constexpr int kMacroblock = 16;

constexpr int kOrderBits = 8; // of display numbers

Bytes MakeSets(int keptFrames) {
    BitWriter sequence;
    sequence.Bits(77, 8).Bits(0, 8).Bits(30, 8).Code(0); // Main profile, level 3
    sequence.Code(0).Code(0).Code(kOrderBits - 4);
    sequence.Code(uint32_t(keptFrames)).Bits(0, 1);
    sequence.Code(FieldStream::kWidth / kMacroblock - 1);
    sequence.Code(FieldStream::kHeight / kMacroblock / 2 - 1);
    sequence.Bits(0b00100, 5).End(); // fields allowed, no adaptive macroblocks, no crop
    Bytes sets = sequence.Unit(0x67);
    for (const uint32_t field : {0, 1}) {
        BitWriter picture;
        picture.Code(field).Code(0).Bits(0, 2).Code(0).Code(0).Code(0).Bits(0, 3);
        picture.Code(0).Code(0).Code(0).Bits(0b100, 3).End(); // slices control the loop filter
        const Bytes set = picture.Unit(0x68);
        sets.insert(sets.end(), set.begin(), set.end());
    }
    return sets;
}

struct Plane {
    size_t start;
    int width;
};

constexpr int kColumns = FieldStream::kWidth / kMacroblock; // of a field's macroblocks
constexpr int kRows = FieldStream::kHeight / kMacroblock / 2;
constexpr int kPixels = FieldStream::kWidth * FieldStream::kHeight;
constexpr Plane kPlanes[] = {{0, FieldStream::kWidth},
                             {kPixels, FieldStream::kWidth / 2},
                             {kPixels * 5 / 4, FieldStream::kWidth / 2}};

void WriteSamples(BitWriter& slice, const Bytes& frame, int field) {
    for (int block = 0; block < kColumns * kRows; ++block) {
        slice.Code(25).Align(); // samples as they are
        for (const Plane& plane : kPlanes) {
            const int size = kMacroblock * plane.width / FieldStream::kWidth;
            for (int y = 0; y < size; ++y)
                for (int x = 0; x < size; ++x) {
                    const int row = (block / kColumns * size + y) * 2 + field;
                    const int column = block % kColumns * size + x;
                    slice.Bits(frame[plane.start + size_t(row * plane.width + column)], 8);
                }
        }
    }
}

// Predicted from nothing, and no coefficients.
void WriteGrey(BitWriter& slice) {
    for (int block = 0; block < kColumns * kRows; ++block)
        slice.Code(3).Code(0).Bits(0b11, 2);
}

// A coefficient in the first of its small blocks, and one in the next that never ends.
void WriteBroken(BitWriter& slice) {
    slice.Code(0).Bits(0xFFFF, 16).Code(0).Code(2).Bits(1, 1);
    slice.Bits(0b0101, 4).Bits(0b00000111, 8).Bits(0, 32).Bits(0, 32);
}

struct Reference {
    int number; // counts references, and is one more for what follows them
    bool isOne;
};

Reference ReferenceOf(int frame, LaterFields later) {
    switch (later) {
    case LaterFields::IntraHalfDroppable:
    case LaterFields::GreyAndBroken:
        return {(frame + 1) / 2, frame % 2 == 0};
    case LaterFields::IntraWithoutReferences:
        return {std::min(frame, 1), frame == 0};
    default:
        return {frame, true};
    }
}

Bytes MakeField(const Bytes& frame, int number, int field, LaterFields later) {
    const bool isIDR = number == 0 && field == 0;
    const bool isRepeat = number % 2 && (later == LaterFields::Repeats ||
                                         (later == LaterFields::UpperRepeats && field == 0));
    const Reference reference = ReferenceOf(number, later);
    BitWriter slice;
    slice.Code(0).Code(isRepeat ? 5 : 7).Code(uint32_t(field));
    slice.Bits(uint32_t(reference.number) % 16, 4);
    slice.Bits(1, 1).Bits(uint32_t(field), 1);
    if (isIDR)
        slice.Code(0);
    slice.Bits(uint32_t(2 * number + field), kOrderBits);
    if (isRepeat)
        slice.Bits(0, 2); // the usual references
    if (reference.isOne)
        slice.Bits(0, isIDR ? 2 : 1); // the usual marking
    slice.Code(0).Code(1);            // quantiser, no loop filter
    if (isRepeat)
        slice.Code(kColumns * kRows); // macroblocks without a change
    else if (later == LaterFields::GreyAndBroken)
        (number % 2 ? WriteBroken : WriteGrey)(slice);
    else
        WriteSamples(slice, frame, field);
    slice.End();
    return slice.Unit(isIDR ? 0x65 : reference.isOne ? 0x61 : 0x01);
}

void CopyUpperField(const Bytes& from, Bytes& to) {
    for (const Plane& plane : kPlanes)
        for (int row = 0; row < FieldStream::kHeight * plane.width / FieldStream::kWidth; row += 2)
            std::copy_n(from.begin() + ptrdiff_t(plane.start) + row * plane.width, plane.width,
                        to.begin() + ptrdiff_t(plane.start) + row * plane.width);
}

} // namespace

FieldStream MakeFieldStream(int frames, LaterFields later) {
    FieldStream stream{.sets = MakeSets(later == LaterFields::UpperRepeats ? 1 : 2)};
    for (int number = 0; number < frames; ++number) {
        const int source = later == LaterFields::Repeats ? number / 2 * 2 : number;
        Bytes frame(kPixels * 3 / 2);
        for (size_t at = 0; at < frame.size(); ++at)
            frame[at] = uint8_t(1 + (at * 7 + at / 32 * 13 + size_t(source) * 31) % 255);
        if (later == LaterFields::GreyAndBroken)
            std::ranges::fill(frame, uint8_t(128));
        if (number % 2 && later == LaterFields::UpperRepeats)
            CopyUpperField(stream.frames.back(), frame);
        stream.fields.push_back(MakeField(frame, number, 0, later));
        stream.fields.push_back(MakeField(frame, number, 1, later));
        stream.frames.push_back(std::move(frame));
    }
    return stream;
}

} // namespace TestFilms
