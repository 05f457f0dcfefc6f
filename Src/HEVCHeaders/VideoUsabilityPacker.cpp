// What sequences say about display, timing and buffers, and the messages whose fields depend on it.
#include "HEVCHeaders/HeaderPacker.h"

namespace Wendrix::MfxHwH265Encode {
namespace {

// Only this value of aspect_ratio_idc has a width and a height after it; with other values
// sar_width and sar_height stay out of the stream, whatever the record holds.
constexpr uint8_t kExtendedSAR = 255;

// The flags go out even when they are 0, since a reader decides by them which fields follow. A
// field whose flag is 0 takes no bits, so the tests here must match those in ReadSampleDescription
// one for one.
void PackSampleDescription(BitstreamWriter& writer, const VUIRecord& vui) {
    writer.PutBit(vui.aspect_ratio_info_present_flag);
    if (vui.aspect_ratio_info_present_flag) {
        writer.PutBits(8, vui.aspect_ratio_idc);
        if (vui.aspect_ratio_idc == kExtendedSAR) {
            writer.PutBits(16, vui.sar_width);
            writer.PutBits(16, vui.sar_height);
        }
    }
    writer.PutBit(vui.overscan_info_present_flag);
    if (vui.overscan_info_present_flag)
        writer.PutBit(vui.overscan_appropriate_flag);
    writer.PutBit(vui.video_signal_type_present_flag);
    if (vui.video_signal_type_present_flag) {
        writer.PutBits(3, vui.video_format);
        writer.PutBit(vui.video_full_range_flag);
        writer.PutBit(vui.colour_description_present_flag);
        if (vui.colour_description_present_flag) {
            writer.PutBits(8, vui.colour_primaries);
            writer.PutBits(8, vui.transfer_characteristics);
            writer.PutBits(8, vui.matrix_coeffs);
        }
    }
    writer.PutBit(vui.chroma_loc_info_present_flag);
    if (vui.chroma_loc_info_present_flag) {
        writer.PutUE(vui.chroma_sample_loc_type_top_field);
        writer.PutUE(vui.chroma_sample_loc_type_bottom_field);
    }
}

void PackDisplayWindow(BitstreamWriter& writer, const VUIRecord& vui) {
    writer.PutBit(vui.default_display_window_flag);
    if (vui.default_display_window_flag) {
        writer.PutUE(vui.def_disp_win_left_offset);
        writer.PutUE(vui.def_disp_win_right_offset);
        writer.PutUE(vui.def_disp_win_top_offset);
        writer.PutUE(vui.def_disp_win_bottom_offset);
    }
}

void PackTiming(BitstreamWriter& writer, const VUIRecord& vui, uint16_t maxSubLayersMinus1) {
    writer.PutBit(vui.vui_timing_info_present_flag);
    if (!vui.vui_timing_info_present_flag)
        return;
    writer.PutBits(32, vui.vui_num_units_in_tick);
    writer.PutBits(32, vui.vui_time_scale);
    writer.PutBit(vui.vui_poc_proportional_to_timing_flag);
    if (vui.vui_poc_proportional_to_timing_flag)
        writer.PutUE(vui.vui_num_ticks_poc_diff_one_minus1);
    writer.PutBit(vui.vui_hrd_parameters_present_flag);
    if (vui.vui_hrd_parameters_present_flag)
        HeaderPacker::PackHRDParameters(writer, vui.hrd, true, maxSubLayersMinus1);
}

void PackRestrictions(BitstreamWriter& writer, const VUIRecord& vui) {
    writer.PutBit(vui.bitstream_restriction_flag);
    if (!vui.bitstream_restriction_flag)
        return;
    writer.PutBit(vui.tiles_fixed_structure_flag);
    writer.PutBit(vui.motion_vectors_over_pic_boundaries_flag);
    writer.PutBit(vui.restricted_ref_pic_lists_flag);
    writer.PutUE(vui.min_spatial_segmentation_idc);
    writer.PutUE(vui.max_bytes_per_pic_denom);
    writer.PutUE(vui.max_bits_per_min_cu_denom);
    writer.PutUE(vui.log2_max_mv_length_horizontal);
    writer.PutUE(vui.log2_max_mv_length_vertical);
}

void PackCommonHRD(BitstreamWriter& writer, const HRDRecord& hrd) {
    writer.PutBit(hrd.nal_hrd_parameters_present_flag);
    writer.PutBit(hrd.vcl_hrd_parameters_present_flag);
    if (!hrd.nal_hrd_parameters_present_flag && !hrd.vcl_hrd_parameters_present_flag)
        return;
    writer.PutBit(hrd.sub_pic_hrd_params_present_flag);
    if (hrd.sub_pic_hrd_params_present_flag) {
        writer.PutBits(8, hrd.tick_divisor_minus2);
        writer.PutBits(5, hrd.du_cpb_removal_delay_increment_length_minus1);
        writer.PutBit(hrd.sub_pic_cpb_params_in_pic_timing_sei_flag);
        writer.PutBits(5, hrd.dpb_output_delay_du_length_minus1);
    }
    writer.PutBits(4, hrd.bit_rate_scale);
    writer.PutBits(4, hrd.cpb_size_scale);
    // The syntax puts this scale after the two general ones, apart from the other sub-picture
    // fields, so the flag is tested again.
    if (hrd.sub_pic_hrd_params_present_flag)
        writer.PutBits(4, hrd.cpb_size_du_scale);
    writer.PutBits(5, hrd.initial_cpb_removal_delay_length_minus1);
    writer.PutBits(5, hrd.au_cpb_removal_delay_length_minus1);
    writer.PutBits(5, hrd.dpb_output_delay_length_minus1);
}

// Writes cpb_cnt_minus1 + 1 buffers: 0 gives one and 31 gives 32. hasSubPictures must be the flag
// written in the common part, as it tells a reader how many values each buffer has.
void PackBuffers(BitstreamWriter& writer, const HRDSubLayerEntry& subLayer, bool hasSubPictures) {
    for (int j = 0; j <= subLayer.cpb_cnt_minus1; ++j) {
        const CPBEntry& cpb = subLayer.cpbs[j];
        writer.PutUE(cpb.bit_rate_value_minus1);
        writer.PutUE(cpb.cpb_size_value_minus1);
        if (hasSubPictures) {
            // Here the size comes before the bit rate, the other way round from the pair above.
            writer.PutUE(cpb.cpb_size_du_value_minus1);
            writer.PutUE(cpb.bit_rate_du_value_minus1);
        }
        writer.PutBit(cpb.cbr_flag);
    }
}

// NAL and VCL entries share one layout and one count, that of the first sub-layer, so entries must
// hold subLayers[0].cpb_cnt_minus1 + 1 elements.
void PackInitialDelays(BitstreamWriter& writer, const HRDRecord& hrd, bool hasAlternatives,
                       const BufferingPeriodCPBEntry* entries) {
    // The sequence sets the width of these fields: a stored 23 means 24 bits each, and the
    // five-bit field allows 1 to 32.
    const uint32_t length = hrd.initial_cpb_removal_delay_length_minus1 + 1;
    for (int i = 0; i <= hrd.subLayers[0].cpb_cnt_minus1; ++i) {
        writer.PutBits(length, entries[i].initial_cpb_removal_delay);
        writer.PutBits(length, entries[i].initial_cpb_removal_offset);
        if (hasAlternatives) {
            writer.PutBits(length, entries[i].initial_alt_cpb_removal_delay);
            writer.PutBits(length, entries[i].initial_alt_cpb_removal_offset);
        }
    }
}

} // namespace

// The groups go out in the fixed order of the syntax. The sub-layer count isn't written here: it
// only passes through PackTiming to the buffer parameters and must equal the one a reader has from
// the sequence.
void HeaderPacker::PackVUIParameters(BitstreamWriter& writer, const VUIRecord& vui,
                                     uint16_t sps_max_sub_layers_minus1) {
    PackSampleDescription(writer, vui);
    writer.PutBit(vui.neutral_chroma_indication_flag);
    writer.PutBit(vui.field_seq_flag);
    writer.PutBit(vui.frame_field_info_present_flag);
    PackDisplayWindow(writer, vui);
    PackTiming(writer, vui, sps_max_sub_layers_minus1);
    PackRestrictions(writer, vui);
}

void HeaderPacker::PackHRDParameters(BitstreamWriter& writer, const HRDRecord& hrd,
                                     bool commonInfPresentFlag, uint16_t maxNumSubLayersMinus1) {
    // Even when the common part is left out, the loop below takes the NAL and sub-picture flags
    // from hrd, so they must agree with what a reader already knows.
    if (commonInfPresentFlag)
        PackCommonHRD(writer, hrd);
    for (int i = 0; i <= maxNumSubLayersMinus1; ++i) {
        const HRDSubLayerEntry& subLayer = hrd.subLayers[i];
        writer.PutBit(subLayer.fixed_pic_rate_general_flag);
        if (!subLayer.fixed_pic_rate_general_flag)
            writer.PutBit(subLayer.fixed_pic_rate_within_cvs_flag);
        // A general fixed rate implies one within the sequence, so fixed_pic_rate_within_cvs_flag
        // isn't written then, and both cases lead to the duration.
        if (subLayer.fixed_pic_rate_general_flag || subLayer.fixed_pic_rate_within_cvs_flag)
            writer.PutUE(subLayer.elemental_duration_in_tc_minus1);
        else
            writer.PutBit(subLayer.low_delay_hrd_flag);
        // low_delay_hrd_flag is tested even if the branch above didn't write it. A record with a
        // fixed rate must hold 0 there, or the count a reader expects is missing. With the flag at
        // 1, cpb_cnt_minus1 must be 0, as PackBuffers still loops over it.
        if (!subLayer.low_delay_hrd_flag)
            writer.PutUE(subLayer.cpb_cnt_minus1);
        if (hrd.nal_hrd_parameters_present_flag)
            PackBuffers(writer, subLayer, hrd.sub_pic_hrd_params_present_flag);
    }
}

// The field widths come from vui.hrd, without a look at vui_hrd_parameters_present_flag; they must
// be those the sequence announced, or a reader splits the message at other places.
void HeaderPacker::PackBufferingPeriodSEI(BitstreamWriter& writer, const VUIRecord& vui,
                                          const BufferingPeriodRecord& bp) {
    const HRDRecord& hrd = vui.hrd;
    writer.PutUE(bp.bp_seq_parameter_set_id);
    if (!hrd.sub_pic_hrd_params_present_flag)
        writer.PutBit(bp.irap_cpb_params_present_flag);
    // With sub-picture parameters this flag isn't written but still tested, so it has to be 0 in
    // the record.
    if (bp.irap_cpb_params_present_flag) {
        writer.PutBits(hrd.au_cpb_removal_delay_length_minus1 + 1, bp.cpb_delay_offset);
        writer.PutBits(hrd.dpb_output_delay_length_minus1 + 1, bp.dpb_delay_offset);
    }
    writer.PutBit(bp.concatenation_flag);
    writer.PutBits(hrd.au_cpb_removal_delay_length_minus1 + 1,
                   bp.au_cpb_removal_delay_delta_minus1);
    const bool hasAlternatives =
        hrd.sub_pic_hrd_params_present_flag || bp.irap_cpb_params_present_flag;
    if (hrd.nal_hrd_parameters_present_flag)
        PackInitialDelays(writer, hrd, hasAlternatives, bp.nal);
    if (hrd.vcl_hrd_parameters_present_flag)
        PackInitialDelays(writer, hrd, hasAlternatives, bp.vcl);
    writer.PutStopBitAndAlign(true);
}

void HeaderPacker::PackPicTimingSEI(BitstreamWriter& writer, const VUIRecord& vui,
                                    const PicTimingRecord& pt) {
    const HRDRecord& hrd = vui.hrd;
    if (vui.frame_field_info_present_flag) {
        writer.PutBits(4, pt.pic_struct);
        writer.PutBits(2, pt.source_scan_type);
        writer.PutBit(pt.duplicate_flag);
    }
    // Either kind of buffer parameters brings both delays. With stored lengths of 23 and 4 they
    // take 24 + 5 = 29 bits.
    if (hrd.nal_hrd_parameters_present_flag || hrd.vcl_hrd_parameters_present_flag) {
        writer.PutBits(hrd.au_cpb_removal_delay_length_minus1 + 1, pt.au_cpb_removal_delay_minus1);
        writer.PutBits(hrd.dpb_output_delay_length_minus1 + 1, pt.pic_dpb_output_delay);
    }
    writer.PutStopBitAndAlign(true);
}

} // namespace Wendrix::MfxHwH265Encode
