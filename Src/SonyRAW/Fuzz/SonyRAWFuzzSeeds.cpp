// A grey frame for each camera: small, since its samples don't differ.
#include <SeedFiles.h>
#include <SonyRawSDK/Camera.h>

int main(int argc, char** argv) {
    if (argc != 2)
        return 1;
    SeedFiles seeds(argv[1]);
    char camera = 0;
    for (const uint32_t type : {628, 17}) {
        const auto [width, height] = SonyRawSDK::SizeOfType(type);
        const std::vector<float> grey(size_t(width) * size_t(height) * 3, 0.4f);
        const std::vector<uint8_t> frame = SonyRawSDK::RecordFrame(grey.data(), type);
        seeds.Add(camera++ + std::string(frame.begin(), frame.end()));
    }
    return 0;
}
