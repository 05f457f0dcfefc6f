// A small frame of each coding.
#include <ArriImageSDK/Camera.h>
#include <HDEDecoder/Encoder.h>
#include <SeedFiles.h>

// Takes one argument, which tells SeedFiles where to write.
int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    constexpr int kWidth = 24, kHeight = 16;
    SeedFiles seeds(argv[1]);
    // Puts the three header bytes that the fuzz target reads in front of the frame. Width and
    // height must each fit into one char.
    const auto add = [&](char coding, const std::vector<uint8_t>& frame) {
        seeds.Add(std::string{coding, char(kWidth), char(kHeight)} +
                  std::string(frame.begin(), frame.end()));
    };
    std::vector<float> rgb;
    // A ramp from 0 to 96/97 that starts again every 97 values. As 97 isn't a multiple of 3, the
    // colours shift against each other.
    for (int i = 0; i < kWidth * kHeight * 3; ++i)
        rgb.push_back(float(i % 97) / 97);
    for (const int bits : {12, 13}) {
        const auto mosaic = ArriImageSdk::ExposeSensor(rgb.data(), kWidth, kHeight, {.bits = bits});
        // Gives 0 for 12 bits and 1 for 13, the uncompressed codings; the HDE ones below are 2 to
        // 4.
        add(char(bits - 12), ArriImageSdk::WriteFrame(mosaic));
        if (bits == 13) {
            add(4, HDEDecoder::EncodeFrame(mosaic, codex_hde_native_13bit));
        } else {
            add(2, HDEDecoder::EncodeFrame(mosaic, codex_hde_native_12bit));
            add(3, HDEDecoder::EncodeFrame(mosaic, codex_hde_native_12bit_reverse));
        }
    }
    return 0;
}
