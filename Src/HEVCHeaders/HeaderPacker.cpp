#include "HEVCHeaders/HeaderPacker.h"

#include <algorithm>
#include <iterator>

namespace Wendrix::MfxHwH265Encode {
namespace {

void PackParameterSetHeader(BitstreamWriter& writer, uint8_t type) {
    HeaderPacker::PackNALUHeader(writer, {.nal_unit_type = type, .nuh_temporal_id_plus1 = 1});
}

// No parameter set has an extension.
void FinishParameterSet(BitstreamWriter& writer) {
    writer.PutBit(0);
    writer.PutStopBitAndAlign(false);
}

void PackProfile(BitstreamWriter& writer, const ProfileTierLevelEntry& entry) {
    writer.PutBits(2, entry.profile_space);
    writer.PutBit(entry.tier_flag);
    writer.PutBits(5, entry.profile_idc);
    writer.PutBits(32, entry.profile_compatibility_flags);
    writer.PutBit(entry.progressive_source_flag);
    writer.PutBit(entry.interlaced_source_flag);
    writer.PutBit(entry.non_packed_constraint_flag);
    writer.PutBit(entry.frame_only_constraint_flag);
    writer.PutBits(24, 0); // constraints of profiles that came later
    writer.PutBits(20, 0);
}

void PackPictureSize(BitstreamWriter& writer, const SPSRecord& sps) {
    writer.PutUE(sps.chroma_format_idc);
    if (sps.chroma_format_idc == 3)
        writer.PutBit(sps.separate_colour_plane_flag);
    writer.PutUE(sps.pic_width_in_luma_samples);
    writer.PutUE(sps.pic_height_in_luma_samples);
    writer.PutBit(sps.conformance_window_flag);
    if (sps.conformance_window_flag) {
        writer.PutUE(sps.conf_win_left_offset);
        writer.PutUE(sps.conf_win_right_offset);
        writer.PutUE(sps.conf_win_top_offset);
        writer.PutUE(sps.conf_win_bottom_offset);
    }
    writer.PutUE(sps.bit_depth_luma_minus8);
    writer.PutUE(sps.bit_depth_chroma_minus8);
}

void PackBlockSizes(BitstreamWriter& writer, const SPSRecord& sps) {
    writer.PutUE(sps.log2_min_luma_coding_block_size_minus3);
    writer.PutUE(sps.log2_diff_max_min_luma_coding_block_size);
    writer.PutUE(sps.log2_min_luma_transform_block_size_minus2);
    writer.PutUE(sps.log2_diff_max_min_luma_transform_block_size);
    writer.PutUE(sps.max_transform_hierarchy_depth_inter);
    writer.PutUE(sps.max_transform_hierarchy_depth_intra);
}

void PackCodingTools(BitstreamWriter& writer, const SPSRecord& sps) {
    writer.PutBit(sps.scaling_list_enabled_flag);
    writer.PutBit(sps.amp_enabled_flag);
    writer.PutBit(sps.sample_adaptive_offset_enabled_flag);
    writer.PutBit(sps.pcm_enabled_flag);
    if (!sps.pcm_enabled_flag)
        return;
    writer.PutBits(4, sps.pcm_sample_bit_depth_luma_minus1);
    writer.PutBits(4, sps.pcm_sample_bit_depth_chroma_minus1);
    writer.PutUE(sps.log2_min_pcm_luma_coding_block_size_minus3);
    writer.PutUE(sps.log2_diff_max_min_pcm_luma_coding_block_size);
    writer.PutBit(sps.pcm_loop_filter_disabled_flag);
}

void PackReferencePictures(BitstreamWriter& writer, const SPSRecord& sps) {
    writer.PutUE(sps.num_short_term_ref_pic_sets);
    for (int32_t set = 0; set < sps.num_short_term_ref_pic_sets; ++set)
        HeaderPacker::PackShortTermRefPicSet(writer, sps.short_term_ref_pic_sets,
                                             sps.num_short_term_ref_pic_sets, set);
    writer.PutBit(sps.long_term_ref_pics_present_flag);
    if (!sps.long_term_ref_pics_present_flag)
        return;
    writer.PutUE(sps.num_long_term_ref_pics_sps);
    for (uint32_t i = 0; i < sps.num_long_term_ref_pics_sps; ++i) {
        writer.PutBits(sps.log2_max_pic_order_cnt_lsb_minus4 + 4, sps.lt_ref_pic_poc_lsb_sps[i]);
        writer.PutBit(sps.used_by_curr_pic_lt_sps_flag[i]);
    }
}

void PackQuantizers(BitstreamWriter& writer, const PPSRecord& pps) {
    writer.PutSE(pps.init_qp_minus26);
    writer.PutBit(pps.constrained_intra_pred_flag);
    writer.PutBit(pps.transform_skip_enabled_flag);
    writer.PutBit(pps.cu_qp_delta_enabled_flag);
    if (pps.cu_qp_delta_enabled_flag)
        writer.PutUE(pps.diff_cu_qp_delta_depth);
    writer.PutSE(pps.pps_cb_qp_offset);
    writer.PutSE(pps.pps_cr_qp_offset);
    writer.PutBit(pps.pps_slice_chroma_qp_offsets_present_flag);
}

void PackTiles(BitstreamWriter& writer, const PPSRecord& pps) {
    writer.PutUE(pps.num_tile_columns_minus1);
    writer.PutUE(pps.num_tile_rows_minus1);
    writer.PutBit(pps.uniform_spacing_flag);
    if (!pps.uniform_spacing_flag) {
        for (int i = 0; i < pps.num_tile_columns_minus1; ++i)
            writer.PutUE(std::max<uint16_t>(pps.column_widths[i], 1) - 1);
        for (int i = 0; i < pps.num_tile_rows_minus1; ++i)
            writer.PutUE(std::max<uint16_t>(pps.row_heights[i], 1) - 1);
    }
    writer.PutBit(pps.loop_filter_across_tiles_enabled_flag);
}

void PackDeblocking(BitstreamWriter& writer, const PPSRecord& pps) {
    writer.PutBit(pps.deblocking_filter_control_present_flag);
    if (!pps.deblocking_filter_control_present_flag)
        return;
    writer.PutBit(pps.deblocking_filter_override_enabled_flag);
    writer.PutBit(pps.pps_deblocking_filter_disabled_flag);
    if (!pps.pps_deblocking_filter_disabled_flag) {
        writer.PutSE(pps.pps_beta_offset_div2);
        writer.PutSE(pps.pps_tc_offset_div2);
    }
}

} // namespace

HeaderPacker::HeaderPacker() : workWriter(workBuffer, sizeof(workBuffer)) {
    for (uint8_t type = 0; type < std::size(accessUnitDelimiters); ++type) {
        BitstreamWriter writer(accessUnitDelimiters[type], sizeof(accessUnitDelimiters[type]));
        PackAUD(writer, type);
    }
}

void HeaderPacker::PackNALUHeader(BitstreamWriter& writer, const NALUnitHeaderWord& header) {
    constexpr uint8_t kLongCodeUnits[] = {kVPSUnit, kSPSUnit, kPPSUnit, kAUDUnit, kPrefixSEIUnit};
    if (header.longStartCode || std::ranges::count(kLongCodeUnits, header.nal_unit_type))
        writer.PutBits(8, 0);
    writer.PutBits(24, 1);
    writer.PutBit(0);
    writer.PutBits(6, header.nal_unit_type);
    writer.PutBits(6, header.nuh_layer_id);
    writer.PutBits(3, header.nuh_temporal_id_plus1);
}

void HeaderPacker::PackAUD(BitstreamWriter& writer, uint8_t pic_type) {
    PackParameterSetHeader(writer, kAUDUnit);
    writer.PutBits(3, pic_type);
    writer.PutStopBitAndAlign(false);
}

void HeaderPacker::PackVPS(BitstreamWriter& writer, const VPSRecord& vps) {
    PackParameterSetHeader(writer, kVPSUnit);
    writer.PutBits(4, vps.vps_video_parameter_set_id);
    writer.PutBits(2, 3); // the base layer is in the stream
    writer.PutBits(6, vps.vps_max_layers_minus1);
    writer.PutBits(3, vps.vps_max_sub_layers_minus1);
    writer.PutBit(vps.vps_temporal_id_nesting_flag);
    writer.PutBits(16, 0xFFFF);
    PackProfileTierLevel(writer, vps.layers, vps.vps_max_sub_layers_minus1);
    PackSubLayerOrdering(writer, vps.layers, vps.vps_max_sub_layers_minus1);
    writer.PutBits(6, vps.vps_max_layer_id);
    writer.PutUE(vps.vps_num_layer_sets_minus1);
    writer.PutBit(vps.vps_timing_info_present_flag);
    if (vps.vps_timing_info_present_flag) {
        writer.PutBits(32, vps.vps_num_units_in_tick);
        writer.PutBits(32, vps.vps_time_scale);
        writer.PutBit(vps.vps_poc_proportional_to_timing_flag);
        if (vps.vps_poc_proportional_to_timing_flag)
            writer.PutUE(vps.vps_num_ticks_poc_diff_one_minus1);
        writer.PutUE(vps.vps_num_hrd_parameters);
    }
    FinishParameterSet(writer);
}

void HeaderPacker::PackSPS(BitstreamWriter& writer, const SPSRecord& sps) {
    PackParameterSetHeader(writer, kSPSUnit);
    writer.PutBits(4, sps.sps_video_parameter_set_id);
    writer.PutBits(3, sps.sps_max_sub_layers_minus1);
    writer.PutBit(sps.sps_temporal_id_nesting_flag);
    PackProfileTierLevel(writer, sps.layers, sps.sps_max_sub_layers_minus1);
    writer.PutUE(sps.sps_seq_parameter_set_id);
    PackPictureSize(writer, sps);
    writer.PutUE(sps.log2_max_pic_order_cnt_lsb_minus4);
    PackSubLayerOrdering(writer, sps.layers, sps.sps_max_sub_layers_minus1);
    PackBlockSizes(writer, sps);
    PackCodingTools(writer, sps);
    PackReferencePictures(writer, sps);
    writer.PutBit(sps.sps_temporal_mvp_enabled_flag);
    writer.PutBit(sps.strong_intra_smoothing_enabled_flag);
    writer.PutBit(sps.vui_parameters_present_flag);
    if (sps.vui_parameters_present_flag)
        PackVUIParameters(writer, sps.vui, sps.sps_max_sub_layers_minus1);
    FinishParameterSet(writer);
}

void HeaderPacker::PackPPS(BitstreamWriter& writer, const PPSRecord& pps) {
    PackParameterSetHeader(writer, kPPSUnit);
    writer.PutUE(pps.pps_pic_parameter_set_id);
    writer.PutUE(pps.pps_seq_parameter_set_id);
    writer.PutBit(pps.dependent_slice_segments_enabled_flag);
    writer.PutBit(pps.output_flag_present_flag);
    writer.PutBits(3, pps.num_extra_slice_header_bits);
    writer.PutBit(pps.sign_data_hiding_enabled_flag);
    writer.PutBit(pps.cabac_init_present_flag);
    writer.PutUE(pps.num_ref_idx_l0_default_active_minus1);
    writer.PutUE(pps.num_ref_idx_l1_default_active_minus1);
    PackQuantizers(writer, pps);
    writer.PutBit(pps.weighted_pred_flag);
    writer.PutBit(pps.weighted_bipred_flag);
    writer.PutBit(pps.transquant_bypass_enabled_flag);
    writer.PutBit(pps.tiles_enabled_flag);
    writer.PutBit(pps.entropy_coding_sync_enabled_flag);
    if (pps.tiles_enabled_flag)
        PackTiles(writer, pps);
    writer.PutBit(pps.pps_loop_filter_across_slices_enabled_flag);
    PackDeblocking(writer, pps);
    writer.PutBit(pps.pps_scaling_list_data_present_flag);
    writer.PutBit(pps.lists_modification_present_flag);
    writer.PutUE(pps.log2_parallel_merge_level_minus2);
    writer.PutBit(pps.slice_segment_header_extension_present_flag);
    FinishParameterSet(writer);
}

void HeaderPacker::PackProfileTierLevel(BitstreamWriter& writer, const LayerBlock& block,
                                        uint16_t maxNumSubLayersMinus1) {
    PackProfile(writer, block.general);
    writer.PutBits(8, block.general.level_idc);
    for (int i = 0; i < maxNumSubLayersMinus1; ++i) {
        writer.PutBit(block.subLayers[i].profileTierLevel.sub_layer_profile_present_flag);
        writer.PutBit(block.subLayers[i].profileTierLevel.sub_layer_level_present_flag);
    }
    if (maxNumSubLayersMinus1 > 0)
        writer.PutBits(2 * (8 - maxNumSubLayersMinus1), 0);
    for (int i = 0; i < maxNumSubLayersMinus1; ++i) {
        const ProfileTierLevelEntry& entry = block.subLayers[i].profileTierLevel;
        if (entry.sub_layer_profile_present_flag)
            PackProfile(writer, entry);
        if (entry.sub_layer_level_present_flag)
            writer.PutBits(8, entry.level_idc);
    }
}

void HeaderPacker::PackSubLayerOrdering(BitstreamWriter& writer, const LayerBlock& block,
                                        uint16_t maxSubLayersMinus1) {
    writer.PutBit(block.sub_layer_ordering_info_present_flag);
    for (int i = block.sub_layer_ordering_info_present_flag ? 0 : maxSubLayersMinus1;
         i <= maxSubLayersMinus1; ++i) {
        writer.PutUE(block.subLayers[i].max_dec_pic_buffering_minus1);
        writer.PutUE(block.subLayers[i].max_num_reorder_pics);
        writer.PutUE(block.subLayers[i].max_latency_increase_plus1);
    }
}

void HeaderPacker::PackShortTermRefPicSet(BitstreamWriter& writer, const ShortTermRPSRecord* sets,
                                          int32_t num_short_term_ref_pic_sets, int32_t stRpsIdx) {
    const ShortTermRPSRecord& set = sets[stRpsIdx];
    if (stRpsIdx != 0)
        writer.PutBit(set.inter_ref_pic_set_prediction_flag);
    if (set.inter_ref_pic_set_prediction_flag) {
        if (stRpsIdx == num_short_term_ref_pic_sets)
            writer.PutUE(set.delta_idx_minus1);
        writer.PutBit(set.delta_rps_sign);
        writer.PutUE(set.abs_delta_rps_minus1);
        const ShortTermRPSRecord& reference = sets[stRpsIdx - (set.delta_idx_minus1 + 1)];
        for (int j = 0; j <= reference.num_negative_pics + reference.num_positive_pics; ++j) {
            writer.PutBit(set.pics[j].used_by_curr_pic_flag);
            if (!set.pics[j].used_by_curr_pic_flag)
                writer.PutBit(set.pics[j].use_delta_flag);
        }
        return;
    }
    writer.PutUE(set.num_negative_pics);
    writer.PutUE(set.num_positive_pics);
    for (int j = 0; j < set.num_negative_pics + set.num_positive_pics; ++j) {
        writer.PutUE(set.pics[j].delta_poc_minus1);
        writer.PutBit(set.pics[j].used_by_curr_pic_sx_flag);
    }
}

} // namespace Wendrix::MfxHwH265Encode
