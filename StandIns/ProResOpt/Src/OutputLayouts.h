// What the interface delivers, and how the engine makes it.
#pragma once

#include "ProResOpt/ProResDecoderInterface.h"

#include <FFmpegBridge/Picture.h>
#include <ProResEngine/ProResDecoder.h>

#include <array>
#include <cstdint>

namespace ProResOpt {

struct OutputLayout {
    ProResDecoderInterface::ColorCoding coding;
    uint32_t bitDepth;
    uint32_t chromaFormat; // of the frame; 0: any
    uint32_t engineLayout;
    // Finishes the engine's words; may be null.
    void (*finish)(const ProResDecoder::PostProcessRequest& request);
    bool isReducedByEngine;
    // Where the samples lie; their levels don't matter to those who average them.
    FFmpegBridge::PictureFormat format;
    std::array<uint8_t, 8> black; // one or two pixels, before they are finished
    uint32_t blackBytes;
};

// Null when there is none.
const OutputLayout* FindOutputLayout(ProResDecoderInterface::ColorCoding coding, uint32_t bitDepth,
                                     uint32_t chromaFormat);

} // namespace ProResOpt
