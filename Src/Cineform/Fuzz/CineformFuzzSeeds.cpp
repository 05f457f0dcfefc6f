// A sample of every kind, once for each pixel format.
#include <Samples/Kind.h>
#include <Samples/MovingPicture.h>
#include <SeedFiles.h>

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles seeds(argv[1]);
    for (const Samples::Kind& kind : Samples::Kinds()) {
        const Samples::Frame bytes = kind.make(Samples::DrawFilm(1, 64, 48)).frames.front();
        for (const char format : {0, 1, 2, 3})
            seeds.Add(format + std::string(bytes.begin(), bytes.end()));
    }
    return 0;
}
