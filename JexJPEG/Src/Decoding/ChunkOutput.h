// The way from coefficients to the caller's planes, for a run of MCUs at a time. Chunks of one
// image don't touch each other's samples and can be output side by side.
#pragma once

#include "Decoding/RowConverters.h"
#include "Decoding/Upsampling.h"
#include "Kernels/InverseDCT.h"
#include "Parsing/QuantTables.h"
#include "Syntax/Headers.h"

#include <cstdint>

namespace JexJPEG::Impl {

enum class Delivery : uint8_t {
    Samples,
    Coefficients, // the quantised blocks
    Nothing,
};

// How an image is output. Only read while chunks are at work.
struct ImageOutput {
    const FrameHeader* frame = nullptr;
    const QuantTableRecord* quantTables = nullptr; // by component
    const InverseDCTTable* transforms = nullptr;
    InverseDCTPair transformPair = nullptr; // null where blocks go one by one
    uint8_t blockSize = 8; // samples in a row of a transformed block: 8, 6, 4, 2; 1 is the DC value
    UpsamplingMode upsampling = UpsamplingMode::Repeat;

    Delivery delivery = Delivery::Samples;
    RowConverter convert = nullptr;
    bool fillFirstPlane = false;
    uint8_t fillByte = 255;
    JexJPEGPlaneLayout planes = {};

    // Of the whole image as it is delivered.
    uint32_t Width() const;
    uint32_t Height() const;
    // Delivered samples for so many columns or rows of the coded image.
    uint32_t Scaled(uint32_t samples) const { return samples * blockSize / 8; }
};

// Consecutive MCUs of one MCU row of the frame.
struct ChunkRecord {
    // By component: blocks of 64 quantised coefficients in natural order, MCU after MCU; and their
    // end positions, null when they aren't known.
    const int16_t* coefficients[kMaxComponents] = {};
    const uint8_t* endPositions[kMaxComponents] = {};
    uint32_t mcuCount = 0;

    // In pixels of the coded image.
    uint32_t firstColumn = 0;
    uint32_t firstRow = 0;
    uint32_t rowInPlanes = 0; // where the planes have the first row
};

void OutputChunk(const ChunkRecord& chunk, const ImageOutput& output);

} // namespace JexJPEG::Impl
