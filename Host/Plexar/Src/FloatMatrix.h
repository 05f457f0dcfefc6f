#pragma once

#include "ColorMatrix.h"
#include "Rows.h"

namespace Plexar {

// Turns a row of floats into planes of integers in another format's colours, range and depth.
class FloatMatrix {
public:
    FloatMatrix(const ColorMatrix& matrix, const Levels& levels, int sampleBytes);

    // Reads and writes whole blocks of this many pixels.
    static constexpr int kPixels = 8;
    void Apply(const float* from, int width, uint8_t* to) const;

private:
    template<typename Samples>
    void Mix(const float* from, int width, uint8_t* to) const;

    int mSampleBytes;
    float mFactors[3][3];
    Levels mLevels;
};

} // namespace Plexar
