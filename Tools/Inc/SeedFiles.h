#pragma once

#include <filesystem>
#include <fstream>
#include <string>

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
