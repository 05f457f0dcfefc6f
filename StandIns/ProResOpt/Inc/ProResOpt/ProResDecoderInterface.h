// The ProRes decoder library: whole frames into the caller's memory. A vendor's library with the
// same class can take its place.
#pragma once

#include <cstdint>

class __attribute__((visibility("default"))) ProResDecoderInterface {
public:
    enum class ColorCoding : uint32_t { YCbCr = 0, RGB = 1 };
    // The widest instructions that may run. Both give the same picture.
    enum class OptimizationTarget : uint32_t { SSE2 = 0, AVX2 = 1 };

    // Decodes a frame, which begins with its size, at its full size (0), a half, a quarter or an
    // eighth (3) of each side, rounded down. `topRow` receives the first line of the picture, the
    // row below it lies `rowStep` bytes on. Samples are words of this machine:
    //
    //     coding  bits   4:2:2 frames                        4:4:4 frames
    //     YCbCr   8      Cb Y Cr Y                           A Y Cb Cr
    //     YCbCr   10     Cb Y Cr Y, at the low end of words  the same
    //     YCbCr   16     Cb Y Cr Y                           A Y Cb Cr
    //     RGB     8, 15  A R G B; of 15 bits, white is 32768
    //
    // The memory has to hold the size that the frame's header names; rows of 4:2:2 layouts hold
    // whole pairs of pixels. RGB comes by the header's matrix, missing alpha is opaque.
    //
    // False when there is no picture; the memory is as it was. Damaged parts of a picture are
    // black. Any thread may call.
    static bool DecompressFrameFromBits(const uint8_t* frame, uint64_t frameBytes,
                                        uint32_t downsamplingFactor, ColorCoding coding,
                                        uint32_t bitDepth, uint8_t* topRow, int32_t rowStep,
                                        OptimizationTarget target);
};
