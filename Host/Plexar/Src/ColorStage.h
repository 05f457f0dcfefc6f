// Everything that changes colours between two formats' common forms: matrix, premultiplication,
// linear light, primaries and curve.
#pragma once

#include "ColorMatrix.h"

namespace Plexar {

class ColorStage {
public:
    ColorStage(const quonmediatypes::PixelFormat& from, const quonmediatypes::PixelFormat& to);

    bool ChangesColors() const { return !mFirst.IsIdentity() || !mSecond.IsIdentity(); }
    bool ChangesAlpha() const { return mAlpha != Alpha::Keep; }
    bool ChangesLight() const { return mLight != Light::Keep; }
    bool ChangesSpace() const { return mFrom != mTo; }
    void Apply(float* row, int width) const;
    // That part of Apply, from one row into another. Alpha that isn't kept becomes 1.
    void ChangeLight(const float* from, int width, bool keepsAlpha, float* to) const;

private:
    enum class Alpha { Keep, Multiply, Divide };
    enum class Light { Keep, Encode, Decode };
    // Primaries and curve. BT.601's differ too little from Rec. 709's to be told apart.
    enum class Space { Rec709, Rec2020, PQ };

    static Space SpaceOf(const quonmediatypes::PixelFormat& format);
    static void ToRec709(Space space, float* row, int width);
    static void FromRec709(Space space, float* row, int width);
    void ApplyMatrix(const ColorMatrix& matrix, float* row, int width) const;

    Alpha mAlpha = Alpha::Keep;
    Light mLight = Light::Keep;
    Space mFrom;
    Space mTo;
    // To the target at once or, where light or space change, to RGB and from there.
    ColorMatrix mFirst;
    ColorMatrix mSecond;
};

} // namespace Plexar
