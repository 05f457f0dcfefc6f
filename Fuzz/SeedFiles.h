#pragma once

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

// What the command writes to its standard output; empty when it fails.
inline std::string RunTool(const std::string& command) {
    std::string output(1 << 16, 0);
    FILE* const pipe = popen(command.c_str(), "r");
    output.resize(pipe ? fread(output.data(), 1, output.size(), pipe) : 0);
    return pipe && pclose(pipe) == 0 ? output : std::string();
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
