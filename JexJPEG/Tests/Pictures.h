// Pictures without symmetry, and the JPEG files that installed tools make of them.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

using Bytes = std::vector<uint8_t>;

struct Picture {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t channels = 0;
    Bytes samples; // interleaved
};

// Gradients, edges and some noise, different in each channel: a flip, a shift or a swapped channel
// shows. 1 to 4 channels.
Picture DrawPicture(uint32_t width, uint32_t height, uint32_t channels);
// The same as a PGM or PPM file.
Bytes MakePicture(uint32_t width, uint32_t height, uint32_t channels);

// How alike two pictures of one size are, in decibels: 99 for equal ones.
double PSNR(const Bytes& a, const Bytes& b);

// A folder of its own that goes with the object.
class TemporaryFolder {
public:
    TemporaryFolder();
    ~TemporaryFolder();
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    void Write(const std::string& name, const Bytes& bytes) const;
    Bytes Read(const std::string& name) const; // empty when there is no such file
    // Runs a bash command inside the folder.
    bool Run(const std::string& command) const;

private:
    std::filesystem::path mPath;
};

bool HasTool(const std::string& name);

// What a command makes of the picture: it reads "in.ppm" (or "in.pgm" for one channel) and writes
// "out.jpg". Empty when it fails.
Bytes MakeStream(const std::string& command, uint32_t width, uint32_t height,
                 uint32_t channels = 3);
