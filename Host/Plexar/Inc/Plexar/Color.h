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

private:
    CSMatrix mToRec709;
};

} // namespace Plexar
