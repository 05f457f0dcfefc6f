// Frames of every texture format, alone and with an alpha texture beside them.
#include <Samples/Kind.h>
#include <Samples/MovingPicture.h>
#include <SeedFiles.h>

namespace {

std::string Section(uint8_t type, const std::string& payload) {
    // The length takes the first two bytes, low byte first, and the third stays 0, so a payload
    // must be shorter than 65536 bytes.
    const char header[] = {char(payload.size()), char(payload.size() >> 8), 0, char(type)};
    return std::string(header, 4) + payload;
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles seeds(argv[1]);
    const std::string size = {32, 16};
    for (const Samples::Kind& kind : Samples::Kinds()) {
        const Samples::Frame bytes = kind.make(Samples::DrawFilm(1, 32, 16)).frames.front();
        const std::string frame(bytes.begin(), bytes.end());
        // One alpha block of 8 bytes for each of the 8 × 4 blocks in a 32 × 16 picture, 256 bytes.
        const std::string alpha = Section(0xA1, std::string(8 * 32, 0x5A));
        seeds.Add(size + frame);
        seeds.Add(size + Section(0x0D, frame + alpha));
    }
    return 0;
}
