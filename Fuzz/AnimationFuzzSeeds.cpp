// Frames of FFmpeg's encoder: both depths, for both ways to decode.
#include "SeedFiles.h"

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles seeds(argv[1]);
    for (const char* format : {"rgb24", "argb"}) {
        const std::string frame =
            RunTool(std::string("ffmpeg -v error -f lavfi -i testsrc2=s=32x16,format=") + format +
                    " -frames:v 1 -c:v qtrle -f rawvideo -");
        if (frame.empty())
            return 1;
        const char kind = format[0] == 'a' ? 1 : 0;
        seeds.Add(std::string{32, 16, kind} + frame);
        seeds.Add(std::string{32, 16, char(kind | 2)} + frame);
    }
    // Lines 1 and 2 alone, with a skip inside a line.
    seeds.Add(std::string("\4\4\0\0\0\0\x20\0\x08\0\1\0\0\0\2\0\0\1\1abc\0\2\xFE"
                          "def\xFF\1\2ghijkl\xFF\0",
                          34));
    return 0;
}
