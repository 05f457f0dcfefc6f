// A 4:2:2 and a 4:4:4 frame, once for each format and size.
#include <Samples/FFmpegCodec.h>
#include <Samples/MovingPicture.h>
#include <SeedFiles.h>

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles seeds(argv[1]);
    for (const char* const pixelFormat : {"yuv422p10le", "yuva444p10le"}) {
        const Samples::Frame bytes =
            Samples::EncodeFilm(Samples::DrawFilm(1, 64, 48), "prores_ks", pixelFormat).front();
        // Eight formats times four sizes make 32 first bytes. The count has to follow the format
        // list of the fuzz target.
        for (char choice = 0; choice < 32; ++choice)
            seeds.Add(choice + std::string(bytes.begin(), bytes.end()));
    }
    return 0;
}
