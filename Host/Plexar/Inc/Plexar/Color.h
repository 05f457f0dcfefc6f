// Colour spaces of rows in float B, G, R, x.
#pragma once

#include "quoncore/Export.h"

#include <array>
#include <cstdint>

namespace Plexar {

// Acts on R, G, B.
struct CSMatrix {
    std::array<std::array<float, 3>, 3> rows{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};

    static constexpr CSMatrix Scale(float factor) {
        return {{{{factor, 0, 0}, {0, factor, 0}, {0, 0, factor}}}};
    }
};

// Chromaticities of red, green and blue: x and y each. White is D65.
using ColorPrimaries = std::array<float, 6>;

// SMPTE ST 2084. Its linear light is in cd/m2: a matrix of 0.01 brings 100 cd/m2 to white.
class QUON_API PQColorSpace {
public:
    // Rec. 2020 primaries, else Rec. 709's. The second flag is false.
    PQColorSpace(bool rec2020, bool);
    PQColorSpace(const ColorPrimaries& primaries, bool);

    // Decodes, applies the matrix to the linear light, turns the primaries into Rec. 709's and
    // encodes. In place allowed. The flag is false.
    void ConvertPixelsToRec709(const float* from, float* to, int32_t count, bool,
                               const CSMatrix& matrix) const;
    // The way back, in the opposite order: a matrix of 100 brings white to 100 cd/m2.
    void ConvertPixelsFromRec709(const float* from, float* to, int32_t count, bool,
                                 const CSMatrix& matrix) const;

private:
    CSMatrix mToRec709;
    CSMatrix mFromRec709;
};

// Its curve is that of Rec. 709.
class QUON_API Rec2020ColorSpace {
public:
    Rec2020ColorSpace();

    // Decodes, turns the primaries into Rec. 2020's, applies the matrix to the linear light and
    // encodes. With the flag that light is in cd/m2, of which 100 are white; else 1 is white. In
    // place allowed.
    void ConvertPixelsFromRec709(const float* from, float* to, int32_t count, bool isInCandelas,
                                 const CSMatrix& matrix) const;
    // The way back, in the opposite order.
    void ConvertPixelsToRec709(const float* from, float* to, int32_t count, bool isInCandelas,
                               const CSMatrix& matrix) const;
    // Into V, U, Y, x: Y from 0 to 1, chroma from -0.5 to 0.5. In place allowed.
    void ConvertPixelsFromRGBtoYUV(const float* from, float* to, int32_t count) const;

private:
    CSMatrix mToRec709;
    CSMatrix mFromRec709;
};

} // namespace Plexar
