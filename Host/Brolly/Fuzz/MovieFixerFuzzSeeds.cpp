/*
 * Writes three small movies as first inputs: a table inside a track, one inside a fragment, and a
 * track with a long header.
 */
#include <SeedFiles.h>

// The smallest movies that lead to a table.
int main(int, char** arguments) {
    // The size has a single byte here, enough for these few nested boxes.
    const auto box = [](const std::string& type, const std::string& content) {
        return std::string(3, '\0') + char(8 + content.size()) + type + content;
    };
    const std::string table = box("sdtp", "1234");
    SeedFiles seeds(arguments[1]);
    seeds.Add(box("moov", box("trak", box("mdia", box("minf", box("stbl", table))))));
    seeds.Add(box("moov", "") + box("moof", box("traf", table)));
    seeds.Add(box("moov", std::string("\0\0\0\1trak\0\0\0\0\0\0\0\x18", 16) + "12345678"));
}
