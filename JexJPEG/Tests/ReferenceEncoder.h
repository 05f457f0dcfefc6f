// The installed JPEG library as an encoder.
#pragma once

#include "Pictures.h"

#include <cstdint>
#include <vector>

struct ReferenceEncoding {
    struct Component {
        int horizontal = 1;
        int vertical = 1;
        std::vector<uint16_t> table; // in zigzag order; empty: by quality
    };
    std::vector<Component> components; // empty: 4:2:0 for colour
    int quality = 75;
    bool isOptimized = false;
    bool isProgressive = false;
};

// Grey or RGB. Accurate transform.
Bytes EncodeReference(const Picture& picture, const ReferenceEncoding& encoding);

// What no tool writes.
enum class RareFormat { TwoComponents, YCCK };
Bytes EncodeReference(RareFormat format, uint32_t width, uint32_t height);
