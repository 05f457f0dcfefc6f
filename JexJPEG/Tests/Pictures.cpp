#include "Pictures.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <random>

Bytes MakePicture(uint32_t width, uint32_t height, uint32_t channels) {
    const std::string header = (channels == 1 ? "P5\n" : "P6\n") + std::to_string(width) + " " +
                               std::to_string(height) + "\n255\n";
    Bytes file(header.begin(), header.end());
    file.reserve(file.size() + size_t{width} * height * channels);
    std::minstd_rand random(width * 7919 + height);
    for (uint32_t y = 0; y < height; ++y) {
        for (uint32_t x = 0; x < width; ++x) {
            const double wave = 40 * std::sin(x * 0.11 + y * 0.05);
            const double edge = (x / 37 + y / 23) % 3 == 0 ? 30 : 0;
            const double noise = double(random() % 9) - 4;
            const double samples[] = {90 + wave + edge + 0.1 * (y % 500),
                                      120 - 0.5 * wave + edge + 0.05 * (x % 900),
                                      150 - edge + 0.3 * wave - 0.08 * (y % 400)};
            for (uint32_t c = 0; c < channels; ++c)
                file.push_back(uint8_t(std::clamp(samples[c] + noise, 0.0, 255.0)));
        }
    }
    return file;
}

TemporaryFolder::TemporaryFolder() {
    std::string path = (std::filesystem::temp_directory_path() / "jexjpeg-XXXXXX").string();
    mPath = mkdtemp(path.data());
}

TemporaryFolder::~TemporaryFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(mPath, ignored);
}

void TemporaryFolder::Write(const std::string& name, const Bytes& bytes) const {
    std::ofstream(mPath / name, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
}

Bytes TemporaryFolder::Read(const std::string& name) const {
    std::ifstream file(mPath / name, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

bool TemporaryFolder::Run(const std::string& command) const {
    Write("command", Bytes(command.begin(), command.end()));
    return std::system(("cd '" + mPath.string() + "' && bash command 2> errors").c_str()) == 0;
}

bool HasTool(const std::string& name) {
    return std::system(("command -v " + name + " > /dev/null").c_str()) == 0;
}

Bytes MakeStream(const std::string& command, uint32_t width, uint32_t height, uint32_t channels) {
    const TemporaryFolder folder;
    folder.Write(channels == 1 ? "in.pgm" : "in.ppm", MakePicture(width, height, channels));
    return folder.Run(command) ? folder.Read("out.jpg") : Bytes();
}
