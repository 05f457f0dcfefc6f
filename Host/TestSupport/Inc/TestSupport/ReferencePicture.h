// Pictures in any host format, written and read sample by sample in the plainest way.
#pragma once

#include "quonmediatypes/PixelFormat.h"

#include <array>
#include <cstdint>
#include <vector>

// Gamma-coded R, G, B, A from 0 to 1.
using Pixel = std::array<double, 4>;

class ReferencePicture {
public:
    // The memory ends with the picture, so that a sanitizer sees the first byte too many.
    ReferencePicture(const quonmediatypes::PixelFormat& format, int width, int height);

    uint8_t* Data() { return mMemory.data(); }
    size_t Size() const { return mMemory.size(); }
    int RowBytes() const { return mRowBytes; }

    // From the top left. Chroma goes to its place whole: the last pixel of a block wins.
    void Set(int x, int y, const Pixel& pixel);
    Pixel Get(int x, int y) const;

private:
    struct Place {
        size_t offset; // bytes, or of a v210 word
        int shift = 0; // in a word of 32 bits
    };
    std::array<Place, 4> Find(int x, int y) const; // of V U Y A or B G R A
    double GetSample(const Place& place, int channel) const;
    void SetSample(const Place& place, int channel, double value);

    quonmediatypes::PixelFormat mFormat;
    quonmediatypes::SampleLayout mLayout;
    int mHeight;
    int mRowBytes;
    std::vector<uint8_t> mMemory;
};

// The largest error of one rounding, in the scale of Pixel.
double GetStep(const quonmediatypes::PixelFormat& format);
