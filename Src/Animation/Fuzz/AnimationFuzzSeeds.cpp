// Frames of both depths, each for both ways to decode.
#include <Samples/Kind.h>
#include <Samples/MovingPicture.h>
#include <SeedFiles.h>
#include <Session/HostSession.h>

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    const Session::HostSession session; // one of the kinds is the library's own work
    SeedFiles seeds(argv[1]);
    for (const Samples::Kind& kind : Samples::Kinds()) {
        const Samples::Stream stream = kind.make(Samples::DrawFilm(2, 32, 16));
        uint16_t depth = 0;
        stream.properties.GetValue("kDecoderParameter_VideoBitDepth", depth);
        const char is32 = depth == 32;
        for (const Samples::Frame& frame : stream.frames)
            for (const char hasDeltaFrames : {0, 2})
                seeds.Add(std::string{32, 16, char(is32 | hasDeltaFrames)} +
                          std::string(frame.begin(), frame.end()));
    }
    // Lines 1 and 2 alone, with a skip inside a line.
    seeds.Add(std::string("\4\4\0\0\0\0\x20\0\x08\0\1\0\0\0\2\0\0\1\1abc\0\2\xFE"
                          "def\xFF\1\2ghijkl\xFF\0",
                          34));
    return 0;
}
