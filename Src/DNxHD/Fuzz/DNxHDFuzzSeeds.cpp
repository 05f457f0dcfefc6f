// Frames of every DNxHR id, with and without alpha behind them.
#include "Wendrix/DNxHD.h"

#include <Samples/Coding.h>
#include <Samples/MovingPicture.h>
#include <SeedFiles.h>
#include <Session/HostSession.h>

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    const Session::HostSession session;
    SeedFiles seeds(argv[1]);
    constexpr int kWidth = 256, kHeight = 120;
    for (const Samples::Kind& kind : Samples::Kinds()) {
        if (!kind.name.starts_with("DNxHR")) // DNxHD has no small pictures
            continue;
        const Samples::Frame frame = kind.make(Samples::DrawFilm(1, kWidth, kHeight)).frames[0];
        const std::string bytes(frame.begin(), frame.end());
        // The id stands in the frame with its high byte first: 0x04 and 0xF6 make 1270.
        const int id = frame[0x2A] << 8 | frame[0x2B];
        // Multiples of five leave the id alone: 0, 5 and 10 ask for reductions of 1, 2 and 4 in
        // 'bgra'. 0x82 is 130, and 130 / 5 % 3 is 2, so it asks for a reduction of 4 in 'VUYA'.
        for (const int request : {0, 5, 10, 0x80 + 2})
            seeds.Add(std::string(1, char(id - 1270 + request)) + bytes);
    }
    const Samples::Frame withAlpha =
        Samples::Compress(
            Wendrix::CodecType::DNxHD, Samples::DrawFilm(1, kWidth, kHeight),
            {.parameters = Wendrix::MakeDNxHDCodecParams(quonmediatypes::kPixelFormat_bgra, 1274, 0,
                                                         Wendrix::DnxAlphaType::Straight)})
            .frames[0];
    // A first byte of 4 chooses id 1274 at full size in 'bgra', which has room for the alpha.
    seeds.Add(std::string(1, 4) + std::string(withAlpha.begin(), withAlpha.end()));
    return 0;
}
