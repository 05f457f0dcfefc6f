#include "Hardware/H264SequenceSet.h"

#include <algorithm>

namespace Wendrix::Hardware {

using MfxHwH265Encode::BitstreamReader;

namespace {

// Names as in clause 7.3.2.1.1 of ITU-T H.264.

constexpr uint32_t kProfilesWithChromaFormat[] = {44,  83,  86,  100, 110, 118, 122,
                                                  128, 134, 135, 138, 139, 244};

void SkipScalingList(BitstreamReader& bits, int size) {
    int last = 8, next = 8;
    for (int i = 0; i < size && next != 0; ++i) {
        next = (last + bits.GetSE()) & 0xFF;
        last = next == 0 ? last : next;
    }
}

// Answers separate_colour_plane_flag.
bool SkipChromaFormat(BitstreamReader& bits) {
    constexpr uint32_t kFullChroma = 3;
    const uint32_t format = bits.GetUE();
    const bool hasColorPlanes = format == kFullChroma && bits.GetBit();
    bits.GetUE();  // bit_depth_luma_minus8
    bits.GetUE();  // bit_depth_chroma_minus8
    bits.GetBit(); // qpprime_y_zero_transform_bypass_flag
    if (bits.GetBit())
        for (int list = 0; list < (format == kFullChroma ? 12 : 8); ++list)
            if (bits.GetBit())
                SkipScalingList(bits, list < 6 ? 16 : 64);
    return hasColorPlanes;
}

void SkipPictureOrder(BitstreamReader& bits) {
    const uint32_t type = bits.GetUE();
    if (type == 0)
        bits.GetUE(); // log2_max_pic_order_cnt_lsb_minus4
    if (type != 1)
        return;
    bits.GetBit(); // delta_pic_order_always_zero_flag
    bits.GetSE();  // offset_for_non_ref_pic
    bits.GetSE();  // offset_for_top_to_bottom_field
    for (uint32_t left = bits.GetUE(); left > 0; --left)
        bits.GetSE(); // offset_for_ref_frame
}

} // namespace

H264SequenceSet ReadH264SequenceSet(BitstreamReader& bits) {
    H264SequenceSet set;
    const uint32_t profile = bits.GetBits(8);
    bits.GetBits(16); // constraints and level
    set.number = bits.GetUE();
    if (std::ranges::count(kProfilesWithChromaFormat, profile))
        set.hasColorPlanes = SkipChromaFormat(bits);
    set.frameNumberBits = bits.GetUE() + 4;
    SkipPictureOrder(bits);
    bits.GetUE();  // max_num_ref_frames
    bits.GetBit(); // gaps_in_frame_num_value_allowed_flag
    bits.GetUE();  // pic_width_in_mbs_minus1
    bits.GetUE();  // pic_height_in_map_units_minus1
    set.mayHaveFields = !bits.GetBit();
    if (set.mayHaveFields)
        bits.GetBit(); // mb_adaptive_frame_field_flag
    bits.GetBit();     // direct_8x8_inference_flag
    if (bits.GetBit())
        for (int side = 0; side < 4; ++side)
            bits.GetUE();
    return set;
}

} // namespace Wendrix::Hardware
