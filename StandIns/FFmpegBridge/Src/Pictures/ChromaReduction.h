// Packed 4:4:4 pixels of 8 bits into the 4:2:0 planes that encoders read.
#pragma once

#include "FFmpegBridge/Picture.h"

namespace FFmpegBridge {

// Whole pairs of columns and rows, none narrower than a vector.
bool CanReduceChroma(const PictureView& source, const PictureTarget& target);

// The same samples as with the steps of RowStages.h, several times as fast.
void ReduceChroma(const PictureView& source, const PictureTarget& target);

} // namespace FFmpegBridge
