#include "ReferenceEncoder.h"

#include "Syntax/Zigzag.h"

#include <cstdio>
#include <cstdlib>

#include <jpeglib.h>

namespace {

class Compressor {
public:
    Compressor(const Picture& picture, J_COLOR_SPACE colors) {
        info.err = jpeg_std_error(&mErrors);
        jpeg_create_compress(&info);
        jpeg_mem_dest(&info, &mData, &mSize);
        info.image_width = picture.width;
        info.image_height = picture.height;
        info.input_components = int(picture.channels);
        info.in_color_space = colors;
        jpeg_set_defaults(&info);
    }
    ~Compressor() {
        jpeg_destroy_compress(&info);
        std::free(mData);
    }
    Compressor(const Compressor&) = delete;
    Compressor& operator=(const Compressor&) = delete;

    Bytes Write(const Picture& picture) {
        jpeg_start_compress(&info, TRUE);
        const size_t rowLength = size_t{picture.width} * picture.channels;
        for (size_t y = 0; y < picture.height; ++y) {
            JSAMPROW row = const_cast<JSAMPROW>(picture.samples.data() + y * rowLength);
            jpeg_write_scanlines(&info, &row, 1);
        }
        jpeg_finish_compress(&info);
        return {mData, mData + mSize};
    }

    jpeg_compress_struct info = {};

private:
    jpeg_error_mgr mErrors = {};
    unsigned char* mData = nullptr;
    unsigned long mSize = 0;
};

} // namespace

Bytes EncodeReference(const Picture& picture, const ReferenceEncoding& encoding) {
    Compressor compressor(picture, picture.channels == 1 ? JCS_GRAYSCALE : JCS_RGB);
    jpeg_compress_struct& info = compressor.info;
    jpeg_set_quality(&info, encoding.quality, TRUE);
    info.optimize_coding = encoding.isOptimized;
    info.dct_method = JDCT_ISLOW;
    if (encoding.isProgressive)
        jpeg_simple_progression(&info);
    for (size_t c = 0; c < encoding.components.size(); ++c) {
        const ReferenceEncoding::Component& component = encoding.components[c];
        info.comp_info[c].h_samp_factor = component.horizontal;
        info.comp_info[c].v_samp_factor = component.vertical;
        if (component.table.empty())
            continue;
        unsigned int values[64]; // in natural order
        for (size_t k = 0; k < 64; ++k)
            values[JexJPEG::Impl::kZigzagToNatural[k]] = component.table[k];
        jpeg_add_quant_table(&info, int(c), values, 100, TRUE);
        info.comp_info[c].quant_tbl_no = int(c);
    }
    return compressor.Write(picture);
}

Bytes EncodeReference(RareFormat format, uint32_t width, uint32_t height) {
    const bool isYCCK = format == RareFormat::YCCK;
    Picture picture = {width, height, isYCCK ? 4u : 2u, {}};
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x)
            for (uint32_t c = 0; c < picture.channels; ++c)
                picture.samples.push_back(uint8_t(60 + 3 * x / (c + 1) + y * (c + 1)));
    Compressor compressor(picture, isYCCK ? JCS_CMYK : JCS_UNKNOWN);
    jpeg_set_colorspace(&compressor.info, isYCCK ? JCS_YCCK : JCS_UNKNOWN);
    return compressor.Write(picture);
}
