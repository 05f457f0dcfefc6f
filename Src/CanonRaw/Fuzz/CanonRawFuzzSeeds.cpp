#include <CanonRawSDK/Camera.h>
#include <SeedFiles.h>
#include <Wendrix/CanonRaw.h>

#include <string>

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles seeds(argv[1]);
    constexpr int kWidth = 40, kHeight = 24;
    std::vector<float> picture;
    for (int i = 0; i < 3 * kWidth * kHeight; ++i)
        picture.push_back(float(i % 97) / 97);
    const CanonRawSDK::Clip clip = CanonRawSDK::DescribeClip(kWidth, kHeight);
    const auto frame = CanonRawSDK::RecordFrame(picture.data(), kWidth, kHeight);
    for (int format = 0; format < 3; ++format)
        for (const int scale : {1, 2, 4}) {
            std::string seed{char(format), char(kWidth / scale), char(kHeight / scale)};
            for (const auto& part : {clip.header1, clip.header2, clip.frameHeader, frame}) {
                seed += char(part.size());
                seed += char(part.size() >> 8);
                seed.append(part.begin(), part.end());
            }
            const Wendrix::CanonRawSettings::Prefs settings{
                .gamma = Wendrix::CanonRawSettings::Gamma::BT709};
            seed.append(reinterpret_cast<const char*>(&settings), sizeof(settings));
            seeds.Add(seed);
        }
    return 0;
}
