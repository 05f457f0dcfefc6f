#include "FullRecords.h"
#include "TracedUnits.h"
#include "UnitStream.h"

using namespace Wendrix::MfxHwH265Encode;

namespace {

// Those of two sub-layers, the first with a profile of its own. `set` is "vps" or "sps".
Elements LayerElements(const std::string& set, const LayerBlock& layers) {
    const SubLayerEntry &first = layers.subLayers[0], &second = layers.subLayers[1];
    const ProfileTierLevelEntry& general = layers.general;
    const ProfileTierLevelEntry& sub = first.profileTierLevel;
    return {
        {"general_profile_space", general.profile_space},
        {"general_tier_flag", general.tier_flag},
        {"general_profile_idc", general.profile_idc},
        {"general_profile_compatibility_flag", general.profile_compatibility_flags},
        {"general_progressive_source_flag", general.progressive_source_flag},
        {"general_interlaced_source_flag", general.interlaced_source_flag},
        {"general_non_packed_constraint_flag", general.non_packed_constraint_flag},
        {"general_frame_only_constraint_flag", general.frame_only_constraint_flag},
        {"general_level_idc", general.level_idc},
        {"sub_layer_profile_present_flag[0]", sub.sub_layer_profile_present_flag},
        {"sub_layer_level_present_flag[0]", sub.sub_layer_level_present_flag},
        {"sub_layer_profile_space[0]", sub.profile_space},
        {"sub_layer_tier_flag[0]", sub.tier_flag},
        {"sub_layer_profile_idc[0]", sub.profile_idc},
        {"sub_layer_profile_compatibility_flag[0]", sub.profile_compatibility_flags},
        {"sub_layer_progressive_source_flag[0]", sub.progressive_source_flag},
        {"sub_layer_interlaced_source_flag[0]", sub.interlaced_source_flag},
        {"sub_layer_non_packed_constraint_flag[0]", sub.non_packed_constraint_flag},
        {"sub_layer_frame_only_constraint_flag[0]", sub.frame_only_constraint_flag},
        {"sub_layer_level_idc[0]", sub.level_idc},
        {set + "_sub_layer_ordering_info_present_flag", 1},
        {set + "_max_dec_pic_buffering_minus1[0]", first.max_dec_pic_buffering_minus1},
        {set + "_max_num_reorder_pics[0]", first.max_num_reorder_pics},
        {set + "_max_latency_increase_plus1[0]", first.max_latency_increase_plus1},
        {set + "_max_dec_pic_buffering_minus1[1]", second.max_dec_pic_buffering_minus1},
        {set + "_max_num_reorder_pics[1]", second.max_num_reorder_pics},
        {set + "_max_latency_increase_plus1[1]", second.max_latency_increase_plus1},
    };
}

Elements ReferenceSetElements() {
    return {
        {"num_short_term_ref_pic_sets", 3},
        {"num_negative_pics", 2},
        {"num_positive_pics", 1},
        {"delta_poc_s0_minus1[0]", 0},
        {"used_by_curr_pic_s0_flag[0]", 1},
        {"delta_poc_s0_minus1[1]", 1},
        {"used_by_curr_pic_s0_flag[1]", 0},
        {"delta_poc_s1_minus1[0]", 1},
        {"used_by_curr_pic_s1_flag[0]", 1},
        // Two predicted sets
        {"inter_ref_pic_set_prediction_flag", 1},
        {"delta_rps_sign", 1},
        {"abs_delta_rps_minus1", 0},
        {"used_by_curr_pic_flag[0]", 1},
        {"used_by_curr_pic_flag[1]", 0},
        {"use_delta_flag[1]", 0},
        {"used_by_curr_pic_flag[2]", 1},
        {"used_by_curr_pic_flag[3]", 1},
        {"inter_ref_pic_set_prediction_flag'", 1},
        {"delta_rps_sign'", 0},
        {"abs_delta_rps_minus1'", 0},
        {"used_by_curr_pic_flag[0]'", 1},
        {"used_by_curr_pic_flag[1]'", 0},
        {"use_delta_flag[1]'", 1},
        {"used_by_curr_pic_flag[2]'", 1},
        {"used_by_curr_pic_flag[3]'", 1},
    };
}

Elements SequenceElements(const SPSRecord& sps) {
    return {
        ELEMENT(sps, sps_video_parameter_set_id),
        ELEMENT(sps, sps_max_sub_layers_minus1),
        ELEMENT(sps, sps_temporal_id_nesting_flag),
        ELEMENT(sps, sps_seq_parameter_set_id),
        ELEMENT(sps, chroma_format_idc),
        ELEMENT(sps, separate_colour_plane_flag),
        ELEMENT(sps, pic_width_in_luma_samples),
        ELEMENT(sps, pic_height_in_luma_samples),
        ELEMENT(sps, conformance_window_flag),
        ELEMENT(sps, conf_win_left_offset),
        ELEMENT(sps, conf_win_right_offset),
        ELEMENT(sps, conf_win_top_offset),
        ELEMENT(sps, conf_win_bottom_offset),
        ELEMENT(sps, bit_depth_luma_minus8),
        ELEMENT(sps, bit_depth_chroma_minus8),
        ELEMENT(sps, log2_max_pic_order_cnt_lsb_minus4),
        ELEMENT(sps, log2_min_luma_coding_block_size_minus3),
        ELEMENT(sps, log2_diff_max_min_luma_coding_block_size),
        ELEMENT(sps, log2_min_luma_transform_block_size_minus2),
        ELEMENT(sps, log2_diff_max_min_luma_transform_block_size),
        ELEMENT(sps, max_transform_hierarchy_depth_inter),
        ELEMENT(sps, max_transform_hierarchy_depth_intra),
        ELEMENT(sps, scaling_list_enabled_flag),
        ELEMENT(sps, amp_enabled_flag),
        ELEMENT(sps, sample_adaptive_offset_enabled_flag),
        ELEMENT(sps, pcm_enabled_flag),
        ELEMENT(sps, pcm_sample_bit_depth_luma_minus1),
        ELEMENT(sps, pcm_sample_bit_depth_chroma_minus1),
        ELEMENT(sps, log2_min_pcm_luma_coding_block_size_minus3),
        ELEMENT(sps, log2_diff_max_min_pcm_luma_coding_block_size),
        ELEMENT(sps, pcm_loop_filter_disabled_flag),
        ELEMENT(sps, long_term_ref_pics_present_flag),
        ELEMENT(sps, num_long_term_ref_pics_sps),
        ELEMENT(sps, lt_ref_pic_poc_lsb_sps[0]),
        ELEMENT(sps, lt_ref_pic_poc_lsb_sps[1]),
        ELEMENT(sps, used_by_curr_pic_lt_sps_flag[0]),
        ELEMENT(sps, used_by_curr_pic_lt_sps_flag[1]),
        ELEMENT(sps, sps_temporal_mvp_enabled_flag),
        ELEMENT(sps, strong_intra_smoothing_enabled_flag),
        ELEMENT(sps, vui_parameters_present_flag),
        {"sps_extension_present_flag", 0},
    };
}

Elements UsabilityElements(const VUIRecord& vui) {
    return {
        ELEMENT(vui, aspect_ratio_info_present_flag),
        ELEMENT(vui, aspect_ratio_idc),
        ELEMENT(vui, sar_width),
        ELEMENT(vui, sar_height),
        ELEMENT(vui, overscan_info_present_flag),
        ELEMENT(vui, overscan_appropriate_flag),
        ELEMENT(vui, video_signal_type_present_flag),
        ELEMENT(vui, video_format),
        ELEMENT(vui, video_full_range_flag),
        ELEMENT(vui, colour_description_present_flag),
        ELEMENT(vui, colour_primaries),
        ELEMENT(vui, transfer_characteristics),
        {"matrix_coefficients", vui.matrix_coeffs},
        ELEMENT(vui, chroma_loc_info_present_flag),
        ELEMENT(vui, chroma_sample_loc_type_top_field),
        ELEMENT(vui, chroma_sample_loc_type_bottom_field),
        ELEMENT(vui, neutral_chroma_indication_flag),
        ELEMENT(vui, field_seq_flag),
        ELEMENT(vui, frame_field_info_present_flag),
        ELEMENT(vui, default_display_window_flag),
        ELEMENT(vui, def_disp_win_left_offset),
        ELEMENT(vui, def_disp_win_right_offset),
        ELEMENT(vui, def_disp_win_top_offset),
        ELEMENT(vui, def_disp_win_bottom_offset),
        ELEMENT(vui, vui_timing_info_present_flag),
        ELEMENT(vui, vui_num_units_in_tick),
        ELEMENT(vui, vui_time_scale),
        ELEMENT(vui, vui_poc_proportional_to_timing_flag),
        ELEMENT(vui, vui_num_ticks_poc_diff_one_minus1),
        ELEMENT(vui, vui_hrd_parameters_present_flag),
        ELEMENT(vui, bitstream_restriction_flag),
        ELEMENT(vui, tiles_fixed_structure_flag),
        ELEMENT(vui, motion_vectors_over_pic_boundaries_flag),
        ELEMENT(vui, restricted_ref_pic_lists_flag),
        ELEMENT(vui, min_spatial_segmentation_idc),
        ELEMENT(vui, max_bytes_per_pic_denom),
        ELEMENT(vui, max_bits_per_min_cu_denom),
        ELEMENT(vui, log2_max_mv_length_horizontal),
        ELEMENT(vui, log2_max_mv_length_vertical),
    };
}

// Two buffers at a fixed picture rate, and one with low delay
Elements BufferElements(const HRDRecord& hrd) {
    const HRDSubLayerEntry& first = hrd.subLayers[0];
    const CPBEntry &cpb0 = first.cpbs[0], &cpb1 = first.cpbs[1], &cpb2 = hrd.subLayers[1].cpbs[0];
    return {
        ELEMENT(hrd, nal_hrd_parameters_present_flag),
        ELEMENT(hrd, vcl_hrd_parameters_present_flag),
        ELEMENT(hrd, sub_pic_hrd_params_present_flag),
        ELEMENT(hrd, tick_divisor_minus2),
        ELEMENT(hrd, du_cpb_removal_delay_increment_length_minus1),
        ELEMENT(hrd, sub_pic_cpb_params_in_pic_timing_sei_flag),
        ELEMENT(hrd, dpb_output_delay_du_length_minus1),
        ELEMENT(hrd, bit_rate_scale),
        ELEMENT(hrd, cpb_size_scale),
        ELEMENT(hrd, cpb_size_du_scale),
        ELEMENT(hrd, initial_cpb_removal_delay_length_minus1),
        ELEMENT(hrd, au_cpb_removal_delay_length_minus1),
        ELEMENT(hrd, dpb_output_delay_length_minus1),
        {"fixed_pic_rate_general_flag[0]", 1},
        {"elemental_duration_in_tc_minus1[0]", first.elemental_duration_in_tc_minus1},
        {"cpb_cnt_minus1[0]", 1},
        {"bit_rate_value_minus1[0]", cpb0.bit_rate_value_minus1},
        {"cpb_size_value_minus1[0]", cpb0.cpb_size_value_minus1},
        {"cpb_size_du_value_minus1[0]", cpb0.cpb_size_du_value_minus1},
        {"bit_rate_du_value_minus1[0]", cpb0.bit_rate_du_value_minus1},
        {"cbr_flag[0]", cpb0.cbr_flag},
        {"bit_rate_value_minus1[1]", cpb1.bit_rate_value_minus1},
        {"cpb_size_value_minus1[1]", cpb1.cpb_size_value_minus1},
        {"cpb_size_du_value_minus1[1]", cpb1.cpb_size_du_value_minus1},
        {"bit_rate_du_value_minus1[1]", cpb1.bit_rate_du_value_minus1},
        {"cbr_flag[1]", cpb1.cbr_flag},
        {"fixed_pic_rate_general_flag[1]", 0},
        {"fixed_pic_rate_within_cvs_flag[1]", 0},
        {"low_delay_hrd_flag[1]", 1},
        {"bit_rate_value_minus1[0]'", cpb2.bit_rate_value_minus1},
        {"cpb_size_value_minus1[0]'", cpb2.cpb_size_value_minus1},
        {"cpb_size_du_value_minus1[0]'", cpb2.cpb_size_du_value_minus1},
        {"bit_rate_du_value_minus1[0]'", cpb2.bit_rate_du_value_minus1},
        {"cbr_flag[0]'", cpb2.cbr_flag},
    };
}

Elements PictureElements(const PPSRecord& pps) {
    return {
        ELEMENT(pps, pps_pic_parameter_set_id),
        ELEMENT(pps, pps_seq_parameter_set_id),
        ELEMENT(pps, dependent_slice_segments_enabled_flag),
        ELEMENT(pps, output_flag_present_flag),
        ELEMENT(pps, num_extra_slice_header_bits),
        ELEMENT(pps, sign_data_hiding_enabled_flag),
        ELEMENT(pps, cabac_init_present_flag),
        ELEMENT(pps, num_ref_idx_l0_default_active_minus1),
        ELEMENT(pps, num_ref_idx_l1_default_active_minus1),
        ELEMENT(pps, init_qp_minus26),
        ELEMENT(pps, constrained_intra_pred_flag),
        ELEMENT(pps, transform_skip_enabled_flag),
        ELEMENT(pps, cu_qp_delta_enabled_flag),
        ELEMENT(pps, diff_cu_qp_delta_depth),
        ELEMENT(pps, pps_cb_qp_offset),
        ELEMENT(pps, pps_cr_qp_offset),
        ELEMENT(pps, pps_slice_chroma_qp_offsets_present_flag),
        ELEMENT(pps, weighted_pred_flag),
        ELEMENT(pps, weighted_bipred_flag),
        ELEMENT(pps, transquant_bypass_enabled_flag),
        ELEMENT(pps, tiles_enabled_flag),
        ELEMENT(pps, entropy_coding_sync_enabled_flag),
        ELEMENT(pps, num_tile_columns_minus1),
        ELEMENT(pps, num_tile_rows_minus1),
        ELEMENT(pps, uniform_spacing_flag),
        {"column_width_minus1[0]", 4},
        {"column_width_minus1[1]", 0},
        {"row_height_minus1[0]", 2},
        ELEMENT(pps, loop_filter_across_tiles_enabled_flag),
        ELEMENT(pps, pps_loop_filter_across_slices_enabled_flag),
        ELEMENT(pps, deblocking_filter_control_present_flag),
        ELEMENT(pps, deblocking_filter_override_enabled_flag),
        ELEMENT(pps, pps_deblocking_filter_disabled_flag),
        ELEMENT(pps, pps_beta_offset_div2),
        ELEMENT(pps, pps_tc_offset_div2),
        ELEMENT(pps, pps_scaling_list_data_present_flag),
        ELEMENT(pps, lists_modification_present_flag),
        ELEMENT(pps, log2_parallel_merge_level_minus2),
        ELEMENT(pps, slice_segment_header_extension_present_flag),
        {"pps_extension_present_flag", 0},
    };
}

} // namespace

TEST(HeaderPacker, FFmpegReadsParameterSetsWithEveryPart) {
    const VPSRecord vps = MakeFullVPS();
    const SPSRecord sps = MakeFullSPS();
    const PPSRecord pps = MakeFullPPS();
    UnitStream stream;
    stream.AddParameterSets(vps, sps, pps);
    stream.AddSlice(kIDRWithLeadingPictures, sps, pps,
                    {.slice_pic_parameter_set_id = 33,
                     .slice_type = kSliceI,
                     .first_slice_segment_in_pic_flag = 1});

    const std::vector<Elements> units = TraceUnits(stream.Contents());
    ASSERT_EQ(units.size(), 4);
    ExpectElements(units[0], Join(HeaderElements(kVPSUnit), LayerElements("vps", vps.layers),
                                  Elements{ELEMENT(vps, vps_video_parameter_set_id),
                                           ELEMENT(vps, vps_max_layers_minus1),
                                           ELEMENT(vps, vps_max_sub_layers_minus1),
                                           ELEMENT(vps, vps_temporal_id_nesting_flag),
                                           ELEMENT(vps, vps_max_layer_id),
                                           ELEMENT(vps, vps_num_layer_sets_minus1),
                                           ELEMENT(vps, vps_timing_info_present_flag),
                                           ELEMENT(vps, vps_num_units_in_tick),
                                           ELEMENT(vps, vps_time_scale),
                                           ELEMENT(vps, vps_poc_proportional_to_timing_flag),
                                           ELEMENT(vps, vps_num_ticks_poc_diff_one_minus1),
                                           ELEMENT(vps, vps_num_hrd_parameters),
                                           {"vps_base_layer_internal_flag", 1},
                                           {"vps_base_layer_available_flag", 1},
                                           {"vps_extension_flag", 0}}));
    ExpectElements(units[1], Join(HeaderElements(kSPSUnit), LayerElements("sps", sps.layers),
                                  SequenceElements(sps), ReferenceSetElements(),
                                  UsabilityElements(sps.vui), BufferElements(sps.vui.hrd)));
    ExpectElements(units[2], Join(HeaderElements(kPPSUnit), PictureElements(pps)));
}

TEST(HeaderPacker, StartCodesAndDelimiters) {
    HeaderPacker packer;
    for (uint8_t type = 0; type < 3; ++type)
        EXPECT_EQ(Bytes(packer.accessUnitDelimiters[type], packer.accessUnitDelimiters[type] + 7),
                  (Bytes{0, 0, 0, 1, 0x46, 1, uint8_t(type << 5 | 0x10)}));
    HeaderPacker::PackNALUHeader(packer.workWriter, {0, 1, 0, 1});
    HeaderPacker::PackNALUHeader(packer.workWriter, {1, 1, 33, 2});
    EXPECT_EQ(Bytes(packer.workBuffer, packer.workWriter.current),
              (Bytes{0, 0, 1, 2, 1, 0, 0, 0, 1, 3, 0x0A}));
}
