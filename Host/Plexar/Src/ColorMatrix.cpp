#include "ColorMatrix.h"

namespace Plexar {

namespace {

using quonmediatypes::PixelFormat;
using quonmediatypes::YCbCrMatrix;

// What red and blue contribute to luma.
struct LumaWeights {
    double red;
    double blue;
    double Green() const { return 1 - red - blue; }

    friend bool operator==(const LumaWeights&, const LumaWeights&) = default;
};

LumaWeights GetWeights(YCbCrMatrix matrix) {
    switch (matrix) {
    case YCbCrMatrix::BT601:
        return {0.299, 0.114};
    case YCbCrMatrix::BT709:
        return {0.2126, 0.0722};
    default:
        return {0.2627, 0.0593};
    }
}

ColorMatrix ToRGB(const LumaWeights& weights) {
    const double red = 2 * (1 - weights.red);
    const double blue = 2 * (1 - weights.blue);
    return {{{{0, blue, 1},
              {-red * weights.red / weights.Green(), -blue * weights.blue / weights.Green(), 1},
              {red, 0, 1}}}};
}

ColorMatrix FromRGB(const LumaWeights& weights) {
    const double red = 2 * (1 - weights.red);
    const double blue = 2 * (1 - weights.blue);
    return {{{{-weights.blue / red, -weights.Green() / red, 0.5},
              {0.5, -weights.Green() / blue, -weights.red / blue},
              {weights.blue, weights.Green(), weights.red}}}};
}

} // namespace

ColorMatrix operator*(const ColorMatrix& second, const ColorMatrix& first) {
    ColorMatrix product;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) {
            double sum = 0;
            for (int i = 0; i < 3; ++i)
                sum += second.rows[row][i] * first.rows[i][column];
            product.rows[row][column] = sum;
        }
    return product;
}

ColorMatrix GetColorMatrix(const PixelFormat& from, const PixelFormat& to) {
    const LumaWeights fromWeights = GetWeights(from.Matrix());
    const LumaWeights toWeights = GetWeights(to.Matrix());
    if (from.IsYCbCr() == to.IsYCbCr() && (!from.IsYCbCr() || fromWeights == toWeights))
        return {};
    const ColorMatrix toRGB = from.IsYCbCr() ? ToRGB(fromWeights) : ColorMatrix();
    return to.IsYCbCr() ? FromRGB(toWeights) * toRGB : toRGB;
}

} // namespace Plexar
