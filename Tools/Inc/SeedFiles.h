#pragma once

#include <ToolOutput.h>

#include <filesystem>
#include <fstream>
#include <string>

// What the command writes to its standard output; empty when it fails.
inline std::string RunTool(const std::string& command) {
    const std::vector<uint8_t> output = ReadToolOutput(command);
    return {output.begin(), output.end()};
}

// Numbered files in the folder of a fuzz target's first inputs.
class SeedFiles {
public:
    explicit SeedFiles(const char* folder) : mFolder(folder) {}
    void Add(const std::string& contents) {
        std::ofstream(mFolder / ("seed" + std::to_string(mCount++)), std::ios::binary) << contents;
    }

private:
    std::filesystem::path mFolder;
    int mCount = 0;
};
