#pragma once

#include <cstdint>

namespace JexJPEG::Impl {

// The second byte of a marker; the first one is 0xFF.
enum Marker : uint8_t {
    kSOF0 = 0xC0, // baseline
    kSOF1 = 0xC1, // extended sequential
    kSOF2 = 0xC2, // progressive
    kDHT = 0xC4,
    kJPG = 0xC8, // reserved
    kDAC = 0xCC,
    kSOF15 = 0xCF,
    kRST0 = 0xD0,
    kRST7 = 0xD7,
    kSOI = 0xD8,
    kEOI = 0xD9,
    kSOS = 0xDA,
    kDQT = 0xDB,
    kDRI = 0xDD,
    kAPP0 = 0xE0,
    kAPP15 = 0xEF,
};

} // namespace JexJPEG::Impl
