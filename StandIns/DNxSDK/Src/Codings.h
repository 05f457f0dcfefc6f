// How the frames of every compression id are coded.
#pragma once

#include "DNxSDK/DNxSDK.h"

#include <cstdint>

namespace DNxSDK {

struct Coding {
    DNX_CompressionID_t id;
    // Of the picture; 0 for DNxHR, which has any size.
    int width = 0;
    int height = 0;
    int codedWidth = 0; // differs in thin rasters
    bool isInterlaced = false;
    const char* samples; // what libavcodec's encoder reads; null for ids that it doesn't write
    const char* rgbSamples = nullptr; // the same for RGB, where frames can hold it
    int megabits = 0;                 // a second, by which the encoder knows DNxHD's ids
    const char* profile = nullptr;    // by which it knows DNxHR's
    uint32_t frameBytes = 0;          // DNxHR: 255ths of a byte for each macroblock

    bool IsDNxHR() const { return width == 0; }
    // Thin rasters also take pictures that are as narrow as the frame.
    bool Fits(int pictureWidth, int pictureHeight) const;
    int CodedWidth(int pictureWidth) const { return IsDNxHR() ? pictureWidth : codedWidth; }
    uint32_t FrameBytes(int pictureWidth, int pictureHeight) const;
};

const Coding* FindCoding(DNX_CompressionID_t id);

} // namespace DNxSDK
