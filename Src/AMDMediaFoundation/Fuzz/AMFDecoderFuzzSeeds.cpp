// Three pictures by each decoder.
#include <Samples/Kind.h>
#include <Samples/MovingPicture.h>
#include <SeedFiles.h>

#include <algorithm>

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles seeds(argv[1]);
    constexpr int kWidth = 64, kHeight = 48;
    for (const Samples::Kind& kind : Samples::Kinds()) {
        constexpr Wendrix::CodecType kTypes[] = {Wendrix::CodecType::H264, Wendrix::CodecType::HEVC,
                                                 Wendrix::CodecType::M4V};
        constexpr char kCodecs[] = {0, 1, 3};
        const auto type = std::ranges::find(kTypes, kind.type);
        std::string seed{kCodecs[type - kTypes], kWidth, kHeight};
        if (kind.format == quonmediatypes::kPixelFormat_p010)
            seed[0] = 2;
        for (const Samples::Frame& frame :
             kind.make(Samples::DrawFilm(3, kWidth, kHeight)).frames) {
            seed += {char(frame.size() >> 8), char(frame.size())};
            seed.append(frame.begin(), frame.end());
        }
        seeds.Add(seed);
    }
    return 0;
}
