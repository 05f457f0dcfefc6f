#include "ReferenceDecoder.h"

#include <cstdio>
#include <stdexcept>

#include <jpeglib.h>

namespace {

// An exception is the simplest way out of the C library, which must not go on after an error.
[[noreturn]] void Throw(j_common_ptr common) {
    char text[JMSG_LENGTH_MAX];
    common->err->format_message(common, text);
    jpeg_destroy(common);
    throw std::runtime_error(text);
}

class Decompressor {
public:
    explicit Decompressor(const Bytes& stream) {
        info.err = jpeg_std_error(&mErrors);
        mErrors.error_exit = Throw;
        mErrors.output_message = [](j_common_ptr) {};
        jpeg_create_decompress(&info);
        jpeg_mem_src(&info, stream.data(), stream.size());
        jpeg_read_header(&info, TRUE);
    }
    ~Decompressor() { jpeg_destroy_decompress(&info); }
    Decompressor(const Decompressor&) = delete;
    Decompressor& operator=(const Decompressor&) = delete;

    jpeg_decompress_struct info = {};

private:
    jpeg_error_mgr mErrors = {};
};

} // namespace

Picture DecodeReference(const Bytes& stream, ReferenceColors colors, int eighths) {
    Decompressor decompressor(stream);
    jpeg_decompress_struct& info = decompressor.info;
    info.dct_method = JDCT_ISLOW;
    info.do_fancy_upsampling = FALSE;
    info.scale_num = unsigned(eighths);
    info.scale_denom = 8;
    if (colors == ReferenceColors::StoredAsYCCK) {
        info.jpeg_color_space = JCS_YCCK;
        info.out_color_space = JCS_CMYK;
    }
    if (colors == ReferenceColors::AsCoded)
        info.out_color_space = info.jpeg_color_space;
    jpeg_start_decompress(&info);
    Picture image = {info.output_width, info.output_height, uint32_t(info.output_components), {}};
    const size_t rowLength = size_t{image.width} * image.channels;
    image.samples.resize(rowLength * image.height);
    while (info.output_scanline < info.output_height) {
        JSAMPROW row = image.samples.data() + info.output_scanline * rowLength;
        jpeg_read_scanlines(&info, &row, 1);
    }
    jpeg_finish_decompress(&info);
    return image;
}

ReferenceCoefficients ReadReferenceCoefficients(const Bytes& stream) {
    Decompressor decompressor(stream);
    jpeg_decompress_struct& info = decompressor.info;
    jvirt_barray_ptr* arrays = jpeg_read_coefficients(&info);
    ReferenceCoefficients coefficients;
    for (int c = 0; c < info.num_components; ++c) {
        const jpeg_component_info& component = info.comp_info[c];
        const auto roundUp = [](uint32_t value, int factor) {
            const uint32_t unit = uint32_t(factor);
            return (value + unit - 1) / unit * unit;
        };
        ReferenceCoefficients::Component out = {
            roundUp(component.width_in_blocks, component.h_samp_factor),
            roundUp(component.height_in_blocks, component.v_samp_factor),
            component.width_in_blocks,
            component.height_in_blocks,
            {}};
        for (uint32_t row = 0; row < out.blockRows; ++row) {
            JBLOCKARRAY blocks = info.mem->access_virt_barray(reinterpret_cast<j_common_ptr>(&info),
                                                              arrays[c], row, 1, FALSE);
            const int16_t* first = blocks[0][0];
            out.blocks.insert(out.blocks.end(), first, first + size_t{out.blocksPerRow} * 64);
        }
        coefficients.components.push_back(std::move(out));
    }
    jpeg_finish_decompress(&info);
    coefficients.warnings = info.err->num_warnings;
    return coefficients;
}
