// What the first of two passes leaves for the second: a text file, and one beside it with numbers
// for every block.
#pragma once

#include "FFmpegBridge/VideoSettings.h"

namespace FFmpegBridge {

// Makes room for a first pass, or looks for the files of an earlier one. Says what is wrong; empty
// when nothing is.
std::string PrepareStatistics(const VideoSettings& settings);

// The encoders close their files without a look at the answer, where a full disk shows.
bool AreStatisticsWhole(const VideoSettings& settings, int64_t pictures);

} // namespace FFmpegBridge
