#include "CurveTable.h"

#include <bit>
#include <cmath>

namespace Plexar {

CurveTable::CurveTable(int lowest, int highest, Curve* curve)
    : mLowest(std::ldexp(1.0f, lowest)), mHighest(std::nextafter(std::ldexp(1.0f, highest), 0.0f)),
      mFirstLine(int32_t(std::bit_cast<uint32_t>(mLowest) >> kFractionShift)) {
    mLines.reserve(size_t(highest - lowest) * kLinesPerDoubling);
    for (int power = lowest; power < highest; ++power)
        for (int i = 0; i < kLinesPerDoubling; ++i) {
            const double begin =
                mLines.empty() ? 0 : std::ldexp(1 + double(i) / kLinesPerDoubling, power);
            const double end = std::ldexp(1 + double(i + 1) / kLinesPerDoubling, power);
            const double slope = (curve(end) - curve(begin)) / (end - begin);
            mLines.push_back({float(curve(begin) - slope * begin), float(slope)});
        }
}

} // namespace Plexar
