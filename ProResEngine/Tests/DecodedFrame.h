// Decodes ProRes frames with a decoder that isn't ours.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

struct DecodedFrame {
    std::string error; // empty: decoded without any complaint
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t depth = 0; // bits of a sample
    bool is444 = false;
    uint32_t interlaceMode = 0;
    uint32_t colourPrimaries = 0;
    uint32_t transferCharacteristic = 0;
    uint32_t matrixCoefficients = 0;

    struct Plane {
        uint32_t width = 0;
        uint32_t height = 0;
        std::vector<uint16_t> samples;
        uint32_t At(uint32_t x, uint32_t y) const { return samples[size_t(y) * width + x]; }
    };
    std::vector<Plane> planes; // Y', Cb, Cr, and alpha when there is any
};

DecodedFrame DecodeFrame(uint32_t codec, std::span<const uint8_t> frame);
