// Frames of FFmpeg's encoder, alone and with an alpha texture beside them.
#include "SeedFiles.h"

namespace {

// The length comes first, lowest byte first, then the type. The third byte is fixed at 0, so a
// payload has to stay below 65536 bytes: 256 bytes give 0, 1, 0 and the type.
std::string Section(uint8_t type, const std::string& payload) {
    const char header[] = {char(payload.size()), char(payload.size() >> 8), 0, char(type)};
    return std::string(header, 4) + payload;
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles seeds(argv[1]);
    // The two bytes that the fuzz target takes as width and height; they have to match the size in
    // the command below.
    const std::string size = {32, 16};
    for (const char* format : {"hap", "hap_alpha", "hap_q"})
        for (const char* storage : {"-compressor none", "-compressor snappy", "-chunks 4"}) {
            const std::string frame = RunTool(
                std::string("ffmpeg -v error -f lavfi -i testsrc2=s=32x16,format=rgba -frames:v 1 "
                            "-c:v hap -format ") +
                format + ' ' + storage + " -f rawvideo -");
            if (frame.empty())
                return 1;
            // 32 by 16 pixels are 8 by 4 blocks of 4 by 4, so 32 blocks of 8 bytes.
            const std::string alpha = Section(0xA1, std::string(8 * 32, 0x5A));
            seeds.Add(size + frame);
            seeds.Add(size + Section(0x0D, frame + alpha));
        }
    return 0;
}
