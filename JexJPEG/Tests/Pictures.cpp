#include "Pictures.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <random>

Picture DrawPicture(uint32_t width, uint32_t height, uint32_t channels) {
    Picture picture = {width, height, channels, {}};
    picture.samples.reserve(size_t{width} * height * channels);
    std::minstd_rand random(width * 7919 + height);
    for (uint32_t y = 0; y < height; ++y) {
        for (uint32_t x = 0; x < width; ++x) {
            const double wave = 40 * std::sin(x * 0.11 + y * 0.05);
            const double edge = (x / 37 + y / 23) % 3 == 0 ? 30 : 0;
            const double noise = double(random() % 9) - 4;
            const double samples[] = {
                90 + wave + edge + 0.1 * (y % 500), 120 - 0.5 * wave + edge + 0.05 * (x % 900),
                150 - edge + 0.3 * wave - 0.08 * (y % 400), 60 + 0.5 * edge + 0.7 * wave};
            for (uint32_t c = 0; c < channels; ++c)
                picture.samples.push_back(uint8_t(std::clamp(samples[c] + noise, 0.0, 255.0)));
        }
    }
    return picture;
}

Bytes MakePicture(uint32_t width, uint32_t height, uint32_t channels) {
    const std::string header = (channels == 1 ? "P5\n" : "P6\n") + std::to_string(width) + " " +
                               std::to_string(height) + "\n255\n";
    Bytes file(header.begin(), header.end());
    const Picture picture = DrawPicture(width, height, channels);
    file.insert(file.end(), picture.samples.begin(), picture.samples.end());
    return file;
}

double PSNR(const Bytes& a, const Bytes& b) {
    double squares = 0;
    for (size_t i = 0; i < a.size(); ++i)
        squares += (double(a[i]) - b[i]) * (double(a[i]) - b[i]);
    return squares > 0 ? 10 * std::log10(255.0 * 255 * double(a.size()) / squares) : 99;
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
