// The headers of an HEVC stream, one record each. Fields are the syntax elements of ITU-T H.265,
// stored as they are coded.
//
// Bit fields stand from the lowest bit up, and `: 0` ends their storage unit. An element that isn't
// coded counts as 0: clear a record before you fill it.
#pragma once

#include <cstdint>

namespace Wendrix::MfxHwH265Encode {

// What nal_unit_type says, as far as headers depend on it
enum NALUnitType : uint8_t {
    // The range from 16 to 23 holds all pictures at which decoding can start, with reserved types
    // at its upper end, so two comparisons are enough.
    kFirstIRAPUnit = 16,
    // Slices of the two IDR types code neither a picture order count nor reference sets.
    kIDRWithLeadingPictures = 19,
    kIDRWithoutLeadingPictures = 20,
    kLastIRAPUnit = 23,
    kVPSUnit = 32,
    kSPSUnit = 33,
    kPPSUnit = 34,
    kAUDUnit = 35,
    kPrefixSEIUnit = 39,
};

enum SliceType : uint8_t { kSliceB, kSliceP, kSliceI };

// The fields fill 16 bits like the header in the stream, but the flag isn't coded there and bit
// fields start at the lowest bit. Convert it field by field, not by copying bytes.
struct NALUnitHeaderWord {
    uint16_t longStartCode : 1; // a zero byte stands before the start code, whatever the type
    uint16_t nal_unit_type : 6;
    uint16_t nuh_layer_id : 6;
    // Clearing leaves 0, which the standard forbids. The lowest temporal layer is 1.
    uint16_t nuh_temporal_id_plus1 : 3;
};

// Of the whole stream, or of one sub-layer
struct ProfileTierLevelEntry {
    uint8_t profile_space : 2;
    uint8_t tier_flag : 1;
    uint8_t profile_idc : 5;
    uint8_t progressive_source_flag : 1;
    uint8_t interlaced_source_flag : 1;
    uint8_t non_packed_constraint_flag : 1;
    uint8_t frame_only_constraint_flag : 1;
    // This flag and the next one are used for sub-layers only. In the general entry they stay 0,
    // though its profile and level are always coded.
    uint8_t sub_layer_profile_present_flag : 1;
    uint8_t sub_layer_level_present_flag : 1;
    // Thirty times the level: 123 is level 4.1.
    uint8_t level_idc;
    uint32_t profile_compatibility_flags; // flag j is bit 31 - j
};

struct SubLayerEntry {
    ProfileTierLevelEntry profileTierLevel;
    uint8_t max_dec_pic_buffering_minus1 : 4;
    uint8_t max_num_reorder_pics : 4;
    // 0 sets no limit. Otherwise the limit is max_num_reorder_pics plus this value minus 1: 2 and
    // 3 give 4 pictures.
    uint32_t max_latency_increase_plus1;
};

// What video and sequence parameter sets both begin with
struct LayerBlock {
    uint8_t sub_layer_ordering_info_present_flag : 1;
    ProfileTierLevelEntry general;
    // By temporal layer. Profiles and levels use the entries below the highest sub-layer, the
    // buffer sizes also that of the highest itself.
    SubLayerEntry subLayers[8];
};

struct VPSRecord {
    LayerBlock layers;
    uint16_t vps_video_parameter_set_id : 4;
    uint16_t : 2;
    uint16_t vps_max_layers_minus1 : 6;
    uint16_t vps_max_sub_layers_minus1 : 3;
    uint16_t vps_temporal_id_nesting_flag : 1;
    uint32_t : 0;
    uint32_t vps_max_layer_id : 6;
    uint32_t vps_num_layer_sets_minus1 : 26;
    uint32_t vps_num_units_in_tick;
    uint32_t vps_time_scale;
    uint32_t vps_timing_info_present_flag : 1;
    uint32_t vps_poc_proportional_to_timing_flag : 1;
    // Ten bits hold up to 1023, while the VUI's element of the same meaning has 32: a larger value
    // loses its upper bits when copied here.
    uint32_t vps_num_ticks_poc_diff_one_minus1 : 10;
    uint32_t vps_num_hrd_parameters : 10;
};

struct ShortTermRPSEntry {
    // Of a predicted set: about picture j of the set that it is predicted from, and behind those
    // about that set's own picture.
    uint8_t used_by_curr_pic_flag : 1;
    // Coded only where the flag before it is 0, because a picture that the current one uses
    // belongs to the set anyway.
    uint8_t use_delta_flag : 1;
    // Of every set
    int16_t deltaPoc;
    // The distance to the picture before it of the same kind, minus 1. Pictures at -1, -3 and -7
    // have 0, 1 and 3 here.
    uint16_t delta_poc_minus1 : 15;
    // 0 keeps the picture for later ones, without the current picture referring to it.
    uint16_t used_by_curr_pic_sx_flag : 1;
};

struct ShortTermRPSRecord {
    uint8_t inter_ref_pic_set_prediction_flag : 1;
    uint8_t delta_idx_minus1 : 6; // 0 but in slice headers
    // 1 means negative. With abs_delta_rps_minus1 at 0, the sign 1 shifts the distances of the
    // source set by -1 and the sign 0 by 1.
    uint8_t delta_rps_sign : 1;
    uint16_t abs_delta_rps_minus1;
    // Together 16 at the most, and 15 in a set that others are predicted from
    uint8_t num_negative_pics : 4;
    uint8_t num_positive_pics : 4;
    // A predicted set codes flags for each picture of its source and one more entry for the
    // source's own picture. That is why a source stops at 15: 15 and 1 fill the array.
    ShortTermRPSEntry pics[16]; // the negative ones first, each kind from the nearest on
};

// Rates and sizes are mantissas for the scales in HRDRecord. The rate is the value plus 1, shifted
// left by 6 plus bit_rate_scale: 15624 with scale 0 gives 1000000 bits a second. For
// cpb_size_value_minus1 the shift is 4 plus cpb_size_scale.
struct CPBEntry {
    uint32_t bit_rate_value_minus1;
    uint32_t cpb_size_value_minus1;
    uint32_t cpb_size_du_value_minus1;
    uint32_t bit_rate_du_value_minus1;
    uint8_t cbr_flag : 1;
};

struct HRDSubLayerEntry {
    uint8_t fixed_pic_rate_general_flag : 1;
    // To learn whether the rate is fixed within the sequence, test both flags, not this one alone.
    uint8_t fixed_pic_rate_within_cvs_flag : 1; // 0 also where the flag above implies 1
    // Coded only where the rate isn't fixed within the sequence; elemental_duration_in_tc_minus1
    // takes its place otherwise.
    uint8_t low_delay_hrd_flag : 1;
    uint16_t : 0;
    uint16_t elemental_duration_in_tc_minus1 : 11;
    // Its highest value, 31, uses up the array below. It isn't coded with low delay, and 0 then
    // stands for one buffer.
    uint16_t cpb_cnt_minus1 : 5;
    CPBEntry cpbs[32]; // of the NAL parameters
};

struct HRDRecord {
    uint16_t nal_hrd_parameters_present_flag : 1;
    uint16_t vcl_hrd_parameters_present_flag : 1;
    uint16_t sub_pic_hrd_params_present_flag : 1;
    uint16_t du_cpb_removal_delay_increment_length_minus1 : 5;
    uint16_t sub_pic_cpb_params_in_pic_timing_sei_flag : 1;
    uint16_t dpb_output_delay_du_length_minus1 : 5;
    uint16_t : 0;
    uint16_t tick_divisor_minus2 : 8;
    uint16_t bit_rate_scale : 4;
    uint16_t cpb_size_scale : 4;
    uint8_t cpb_size_du_scale : 4;
    uint16_t : 0;
    // The lengths size the fields of timing messages: 23 makes them 24 bits long. Messages must be
    // written with the lengths of the active sequence, or a decoder splits their bits at the wrong
    // places.
    uint16_t initial_cpb_removal_delay_length_minus1 : 5;
    uint16_t au_cpb_removal_delay_length_minus1 : 5;
    uint16_t dpb_output_delay_length_minus1 : 5;
    HRDSubLayerEntry subLayers[8];
};

struct VUIRecord {
    uint8_t aspect_ratio_info_present_flag : 1;
    // 255 means that the ratio is given by sar_width and sar_height; they aren't coded for other
    // values.
    uint8_t aspect_ratio_idc;
    uint16_t sar_width;
    uint16_t sar_height;
    uint8_t overscan_info_present_flag : 1;
    uint8_t overscan_appropriate_flag : 1;
    uint8_t video_signal_type_present_flag : 1;
    uint8_t video_format : 3;
    uint8_t video_full_range_flag : 1;
    uint8_t colour_description_present_flag : 1;
    // When no description is coded, this and the next two count as 2, unspecified, though the
    // record holds 0. Look at the present flag first.
    uint8_t colour_primaries;
    uint8_t transfer_characteristics;
    uint8_t matrix_coeffs;
    uint8_t chroma_loc_info_present_flag : 1;
    uint8_t chroma_sample_loc_type_top_field : 3;
    uint8_t chroma_sample_loc_type_bottom_field : 3;
    uint8_t neutral_chroma_indication_flag : 1;
    uint8_t field_seq_flag : 1;
    // Decides whether picture timing messages begin with pic_struct, source_scan_type and
    // duplicate_flag.
    uint8_t frame_field_info_present_flag : 1;
    uint8_t default_display_window_flag : 1;
    uint32_t def_disp_win_left_offset;
    uint32_t def_disp_win_right_offset;
    uint32_t def_disp_win_top_offset;
    uint32_t def_disp_win_bottom_offset;
    uint8_t vui_timing_info_present_flag : 1;
    // Coded only behind timing information, so it has no effect while vui_timing_info_present_flag
    // is 0.
    uint8_t vui_hrd_parameters_present_flag : 1;
    uint8_t vui_poc_proportional_to_timing_flag : 1;
    // Without it the standard assumes values other than 0 for some of the fields that it covers,
    // such as 1 for motion_vectors_over_pic_boundaries_flag.
    uint8_t bitstream_restriction_flag : 1;
    uint8_t tiles_fixed_structure_flag : 1;
    uint8_t motion_vectors_over_pic_boundaries_flag : 1;
    uint8_t restricted_ref_pic_lists_flag : 1;
    uint32_t vui_num_units_in_tick;
    // Divided by vui_num_units_in_tick it gives ticks a second: 60000 and 1001 make about 59.94.
    uint32_t vui_time_scale;
    uint32_t vui_num_ticks_poc_diff_one_minus1;
    uint32_t min_spatial_segmentation_idc : 12;
    uint32_t max_bytes_per_pic_denom : 5;
    uint32_t max_bits_per_min_cu_denom : 5;
    uint32_t : 0;
    uint16_t log2_max_mv_length_horizontal : 5;
    uint16_t log2_max_mv_length_vertical : 4;
    HRDRecord hrd;
};

struct SPSRecord {
    LayerBlock layers;
    uint8_t sps_video_parameter_set_id : 4;
    uint8_t sps_max_sub_layers_minus1 : 3;
    uint8_t sps_temporal_id_nesting_flag : 1;
    uint8_t sps_seq_parameter_set_id : 4;
    uint8_t chroma_format_idc : 2;
    uint8_t separate_colour_plane_flag : 1;
    uint8_t conformance_window_flag : 1;
    uint32_t pic_width_in_luma_samples;
    uint32_t pic_height_in_luma_samples;
    uint32_t conf_win_left_offset;
    uint32_t conf_win_right_offset;
    uint32_t conf_win_top_offset;
    // Offsets count chroma samples, which are 2 luma rows each in 4:2:0. A height of 1088 with 4
    // here shows 1080 rows.
    uint32_t conf_win_bottom_offset;
    uint8_t bit_depth_luma_minus8 : 3;
    uint8_t bit_depth_chroma_minus8 : 3;
    uint8_t : 0;
    uint8_t log2_max_pic_order_cnt_lsb_minus4 : 4;
    uint32_t log2_min_luma_coding_block_size_minus3;
    uint32_t log2_diff_max_min_luma_coding_block_size;
    uint32_t log2_min_luma_transform_block_size_minus2;
    uint32_t log2_diff_max_min_luma_transform_block_size;
    uint32_t max_transform_hierarchy_depth_inter;
    uint32_t max_transform_hierarchy_depth_intra;
    uint8_t scaling_list_enabled_flag : 1;
    uint8_t : 1;
    uint8_t amp_enabled_flag : 1;
    uint8_t sample_adaptive_offset_enabled_flag : 1;
    uint8_t pcm_enabled_flag : 1;
    uint8_t pcm_loop_filter_disabled_flag : 1;
    uint8_t : 0;
    uint8_t pcm_sample_bit_depth_luma_minus1 : 4;
    uint8_t pcm_sample_bit_depth_chroma_minus1 : 4;
    uint32_t log2_min_pcm_luma_coding_block_size_minus3;
    uint32_t log2_diff_max_min_pcm_luma_coding_block_size;
    uint8_t num_short_term_ref_pic_sets;
    ShortTermRPSRecord short_term_ref_pic_sets[65]; // one more than a stream can have
    uint8_t long_term_ref_pics_present_flag : 1;
    // Six bits, because the count can be 32, which five wouldn't hold.
    uint8_t num_long_term_ref_pics_sps : 6;
    uint16_t lt_ref_pic_poc_lsb_sps[32];
    uint8_t used_by_curr_pic_lt_sps_flag[32];
    uint8_t sps_temporal_mvp_enabled_flag : 1;
    uint8_t strong_intra_smoothing_enabled_flag : 1;
    uint8_t vui_parameters_present_flag : 1;
    VUIRecord vui;
};

struct PPSRecord {
    uint16_t pps_pic_parameter_set_id : 6;
    uint16_t pps_seq_parameter_set_id : 4;
    uint16_t dependent_slice_segments_enabled_flag : 1;
    uint16_t output_flag_present_flag : 1;
    uint16_t num_extra_slice_header_bits : 3;
    uint16_t sign_data_hiding_enabled_flag : 1;
    uint16_t cabac_init_present_flag : 1;
    uint16_t num_ref_idx_l0_default_active_minus1 : 4;
    uint16_t num_ref_idx_l1_default_active_minus1 : 4;
    uint16_t constrained_intra_pred_flag : 1;
    uint16_t transform_skip_enabled_flag : 1;
    uint16_t cu_qp_delta_enabled_flag : 1;
    uint16_t slice_segment_header_extension_present_flag : 1;
    uint32_t diff_cu_qp_delta_depth;
    // Samples of 8 bits need -26 to 25, which six signed bits hold.
    int16_t init_qp_minus26 : 6;
    int16_t pps_cb_qp_offset : 6;
    int16_t : 0;
    int16_t pps_cr_qp_offset : 6;
    int16_t : 0;
    uint8_t pps_slice_chroma_qp_offsets_present_flag : 1;
    uint8_t weighted_pred_flag : 1;
    uint8_t weighted_bipred_flag : 1;
    uint8_t transquant_bypass_enabled_flag : 1;
    uint8_t tiles_enabled_flag : 1;
    uint8_t entropy_coding_sync_enabled_flag : 1;
    uint8_t uniform_spacing_flag : 1;
    uint8_t loop_filter_across_tiles_enabled_flag : 1;
    uint16_t num_tile_columns_minus1;
    uint16_t num_tile_rows_minus1;
    // Filled only without uniform spacing. With it the arrays stay 0, and the sizes must be
    // computed from the picture size and the tile counts.
    uint16_t column_widths[19]; // in coding tree blocks, without the last column
    uint16_t row_heights[21];
    uint8_t pps_loop_filter_across_slices_enabled_flag : 1;
    uint8_t deblocking_filter_control_present_flag : 1;
    uint8_t deblocking_filter_override_enabled_flag : 1;
    uint8_t pps_deblocking_filter_disabled_flag : 1;
    uint8_t pps_scaling_list_data_present_flag : 1;
    uint8_t lists_modification_present_flag : 1;
    uint8_t : 0;
    // Half of the offset that the filter uses: -3 stands for -6.
    int8_t pps_beta_offset_div2 : 4;
    int8_t pps_tc_offset_div2 : 4;
    uint16_t log2_parallel_merge_level_minus2;
};

// A picture is named either by lt_idx_sps, whose count and use flag then come from the sequence's
// list, or by poc_lsb_lt and the use flag here.
struct LongTermPicEntry {
    uint8_t lt_idx_sps : 5;
    uint8_t used_by_curr_pic_lt_flag : 1;
    uint8_t delta_poc_msb_present_flag : 1;
    uint32_t poc_lsb_lt;
    // Counts from the entry before it, except in the first of each kind. Coded values 1 and 2 mean
    // 1 and 3 cycles.
    uint32_t delta_poc_msb_cycle_lt;
};

struct SliceHeaderRecord {
    uint8_t no_output_of_prior_pics_flag : 1;
    uint8_t slice_pic_parameter_set_id : 6;
    // A dependent segment takes most of its header from the slice segment before it, so the fields
    // from slice_type to the list entries aren't coded for it.
    uint8_t dependent_slice_segment_flag : 1;
    uint32_t slice_segment_address;
    uint8_t slice_reserved_flag; // all of them, the last in the lowest bit
    uint8_t slice_type : 2;
    uint8_t colour_plane_id : 2;
    uint8_t short_term_ref_pic_set_idx;
    uint8_t pic_output_flag : 1;
    uint8_t short_term_ref_pic_set_sps_flag : 1;
    uint8_t num_long_term_sps : 6;
    uint8_t first_slice_segment_in_pic_flag : 1;
    uint8_t slice_temporal_mvp_enabled_flag : 1;
    uint8_t slice_sao_luma_flag : 1;
    uint8_t slice_sao_chroma_flag : 1;
    uint8_t num_ref_idx_active_override_flag : 1;
    uint8_t mvd_l1_zero_flag : 1;
    uint8_t cabac_init_flag : 1;
    // Coded only in B slices that use temporal prediction. Elsewhere the standard assumes 1, so a
    // cleared 0 doesn't mean list 1 there.
    uint8_t collocated_from_l0_flag : 1;
    uint8_t collocated_ref_idx : 4;
    // The number of merge candidates is 5 minus this: 0 allows five, 4 only one.
    uint8_t five_minus_max_num_merge_cand : 3;
    uint8_t : 0;
    // This and the next count are coded only with the override flag; otherwise the defaults of the
    // picture set hold.
    uint8_t num_ref_idx_l0_active_minus1 : 4;
    uint8_t num_ref_idx_l1_active_minus1 : 4;
    uint32_t slice_pic_order_cnt_lsb;
    uint16_t num_long_term_pics;
    // Added to 26 and init_qp_minus26: with 4 there and -2 here the slice starts at 28.
    int8_t slice_qp_delta;
    int16_t : 0;
    // Comes on top of the picture set's offset, and the standard keeps the sum within -12 to 12 as
    // well.
    int16_t slice_cb_qp_offset : 6;
    int16_t slice_cr_qp_offset : 6;
    int16_t : 0;
    uint8_t deblocking_filter_override_flag : 1;
    uint8_t slice_deblocking_filter_disabled_flag : 1;
    uint8_t slice_loop_filter_across_slices_enabled_flag : 1;
    uint8_t : 0;
    int8_t slice_beta_offset_div2 : 4;
    int8_t slice_tc_offset_div2 : 4;
    uint32_t num_entry_point_offsets;
    // The slice's own set. Its used pictures count for the lists also where one of the sequence's
    // sets is chosen: copy that one here.
    ShortTermRPSRecord shortTermRefPicSet;
    LongTermPicEntry longTermPics[8]; // those from the sequence's list first
    uint8_t ref_pic_list_modification_flag_l0;
    uint8_t ref_pic_list_modification_flag_l1;
    uint8_t list_entry_l0[16];
    uint8_t list_entry_l1[16];
};

// Times in ticks of a 90 kHz clock, whatever the time scale of the sequence.
struct BufferingPeriodCPBEntry {
    uint32_t initial_cpb_removal_delay;
    uint32_t initial_cpb_removal_offset;
    uint32_t initial_alt_cpb_removal_delay;
    uint32_t initial_alt_cpb_removal_offset;
};

struct BufferingPeriodRecord {
    uint8_t bp_seq_parameter_set_id : 4;
    uint8_t irap_cpb_params_present_flag : 1;
    uint8_t concatenation_flag : 1;
    uint32_t cpb_delay_offset;
    uint32_t dpb_delay_offset;
    uint32_t au_cpb_removal_delay_delta_minus1;
    // One entry for each buffer of the NAL parameters, in the order of their cpbs array.
    BufferingPeriodCPBEntry nal[32];
    BufferingPeriodCPBEntry vcl[32];
};

struct PicTimingRecord {
    uint8_t pic_struct : 4;
    uint8_t source_scan_type : 2;
    uint8_t duplicate_flag : 1;
    // Stored minus 1, unlike the output delay below. Both count clock ticks, and their widths come
    // from the sequence's HRD parameters.
    uint32_t au_cpb_removal_delay_minus1;
    uint32_t pic_dpb_output_delay;
};

} // namespace Wendrix::MfxHwH265Encode
