#pragma once

#include <cstdint>

// What a decoder input starts with, before the frame.
struct FuzzChoices {
    uint8_t layout;     // an index into ProResPixelFormat::kDescriptions
    uint8_t reduction;  // 0 to 3, others are refused
    uint8_t chunkBytes; // pieces that the frame comes in, 0 for one
    uint8_t road;       // bits of FuzzRoad
};

enum FuzzRoad : uint8_t {
    kSkipAlpha = 1,
    kBottomUp = 2,
    kPaddedRows = 4,
    kWithTable = 8,
    kPostProcess = 16,
};
