#include "EncodedPicture.h"

#include <cmath>
#include <cstdlib>
#include <random>

namespace {

J_COLOR_SPACE SourceColors(J_COLOR_SPACE codedAs) {
    if (codedAs == JCS_YCCK || codedAs == JCS_CMYK)
        return JCS_CMYK;
    return codedAs == JCS_GRAYSCALE ? JCS_GRAYSCALE : JCS_RGB;
}

int ChannelCount(J_COLOR_SPACE colors) {
    return colors == JCS_CMYK ? 4 : colors == JCS_GRAYSCALE ? 1 : 3;
}

} // namespace

std::vector<uint8_t> DrawSamples(int width, int height, int channels, int noise) {
    std::vector<uint8_t> samples;
    samples.reserve(size_t(width) * size_t(height) * size_t(channels));
    std::minstd_rand random(1);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int channel = 0; channel < channels; ++channel) {
                const double wave = 50 * std::sin(x * 0.02 + y * 0.013);
                const double edge = (x / 61 + y / 47) % 4 == 0 ? 40 : 0;
                const double grain = double(random() % unsigned(noise)) - noise / 2;
                samples.push_back(uint8_t(100 + wave + edge * (channel + 1) / 3 + grain));
            }
    return samples;
}

std::vector<uint8_t> Encode(const EncodedPicture& picture) {
    const J_COLOR_SPACE colors = SourceColors(picture.codedAs);
    return Encode(picture, DrawSamples(picture.width, picture.height, ChannelCount(colors)));
}

std::vector<uint8_t> Encode(const EncodedPicture& picture, const std::vector<uint8_t>& samples) {
    jpeg_compress_struct info = {};
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* data = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&info, &data, &size);
    info.image_width = JDIMENSION(picture.width);
    info.image_height = JDIMENSION(picture.height);
    info.in_color_space = SourceColors(picture.codedAs);
    info.input_components = ChannelCount(info.in_color_space);
    jpeg_set_defaults(&info);
    jpeg_set_colorspace(&info, picture.codedAs);
    jpeg_set_quality(&info, picture.quality, TRUE);
    info.restart_in_rows = picture.restartRows;
    info.optimize_coding = picture.isOptimized;
    if (picture.isProgressive)
        jpeg_simple_progression(&info);
    jpeg_start_compress(&info, TRUE);
    const size_t rowLength = size_t(picture.width) * size_t(info.input_components);
    for (size_t y = 0; y < size_t(picture.height); ++y) {
        JSAMPROW row = const_cast<JSAMPROW>(samples.data() + y * rowLength);
        jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    std::vector<uint8_t> bytes(data, data + size);
    std::free(data);
    return bytes;
}
