// Changes to finished streams, for what no tool writes.
#pragma once

#include "Pictures.h"

#include <cstddef>
#include <cstdint>

enum : uint8_t {
    kSOF0 = 0xC0,
    kSOF2 = 0xC2,
    kDHT = 0xC4,
    kRST0 = 0xD0,
    kSOI = 0xD8,
    kEOI = 0xD9,
    kSOS = 0xDA,
    kDQT = 0xDB,
    kDRI = 0xDD,
    kAPP1 = 0xE1,
    kAPP14 = 0xEE,
};

// Where the n-th such marker begins. Markers inside of other segments don't count. Throws when
// there is none.
size_t FindMarker(const Bytes& stream, uint8_t marker, size_t n = 0);
// Behind the segment that begins there.
size_t SegmentEnd(const Bytes& stream, size_t begin);

// What the frame header claims.
void SetFrameSize(Bytes& stream, uint8_t frameMarker, uint16_t width, uint16_t height);

Bytes MakeSegment(uint8_t marker, const Bytes& payload);
// A DQT segment with one 8-bit table of equal values.
Bytes MakeFlatQuantTable(uint8_t number, uint8_t value);

Bytes Slice(const Bytes& stream, size_t begin, size_t end);
void Insert(Bytes& stream, size_t position, const Bytes& bytes);
void Erase(Bytes& stream, size_t begin, size_t end);
