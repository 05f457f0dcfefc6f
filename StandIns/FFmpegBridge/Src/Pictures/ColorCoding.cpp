#include "Pictures/ColorCoding.h"

#include "Pictures/Sampling.h"

namespace FFmpegBridge {
namespace {

// The shares of red and blue in luma.
struct LumaShares {
    double red;
    double blue;
};

std::optional<LumaShares> SharesOf(ColorMatrix matrix) {
    switch (matrix) {
    case ColorMatrix::BT709:
        return LumaShares{0.2126, 0.0722};
    case ColorMatrix::BT470BG:
    case ColorMatrix::BT601:
        return LumaShares{0.299, 0.114};
    case ColorMatrix::SMPTE240M:
        return LumaShares{0.212, 0.087};
    case ColorMatrix::BT2020:
        return LumaShares{0.2627, 0.0593};
    case ColorMatrix::Identity:
    case ColorMatrix::Unspecified:
        break;
    }
    return std::nullopt;
}

using Square = std::array<std::array<double, 3>, 3>;

// From R'G'B' of 0 to 1 to Y' of 0 to 1 and Cb, Cr of -0.5 to 0.5.
Square FromRGB(const LumaShares& shares) {
    const double green = 1 - shares.red - shares.blue;
    const double blueSpan = 2 * (1 - shares.blue), redSpan = 2 * (1 - shares.red);
    return {{{shares.red, green, shares.blue},
             {-shares.red / blueSpan, -green / blueSpan, 0.5},
             {0.5, -green / redSpan, -shares.blue / redSpan}}};
}

Square ToRGB(const LumaShares& shares) {
    const double green = 1 - shares.red - shares.blue;
    const double blueSpan = 2 * (1 - shares.blue), redSpan = 2 * (1 - shares.red);
    return {{{1, 0, redSpan},
             {1, -shares.blue * blueSpan / green, -shares.red * redSpan / green},
             {1, blueSpan, 0}}};
}

constexpr Square kUnchanged{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};

Square Multiply(const Square& left, const Square& right) {
    Square product{};
    for (size_t row = 0; row < 3; ++row)
        for (size_t column = 0; column < 3; ++column)
            for (size_t at = 0; at < 3; ++at)
                product[row][column] += left[row][at] * right[at][column];
    return product;
}

// The samples that stand for 0, and how many steps there are to 1.
struct Scale {
    std::array<double, 3> zero{};
    std::array<double, 3> span{};
};

Scale ScaleOf(const PictureFormat& format, bool isFullRange) {
    const double largest = LargestSample(format);
    if (format.isRGB)
        return {{0, 0, 0}, {largest, largest, largest}};
    const double step = (largest + 1) / 256, middle = 128 * step;
    if (isFullRange)
        return {{0, middle, middle}, {largest, largest, largest}};
    return {{16 * step, middle, middle}, {219 * step, 224 * step, 224 * step}};
}

std::optional<Square> MatrixOf(const PictureFormat& from, const YCbCrCoding& fromCoding,
                               const PictureFormat& to, const YCbCrCoding& toCoding) {
    if (from.isRGB == to.isRGB && (from.isRGB || IsSameMatrix(fromCoding.matrix, toCoding.matrix)))
        return kUnchanged;
    Square matrix = kUnchanged;
    if (!from.isRGB) {
        const std::optional<LumaShares> shares = SharesOf(fromCoding.matrix);
        if (!shares)
            return std::nullopt;
        matrix = ToRGB(*shares);
    }
    if (!to.isRGB) {
        const std::optional<LumaShares> shares = SharesOf(toCoding.matrix);
        if (!shares)
            return std::nullopt;
        matrix = Multiply(FromRGB(*shares), matrix);
    }
    return matrix;
}

} // namespace

bool IsSameMatrix(ColorMatrix first, ColorMatrix second) {
    auto plain = [](ColorMatrix matrix) {
        return matrix == ColorMatrix::BT470BG ? ColorMatrix::BT601 : matrix;
    };
    return plain(first) == plain(second);
}

std::optional<SampleMatrix> MatrixBetween(const PictureFormat& from, const YCbCrCoding& fromCoding,
                                          const PictureFormat& to, const YCbCrCoding& toCoding) {
    const std::optional<Square> colors = MatrixOf(from, fromCoding, to, toCoding);
    if (!colors)
        return std::nullopt;
    const Scale input = ScaleOf(from, fromCoding.isFullRange);
    const Scale output = ScaleOf(to, toCoding.isFullRange);
    SampleMatrix matrix;
    for (size_t row = 0; row < 3; ++row) {
        matrix.offsets[row] = output.zero[row];
        for (size_t column = 0; column < 3; ++column) {
            const double factor = (*colors)[row][column] * output.span[row] / input.span[column];
            matrix.factors[row][column] = factor;
            matrix.offsets[row] -= factor * input.zero[column];
        }
    }
    return matrix;
}

} // namespace FFmpegBridge
