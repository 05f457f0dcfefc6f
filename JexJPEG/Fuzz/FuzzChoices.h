#pragma once

#include <cstdint>

// Each byte picks from a few values; see the fuzz target.
struct FuzzChoices {
    uint8_t colorType;
    uint8_t upsampling;
    uint8_t size;
    uint8_t road;              // one bit each: how the bytes come in and the rows go out
    uint8_t failingAllocation; // 0 for none
};
