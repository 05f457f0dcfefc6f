#include "FilteredFrame.h"

#include <cstdio>
#include <stdexcept>

std::vector<uint8_t> ReadFilteredFrame(const std::string& filter, const std::string& codec,
                                       const std::string& pixelFormat) {
    const std::string command = "ffmpeg -v error -f lavfi -i '" + filter + "' -frames:v 1 -c:v " +
                                codec + " -pix_fmt " + pixelFormat + " -f rawvideo -";
    std::FILE* pipe = popen(command.c_str(), "r");
    std::vector<uint8_t> frame;
    if (pipe) {
        uint8_t chunk[65536];
        while (const size_t count = std::fread(chunk, 1, sizeof(chunk), pipe))
            frame.insert(frame.end(), chunk, chunk + count);
        if (pclose(pipe) != 0)
            frame.clear();
    }
    if (frame.empty())
        throw std::runtime_error("no picture from: " + command);
    return frame;
}
