/*
 * Fills a VUIRecord from the bits of a sequence, in the same field order that
 * VideoUsabilityPacker.cpp writes. ReadVUIParameters runs the groups one after another on a single
 * reader, so a field too many or too few shifts everything behind it. Flags decide which fields
 * are present; absent ones keep the value the caller's record came with, so it should arrive with
 * its defaults. Buffer parameters are reached only through the timing group, and their sub-layer
 * count comes from the caller.
 */
#include "HEVCHeaders/VideoUsabilityReader.h"

#include "HEVCHeaders/CheckedSyntax.h"

namespace Wendrix::MfxHwH265Encode {
namespace {

constexpr uint8_t kExtendedSAR = 255;

void ReadSampleDescription(BitstreamReader& reader, VUIRecord& vui) {
    vui.aspect_ratio_info_present_flag = reader.GetBit();
    if (vui.aspect_ratio_info_present_flag) {
        vui.aspect_ratio_idc = uint8_t(reader.GetBits(8));
        if (vui.aspect_ratio_idc == kExtendedSAR) {
            vui.sar_width = uint16_t(reader.GetBits(16));
            vui.sar_height = uint16_t(reader.GetBits(16));
        }
    }
    vui.overscan_info_present_flag = reader.GetBit();
    if (vui.overscan_info_present_flag)
        vui.overscan_appropriate_flag = reader.GetBit();
    vui.video_signal_type_present_flag = reader.GetBit();
    if (vui.video_signal_type_present_flag) {
        vui.video_format = reader.GetBits(3);
        vui.video_full_range_flag = reader.GetBit();
        vui.colour_description_present_flag = reader.GetBit();
        if (vui.colour_description_present_flag) {
            vui.colour_primaries = uint8_t(reader.GetBits(8));
            vui.transfer_characteristics = uint8_t(reader.GetBits(8));
            vui.matrix_coeffs = uint8_t(reader.GetBits(8));
        }
    }
    vui.chroma_loc_info_present_flag = reader.GetBit();
    if (vui.chroma_loc_info_present_flag) {
        // The two-argument GetUE takes the largest value allowed, here 5, where reader.GetUE()
        // takes what is coded.
        vui.chroma_sample_loc_type_top_field = GetUE(reader, 5);
        vui.chroma_sample_loc_type_bottom_field = GetUE(reader, 5);
    }
}

void ReadDisplayWindow(BitstreamReader& reader, VUIRecord& vui) {
    vui.default_display_window_flag = reader.GetBit();
    if (vui.default_display_window_flag) {
        // Which offsets fit depends on the picture size, which isn't known here, so they are read
        // without a limit.
        vui.def_disp_win_left_offset = reader.GetUE();
        vui.def_disp_win_right_offset = reader.GetUE();
        vui.def_disp_win_top_offset = reader.GetUE();
        vui.def_disp_win_bottom_offset = reader.GetUE();
    }
}

void ReadCommonHRD(BitstreamReader& reader, HRDRecord& hrd) {
    hrd.nal_hrd_parameters_present_flag = reader.GetBit();
    hrd.vcl_hrd_parameters_present_flag = reader.GetBit();
    // Without either kind of parameters the common part ends here. sub_pic_hrd_params_present_flag
    // then isn't touched, and ReadHRDParameters doesn't call ReadBuffers either.
    if (!hrd.nal_hrd_parameters_present_flag && !hrd.vcl_hrd_parameters_present_flag)
        return;
    hrd.sub_pic_hrd_params_present_flag = reader.GetBit();
    if (hrd.sub_pic_hrd_params_present_flag) {
        hrd.tick_divisor_minus2 = reader.GetBits(8);
        hrd.du_cpb_removal_delay_increment_length_minus1 = reader.GetBits(5);
        hrd.sub_pic_cpb_params_in_pic_timing_sei_flag = reader.GetBit();
        hrd.dpb_output_delay_du_length_minus1 = reader.GetBits(5);
    }
    hrd.bit_rate_scale = reader.GetBits(4);
    hrd.cpb_size_scale = reader.GetBits(4);
    if (hrd.sub_pic_hrd_params_present_flag)
        hrd.cpb_size_du_scale = reader.GetBits(4);
    hrd.initial_cpb_removal_delay_length_minus1 = reader.GetBits(5);
    hrd.au_cpb_removal_delay_length_minus1 = reader.GetBits(5);
    hrd.dpb_output_delay_length_minus1 = reader.GetBits(5);
}

void ReadBuffers(BitstreamReader& reader, HRDSubLayerEntry& subLayer, bool hasSubPictures) {
    // At most 32 rounds when the count was read, since ReadHRDParameters limits it to 31. After a
    // low delay flag of 1 it isn't read, and the count is the one already in the record.
    for (int j = 0; j <= subLayer.cpb_cnt_minus1; ++j) {
        CPBEntry& cpb = subLayer.cpbs[j];
        cpb.bit_rate_value_minus1 = reader.GetUE();
        cpb.cpb_size_value_minus1 = reader.GetUE();
        if (hasSubPictures) {
            cpb.cpb_size_du_value_minus1 = reader.GetUE();
            cpb.bit_rate_du_value_minus1 = reader.GetUE();
        }
        cpb.cbr_flag = reader.GetBit();
    }
}

// The common part is always read, matching PackTiming, which passes true for it. The caller must
// keep maxNumSubLayersMinus1 within the entries of hrd.subLayers, as the loop indexes them with it
// directly.
void ReadHRDParameters(BitstreamReader& reader, HRDRecord& hrd, uint32_t maxNumSubLayersMinus1) {
    ReadCommonHRD(reader, hrd);
    for (uint32_t i = 0; i <= maxNumSubLayersMinus1; ++i) {
        HRDSubLayerEntry& subLayer = hrd.subLayers[i];
        subLayer.fixed_pic_rate_general_flag = reader.GetBit();
        if (!subLayer.fixed_pic_rate_general_flag)
            subLayer.fixed_pic_rate_within_cvs_flag = reader.GetBit();
        // A general fixed rate means the second flag was not in the stream and still holds its old
        // value, so both have to be tested.
        if (subLayer.fixed_pic_rate_general_flag || subLayer.fixed_pic_rate_within_cvs_flag)
            subLayer.elemental_duration_in_tc_minus1 = GetUE(reader, 2047);
        else
            subLayer.low_delay_hrd_flag = reader.GetBit();
        if (!subLayer.low_delay_hrd_flag)
            subLayer.cpb_cnt_minus1 = GetUE(reader, 31);
        if (hrd.nal_hrd_parameters_present_flag)
            ReadBuffers(reader, subLayer, hrd.sub_pic_hrd_params_present_flag);
        // VCL buffers would stand here, after the NAL ones. They aren't read, so a sequence that
        // has them must stop at this point rather than have its next bits taken for the following
        // sub-layer.
        Support(!hrd.vcl_hrd_parameters_present_flag);
    }
}

void ReadTiming(BitstreamReader& reader, VUIRecord& vui, uint32_t maxSubLayersMinus1) {
    vui.vui_timing_info_present_flag = reader.GetBit();
    if (!vui.vui_timing_info_present_flag)
        return;
    vui.vui_num_units_in_tick = reader.GetBits(32);
    vui.vui_time_scale = reader.GetBits(32);
    vui.vui_poc_proportional_to_timing_flag = reader.GetBit();
    if (vui.vui_poc_proportional_to_timing_flag)
        vui.vui_num_ticks_poc_diff_one_minus1 = reader.GetUE();
    vui.vui_hrd_parameters_present_flag = reader.GetBit();
    if (vui.vui_hrd_parameters_present_flag)
        ReadHRDParameters(reader, vui.hrd, maxSubLayersMinus1);
}

void ReadRestrictions(BitstreamReader& reader, VUIRecord& vui) {
    vui.bitstream_restriction_flag = reader.GetBit();
    if (!vui.bitstream_restriction_flag)
        return;
    vui.tiles_fixed_structure_flag = reader.GetBit();
    vui.motion_vectors_over_pic_boundaries_flag = reader.GetBit();
    vui.restricted_ref_pic_lists_flag = reader.GetBit();
    vui.min_spatial_segmentation_idc = GetUE(reader, 4095);
    vui.max_bytes_per_pic_denom = GetUE(reader, 16);
    vui.max_bits_per_min_cu_denom = GetUE(reader, 16);
    vui.log2_max_mv_length_horizontal = GetUE(reader, 16);
    // The vertical limit is one lower than the horizontal: 15 against 16.
    vui.log2_max_mv_length_vertical = GetUE(reader, 15);
}

} // namespace

void ReadVUIParameters(BitstreamReader& reader, VUIRecord& vui,
                       uint32_t sps_max_sub_layers_minus1) {
    ReadSampleDescription(reader, vui);
    vui.neutral_chroma_indication_flag = reader.GetBit();
    vui.field_seq_flag = reader.GetBit();
    vui.frame_field_info_present_flag = reader.GetBit();
    ReadDisplayWindow(reader, vui);
    ReadTiming(reader, vui, sps_max_sub_layers_minus1);
    ReadRestrictions(reader, vui);
}

} // namespace Wendrix::MfxHwH265Encode
