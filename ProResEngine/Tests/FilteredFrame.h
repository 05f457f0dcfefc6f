// Pictures from FFmpeg's sources and filters.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// The first frame of `filter`, stored by `codec` ("v210" or "rawvideo" with a pixel format). Throws
// std::runtime_error when the program gives none.
std::vector<uint8_t> ReadFilteredFrame(const std::string& filter, const std::string& codec,
                                       const std::string& pixelFormat);
