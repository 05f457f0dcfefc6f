// Three pictures of each kind of stream.
#include <Samples/Kind.h>
#include <Samples/MovingPicture.h>
#include <SeedFiles.h>

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles seeds(argv[1]);
    constexpr int kWidth = 64, kHeight = 48;
    constexpr Wendrix::CodecType kTypes[] = {Wendrix::CodecType::H264, Wendrix::CodecType::AVC,
                                             Wendrix::CodecType::AVCIntra, Wendrix::CodecType::HEVC,
                                             Wendrix::CodecType::HEVCIntra};
    for (size_t stream = 0; stream < std::size(kTypes); ++stream)
        for (const Samples::Kind& kind : Samples::KindsOf(kTypes[stream])) {
            std::string seed{char(stream), kWidth, kHeight};
            for (const Samples::Frame& frame :
                 kind.make(Samples::DrawFilm(3, kWidth, kHeight)).frames) {
                seed += {char(frame.size() >> 8), char(frame.size())};
                seed.append(frame.begin(), frame.end());
            }
            seeds.Add(seed);
        }
    return 0;
}
