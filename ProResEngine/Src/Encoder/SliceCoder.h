// Entropy coding of one slice's levels. They lie as QuantiseSlice leaves them: Y', Cb, then Cr,
// each in coding order.
#pragma once

#include "Encoder/BitWriter.h"
#include "Encoder/LevelCoder.h"
#include "Encoder/SliceRecord.h"

#include <cstdint>

namespace ProResEncoder {

// Writes slice header and planes into the slice's codedData, and sets planeBytes, codedBytes and
// the DC part of the statistics: counting the levels would take longer than writing them. `budgets`
// holds the bytes for Y', Cb and Cr, or is null; what a plane leaves passes on to the next. AC
// codes that don't fit are left out, DC codes never are.
void CodeSliceBudgeted(ProResSliceRecord& slice, const int16_t* levels, uint32_t quantiser,
                       const int32_t* budgets);

// Sets planeBytes and codedBytes as CodeSliceBudgeted without budgets would, and all statistics,
// but writes nothing.
void MeasureSlice(ProResSliceRecord& slice, const int16_t* levels, uint32_t quantiser);

// Codes one plane, cut at the first AC code behind the writer's limit, and sets the DC part of its
// statistics. The writer's memory has to hold the DC codes and 8 bytes more even where its limit is
// lower.
void CodeCoefficientsBudgeted(ProResPlaneStatistics& statistics, const PlaneLevels& plane,
                              ProResBitWriter& writer);

// Returns the bits that the plane takes.
uint32_t CountCoefficientBits(ProResPlaneStatistics& statistics, const PlaneLevels& plane);

} // namespace ProResEncoder
