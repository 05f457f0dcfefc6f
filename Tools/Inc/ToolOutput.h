#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

// What the command writes to its standard output; empty when it fails.
inline std::vector<uint8_t> ReadToolOutput(const std::string& command) {
    std::vector<uint8_t> output;
    FILE* const pipe = popen(command.c_str(), "r");
    if (!pipe)
        return output;
    uint8_t chunk[65536];
    while (const size_t count = fread(chunk, 1, sizeof(chunk), pipe))
        output.insert(output.end(), chunk, chunk + count);
    if (pclose(pipe) != 0)
        output.clear();
    return output;
}
