// Writes one small stream of each kind, whole and damaged, into the folder that is the argument.
#include "FuzzChoices.h"
#include "Pictures.h"
#include "StreamEditing.h"

#include <SeedFiles.h>

#include <string>

namespace {

class SeedFolder {
public:
    explicit SeedFolder(const char* path) : mFiles(path) {}

    void Write(const Bytes& stream) {
        const uint8_t n = uint8_t(mCount++);
        std::string contents{char(n % 2 ? 5 : n), char(n), 0, char(n * 37), 0};
        static_assert(sizeof(FuzzChoices) == 5);
        mFiles.Add(contents.append(stream.begin(), stream.end()));
    }

private:
    SeedFiles mFiles;
    int mCount = 0;
};

// Lengths that are too short, and longer than the stream.
void WriteDamagedSegments(const Bytes& stream, SeedFolder& folder) {
    for (const uint8_t marker : {kSOF0, kDHT, kDQT, kSOS}) {
        for (const uint8_t length : {0, 1, 2, 255}) {
            Bytes damaged = stream;
            const size_t segment = FindMarker(stream, marker);
            damaged[segment + 2] = length == 255 ? 255 : 0;
            damaged[segment + 3] = length;
            folder.Write(damaged);
        }
    }
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2)
        return 2;
    SeedFolder folder(argv[1]);
    for (const char* arguments :
         {"", "-sample 1x1", "-sample 4x2", "-grayscale", "-rgb", "-quality 1", "-restart 1",
          "-restart 3B", "-progressive", "-progressive -restart 1", "-scans <(echo '0;1;2;')",
          "-sample 2x1 -restart 2B -scans <(echo '0;1;2;')"}) {
        const Bytes stream =
            MakeStream(std::string("cjpeg ") + arguments + " -outfile out.jpg in.ppm", 50, 35);
        if (stream.empty())
            return 1;
        folder.Write(stream);
        folder.Write(Slice(stream, 0, stream.size() / 2));
        if (*arguments == 0)
            WriteDamagedSegments(stream, folder);
    }
    return 0;
}
