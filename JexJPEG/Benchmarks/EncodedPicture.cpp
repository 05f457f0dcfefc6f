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

void FillRow(int y, int channels, std::minstd_rand& random, std::vector<uint8_t>& row) {
    for (size_t i = 0; i < row.size(); ++i) {
        const int x = int(i) / channels, channel = int(i) % channels;
        const double wave = 50 * std::sin(x * 0.02 + y * 0.013);
        const double edge = (x / 61 + y / 47) % 4 == 0 ? 40 : 0;
        const double noise = double(random() % 13) - 6;
        row[i] = uint8_t(100 + wave + edge * (channel + 1) / 3 + noise);
    }
}

} // namespace

std::vector<uint8_t> Encode(const EncodedPicture& picture) {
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
    info.input_components = info.in_color_space == JCS_CMYK        ? 4
                            : info.in_color_space == JCS_GRAYSCALE ? 1
                                                                   : 3;
    jpeg_set_defaults(&info);
    jpeg_set_colorspace(&info, picture.codedAs);
    jpeg_set_quality(&info, picture.quality, TRUE);
    info.restart_in_rows = picture.restartRows;
    if (picture.isProgressive)
        jpeg_simple_progression(&info);
    jpeg_start_compress(&info, TRUE);
    std::minstd_rand random(1);
    std::vector<uint8_t> row(size_t(picture.width) * size_t(info.input_components));
    for (int y = 0; y < picture.height; ++y) {
        FillRow(y, info.input_components, random, row);
        JSAMPROW rows = row.data();
        jpeg_write_scanlines(&info, &rows, 1);
    }
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    std::vector<uint8_t> bytes(data, data + size);
    std::free(data);
    return bytes;
}
