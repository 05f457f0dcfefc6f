// Small images of each kind.
#include <filesystem>
#include <string>
#include <vector>

#include <png.h>

int main(int, char** arguments) {
    const std::filesystem::path folder = arguments[1];
    std::vector<png_byte> samples(16 * 16 * 8);
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = png_byte(i * i / 7);
    constexpr png_uint_32 kFormats[] = {PNG_FORMAT_GRAY,       PNG_FORMAT_GA,
                                        PNG_FORMAT_RGB,        PNG_FORMAT_RGBA,
                                        PNG_FORMAT_LINEAR_RGB, PNG_FORMAT_LINEAR_RGB_ALPHA};
    for (const png_uint_32 format : kFormats) {
        png_image image{};
        image.version = PNG_IMAGE_VERSION;
        image.width = image.height = 16;
        image.format = format;
        const std::string file = folder / ("kind" + std::to_string(format) + ".png");
        if (!png_image_write_to_file(&image, file.c_str(), 0, samples.data(), 0, nullptr))
            return 1;
    }
}
