// The films that a sample host writes for people to play. A codec's folder registers those that it
// can make.
#pragma once

#include "Samples/Picture.h"

#include <filesystem>
#include <functional>
#include <initializer_list>
#include <string>
#include <vector>

namespace Samples {

struct FilmSource {
    int frames = 0;
    std::function<Picture(int frame)> draw; // in any format
};

struct ExportKind {
    std::string name;     // as people know it, such as "H.264 in MP4"
    std::string fileName; // without a folder
    // Throws with the reason when the export fails.
    std::function<void(const std::filesystem::path& file, const FilmSource& film)> write;
    std::function<bool()> isAvailable = {}; // on this machine, in this session; always without it
};

// A static object of a codec's folder.
struct ExportRegistrar {
    ExportRegistrar(std::initializer_list<ExportKind> kinds);
};

// What is available, of everything that was linked into the program. By name.
std::vector<ExportKind> ExportKinds();

} // namespace Samples
