/*
 * Runs ffmpeg on one lavfi source or filter and returns the raw bytes that it writes to standard
 * output.
 */
#include "FilteredFrame.h"

#include <ToolOutput.h>

#include <stdexcept>

std::vector<uint8_t> ReadFilteredFrame(const std::string& filter, const std::string& codec,
                                       const std::string& pixelFormat) {
    const std::string command = "ffmpeg -v error -f lavfi -i '" + filter + "' -frames:v 1 -c:v " +
                                codec + " -pix_fmt " + pixelFormat + " -f rawvideo -";
    std::vector<uint8_t> frame = ReadToolOutput(command);
    // Without this an empty result would pass as a picture; the message carries the command so
    // that it can be run by hand.
    if (frame.empty())
        throw std::runtime_error("no picture from: " + command);
    return frame;
}
