// Predicts how large a slice gets at coarser quantisers from what the first pass has counted.
#pragma once

#include "Encoder/SliceRecord.h"

#include <cstdint>

namespace ProResRateControl {

// The sizes at 3^step times the scale at which the statistics and results[0] were measured; step 1
// to 6.
ProResPlaneSizes EstimatePlaneSizes(const ProResSliceRecord& slice, uint32_t step);

// The scale, in 65536ths, at which the size reaches `want`, when it falls geometrically from
// sizeLow to sizeHigh while the scale triples.
int64_t Interpolate(int64_t want, int32_t scaleLow, int64_t sizeLow, int32_t scaleHigh,
                    int64_t sizeHigh);

// The size at a scale between scaleLow and three times that.
int32_t BlendPlane(int32_t scale, int32_t scaleLow, int32_t sizeLow, int32_t sizeHigh);

} // namespace ProResRateControl
