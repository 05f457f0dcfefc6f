// Everything that changes colours between two formats' common forms: matrix, premultiplication and
// linear light.
#pragma once

#include "ColorMatrix.h"

namespace Plexar {

class ColorStage {
public:
    ColorStage(const quonmediatypes::PixelFormat& from, const quonmediatypes::PixelFormat& to);

    bool ChangesColors() const { return !mFirst.IsIdentity() || !mSecond.IsIdentity(); }
    bool ChangesAlpha() const { return mAlpha != Alpha::Keep; }
    bool ChangesLight() const { return mLight != Light::Keep; }
    void Apply(float* row, int width) const;
    // That part of Apply, from one row into another. Alpha that isn't kept becomes 1.
    void ChangeLight(const float* from, int width, bool keepsAlpha, float* to) const;

private:
    enum class Alpha { Keep, Multiply, Divide };
    enum class Light { Keep, Encode, Decode };

    void ApplyMatrix(const ColorMatrix& matrix, float* row, int width) const;

    Alpha mAlpha = Alpha::Keep;
    Light mLight = Light::Keep;
    // To the target at once or, where the light changes, to RGB and from there.
    ColorMatrix mFirst;
    ColorMatrix mSecond;
};

} // namespace Plexar
