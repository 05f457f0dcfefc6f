// Rows of a ProRes decoder's words in the host's formats.
#pragma once

#include <cstddef>
#include <cstdint>

namespace Plexar {

// How groups of four words become floats: first they may be turned round, then bits are set.
struct WordLevels {
    bool isReversed;
    uint16_t setBits[4];
    float scale[4];
    float bias[4];
};

struct ProResRows {
    // A group has 8 bytes and becomes 16.
    void (*toFloats)(const uint8_t* words, ptrdiff_t groups, const WordLevels& levels,
                     uint8_t* floats);
    // A group has 12 samples, the low ten bits of words, and becomes 16 bytes of "v210".
    void (*toV210)(const uint8_t* words, ptrdiff_t groups, uint8_t* packed);
};

extern const ProResRows kProResRowsSSE2;
extern const ProResRows kProResRowsAVX2;

// The widest that may run.
const ProResRows& GetProResRows();

} // namespace Plexar
