#pragma once

#include "quonmediatypes/PixelFormat.h"

#include <array>

namespace Plexar {

// Between the first three samples of two formats' common form: B G R or V U Y.
struct ColorMatrix {
    std::array<std::array<double, 3>, 3> rows{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};

    bool IsIdentity() const { return rows == ColorMatrix().rows; }
    friend ColorMatrix operator*(const ColorMatrix& second, const ColorMatrix& first);
};

ColorMatrix GetColorMatrix(const quonmediatypes::PixelFormat& from,
                           const quonmediatypes::PixelFormat& to);

} // namespace Plexar
