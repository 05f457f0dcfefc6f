/*
 * Turns the parameter sets of a byte stream into records. ReadUnit steps from start code to start
 * code until the wanted type comes up, narrows the reader to that one unit and hands it to a
 * parser, which fills the record in coded order. Parsers return nothing: a value out of range or
 * an unsupported feature leaves them as an exception, which Answer turns into a Status at the
 * outer edge. The order of the reads is the syntax itself, so none can move, and some later reads
 * depend on fields stored earlier in the same record.
 */
#include "HEVCHeaders/HeaderReader.h"

#include "HEVCHeaders/CheckedSyntax.h"
#include "HEVCHeaders/ReferenceSetReader.h"
#include "HEVCHeaders/StartCode.h"
#include "HEVCHeaders/VideoUsabilityReader.h"

#include <iterator>
#include <utility>

namespace Wendrix::MfxHwH265Encode {
namespace {

// Blocks have 4 to 64 samples in a row: no more steps lie between two sizes.
constexpr uint32_t kMostSizeSteps = 4;

// Runs the callable and maps how it ends to a Status, so that exceptions derived from
// std::exception don't get out to callers.
template<class Read>
Status Answer(const Read& read) {
    try {
        read();
        return Status::Success;
    } catch (const UnsupportedFeature&) {
        // This handler must stay above the general one: handlers are tried in order, and one for a
        // base class takes what derives from it.
        return Status::Unsupported;
    } catch (const std::exception&) {
        return Status::Invalid;
    }
}

// Clears the record, finds the next unit of the type and reads it.
template<class Record>
Status ReadUnit(BitstreamReader& reader, uint8_t type, Record& record,
                void (*read)(BitstreamReader&, Record&)) {
    // Parsers skip fields that aren't coded, so a reused record would keep stale values. The old
    // content is lost even when no unit of the type follows.
    record = {};
    NALUnitHeaderWord header;
    // Only the type is compared, not the layer. A bad header of any unit on the way ends the
    // search with its status.
    do {
        const Status status = HeaderReader::ReadNALUHeader(reader, header);
        if (status != Status::Success)
            return status;
    } while (header.nal_unit_type != type);

    // A set that was cut short must not go on into the next unit, nor into the zeros before it.
    const uint8_t* unitEnd = reader.current + FindStartCode({reader.current, reader.end});
    // The last byte of a unit isn't zero, so zeros before the next code are padding or part of a
    // long start code. With 80 00 00 00 01 the code is found at the second zero, and one step back
    // puts the end right behind 80. Without a next code the end stays as it is.
    while (unitEnd != reader.end && unitEnd > reader.current && unitEnd[-1] == 0)
        --unitEnd;
    const uint8_t* const end = std::exchange(reader.end, unitEnd);
    const Status status = Answer([&] { read(reader, record); });
    // Answer has caught the parser's exception by now, so the real end comes back after a failure
    // too. Otherwise the next call would find no units behind this one.
    reader.end = end;
    return status;
}

// The limits are the array sizes: 19 for columns allows 20 of them, whose first 19 widths fill the
// array. The last width isn't coded, as it follows from the picture.
void ReadTiles(BitstreamReader& reader, PPSRecord& pps) {
    pps.num_tile_columns_minus1 = uint16_t(GetUE(reader, std::size(pps.column_widths)));
    pps.num_tile_rows_minus1 = uint16_t(GetUE(reader, std::size(pps.row_heights)));
    pps.uniform_spacing_flag = reader.GetBit();
    if (!pps.uniform_spacing_flag) {
        // Coded is the width minus 1, stored is the width itself. The limit 0xFFFE keeps the sum
        // at 65535 or less; one more would wrap to 0 in 16 bits.
        for (int i = 0; i < pps.num_tile_columns_minus1; ++i)
            pps.column_widths[i] = uint16_t(GetUE(reader, 0xFFFE) + 1);
        for (int i = 0; i < pps.num_tile_rows_minus1; ++i)
            pps.row_heights[i] = uint16_t(GetUE(reader, 0xFFFE) + 1);
    }
    pps.loop_filter_across_tiles_enabled_flag = reader.GetBit();
}

void ReadDeblocking(BitstreamReader& reader, PPSRecord& pps) {
    pps.deblocking_filter_control_present_flag = reader.GetBit();
    if (!pps.deblocking_filter_control_present_flag)
        return;
    pps.deblocking_filter_override_enabled_flag = reader.GetBit();
    pps.pps_deblocking_filter_disabled_flag = reader.GetBit();
    // Offsets are coded only while the filter is on. Their range of -6 to 6 fits the signed fields
    // of 4 bits.
    if (!pps.pps_deblocking_filter_disabled_flag) {
        pps.pps_beta_offset_div2 = GetSE(reader, 6);
        pps.pps_tc_offset_div2 = GetSE(reader, 6);
    }
}

void ReadQuantizers(BitstreamReader& reader, PPSRecord& pps) {
    // The lower limit depends on the luma bit depth, which stands in the sequence's set and isn't
    // at hand here, so the value is read without a range.
    pps.init_qp_minus26 = reader.GetSE();
    pps.constrained_intra_pred_flag = reader.GetBit();
    pps.transform_skip_enabled_flag = reader.GetBit();
    pps.cu_qp_delta_enabled_flag = reader.GetBit();
    if (pps.cu_qp_delta_enabled_flag)
        pps.diff_cu_qp_delta_depth = GetUE(reader, kMostSizeSteps);
    pps.pps_cb_qp_offset = GetSE(reader, 12);
    pps.pps_cr_qp_offset = GetSE(reader, 12);
    pps.pps_slice_chroma_qp_offsets_present_flag = reader.GetBit();
}

void ReadPictureParameters(BitstreamReader& reader, PPSRecord& pps) {
    pps.pps_pic_parameter_set_id = GetUE(reader, 63);
    // The number is only stored, not looked up: a picture set can be read before the sequence set
    // that it names.
    pps.pps_seq_parameter_set_id = GetUE(reader, 15);
    pps.dependent_slice_segments_enabled_flag = reader.GetBit();
    pps.output_flag_present_flag = reader.GetBit();
    pps.num_extra_slice_header_bits = reader.GetBits(3);
    pps.sign_data_hiding_enabled_flag = reader.GetBit();
    pps.cabac_init_present_flag = reader.GetBit();
    pps.num_ref_idx_l0_default_active_minus1 = GetUE(reader, 14);
    pps.num_ref_idx_l1_default_active_minus1 = GetUE(reader, 14);
    ReadQuantizers(reader, pps);
    pps.weighted_pred_flag = reader.GetBit();
    pps.weighted_bipred_flag = reader.GetBit();
    pps.transquant_bypass_enabled_flag = reader.GetBit();
    pps.tiles_enabled_flag = reader.GetBit();
    pps.entropy_coding_sync_enabled_flag = reader.GetBit();
    if (pps.tiles_enabled_flag)
        ReadTiles(reader, pps);
    pps.pps_loop_filter_across_slices_enabled_flag = reader.GetBit();
    ReadDeblocking(reader, pps);
    pps.pps_scaling_list_data_present_flag = reader.GetBit();
    // The flag is stored first, so the record shows why reading stopped. The lists would follow
    // right here, and going on would take their bits for the next elements.
    Support(!pps.pps_scaling_list_data_present_flag);
    pps.lists_modification_present_flag = reader.GetBit();
    pps.log2_parallel_merge_level_minus2 = uint16_t(GetUE(reader, kMostSizeSteps));
    pps.slice_segment_header_extension_present_flag = reader.GetBit();
    // By now all other fields are filled. The flag itself has no field, so after Unsupported the
    // record doesn't show that an extension was the cause.
    Support(!reader.GetBit()); // an extension
}

void ReadProfile(BitstreamReader& reader, ProfileTierLevelEntry& entry) {
    entry.profile_space = reader.GetBits(2);
    entry.tier_flag = reader.GetBit();
    entry.profile_idc = reader.GetBits(5);
    // The first bit read ends up highest. A stream with only compatibility flag 1 set gives
    // 0x40000000.
    entry.profile_compatibility_flags = reader.GetBits(32);
    entry.progressive_source_flag = reader.GetBit();
    entry.interlaced_source_flag = reader.GetBit();
    entry.non_packed_constraint_flag = reader.GetBit();
    entry.frame_only_constraint_flag = reader.GetBit();
    // These 44 bits complete the 88 bits of a profile. A set bit in them ends in Unsupported,
    // before the level is read.
    Support(reader.GetBits(24) == 0); // constraints of profiles that came later
    Support(reader.GetBits(20) == 0);
}

void ReadProfileTierLevel(BitstreamReader& reader, LayerBlock& block,
                          uint32_t maxNumSubLayersMinus1) {
    ReadProfile(reader, block.general);
    block.general.level_idc = uint8_t(reader.GetBits(8));
    // The flags of all sub-layers come first and their data only afterwards, hence two loops. The
    // highest sub-layer has no entry, since the general one describes it.
    for (uint32_t i = 0; i < maxNumSubLayersMinus1; ++i) {
        ProfileTierLevelEntry& entry = block.subLayers[i].profileTierLevel;
        entry.sub_layer_profile_present_flag = reader.GetBit();
        entry.sub_layer_level_present_flag = reader.GetBit();
    }
    // Flags and filling always make 16 bits: for a value of 2, 4 bits of flags and 12 of zeros.
    // With a single sub-layer neither is coded.
    if (maxNumSubLayersMinus1 > 0 && reader.GetBits(2 * (8 - maxNumSubLayersMinus1)) != 0)
        throw InvalidSyntax();
    for (uint32_t i = 0; i < maxNumSubLayersMinus1; ++i) {
        ProfileTierLevelEntry& entry = block.subLayers[i].profileTierLevel;
        if (entry.sub_layer_profile_present_flag)
            ReadProfile(reader, entry);
        if (entry.sub_layer_level_present_flag)
            entry.level_idc = uint8_t(reader.GetBits(8));
    }
}

// Without the flag only the highest sub-layer is coded. For a maximum of 2 that fills subLayers[2]
// and leaves 0 and 1 cleared; its values then hold for the lower ones too.
void ReadSubLayerOrdering(BitstreamReader& reader, LayerBlock& block, uint32_t maxSubLayersMinus1) {
    block.sub_layer_ordering_info_present_flag = reader.GetBit();
    for (uint32_t i = block.sub_layer_ordering_info_present_flag ? 0 : maxSubLayersMinus1;
         i <= maxSubLayersMinus1; ++i) {
        block.subLayers[i].max_dec_pic_buffering_minus1 = GetUE(reader, 15);
        block.subLayers[i].max_num_reorder_pics = GetUE(reader, 15);
        block.subLayers[i].max_latency_increase_plus1 = reader.GetUE();
    }
}

void ReadPictureSize(BitstreamReader& reader, SPSRecord& sps) {
    sps.chroma_format_idc = GetUE(reader, 3);
    // Only 4:4:4 can code its colour planes separately; for other formats the bit isn't in the
    // stream.
    if (sps.chroma_format_idc == 3)
        sps.separate_colour_plane_flag = reader.GetBit();
    sps.pic_width_in_luma_samples = reader.GetUE();
    sps.pic_height_in_luma_samples = reader.GetUE();
    sps.conformance_window_flag = reader.GetBit();
    if (sps.conformance_window_flag) {
        sps.conf_win_left_offset = reader.GetUE();
        sps.conf_win_right_offset = reader.GetUE();
        sps.conf_win_top_offset = reader.GetUE();
        sps.conf_win_bottom_offset = reader.GetUE();
    }
    sps.bit_depth_luma_minus8 = GetUE(reader, 8);
    sps.bit_depth_chroma_minus8 = GetUE(reader, 8);
}

// Sizes are powers of two, coded as the smallest and the steps up to the largest. Coding blocks
// with 0 and 3 range from 8 to 64 samples, transform blocks with 0 and 3 from 4 to 32. Each limit
// holds for one element, not for the sums.
void ReadBlockSizes(BitstreamReader& reader, SPSRecord& sps) {
    sps.log2_min_luma_coding_block_size_minus3 = GetUE(reader, kMostSizeSteps);
    sps.log2_diff_max_min_luma_coding_block_size = GetUE(reader, kMostSizeSteps);
    sps.log2_min_luma_transform_block_size_minus2 = GetUE(reader, kMostSizeSteps);
    sps.log2_diff_max_min_luma_transform_block_size = GetUE(reader, kMostSizeSteps);
    sps.max_transform_hierarchy_depth_inter = GetUE(reader, kMostSizeSteps);
    sps.max_transform_hierarchy_depth_intra = GetUE(reader, kMostSizeSteps);
}

void ReadCodingTools(BitstreamReader& reader, SPSRecord& sps) {
    sps.scaling_list_enabled_flag = reader.GetBit();
    Support(!sps.scaling_list_enabled_flag);
    sps.amp_enabled_flag = reader.GetBit();
    sps.sample_adaptive_offset_enabled_flag = reader.GetBit();
    sps.pcm_enabled_flag = reader.GetBit();
    // The PCM fields stay 0 from the clearing and mean nothing while the flag is 0.
    if (!sps.pcm_enabled_flag)
        return;
    sps.pcm_sample_bit_depth_luma_minus1 = reader.GetBits(4);
    sps.pcm_sample_bit_depth_chroma_minus1 = reader.GetBits(4);
    sps.log2_min_pcm_luma_coding_block_size_minus3 = GetUE(reader, kMostSizeSteps);
    sps.log2_diff_max_min_pcm_luma_coding_block_size = GetUE(reader, kMostSizeSteps);
    sps.pcm_loop_filter_disabled_flag = reader.GetBit();
}

void ReadReferencePictures(BitstreamReader& reader, SPSRecord& sps) {
    // The last record is for slice headers.
    sps.num_short_term_ref_pic_sets =
        uint8_t(GetUE(reader, std::size(sps.short_term_ref_pic_sets) - 1));
    // Ascending order matters: a set can be predicted from one before it, so the callee gets the
    // whole array and the index.
    for (uint32_t set = 0; set < sps.num_short_term_ref_pic_sets; ++set)
        ReadShortTermRefPicSet(reader, sps.short_term_ref_pic_sets, set);
    sps.long_term_ref_pics_present_flag = reader.GetBit();
    if (!sps.long_term_ref_pics_present_flag)
        return;
    sps.num_long_term_ref_pics_sps = GetUE(reader, std::size(sps.lt_ref_pic_poc_lsb_sps));
    for (uint32_t i = 0; i < sps.num_long_term_ref_pics_sps; ++i) {
        // The width comes from the sequence itself, so log2_max_pic_order_cnt_lsb_minus4 must have
        // been read. A value of 4 gives 8 bits; the highest, 12, gives 16 and just fits the field.
        sps.lt_ref_pic_poc_lsb_sps[i] =
            uint16_t(reader.GetBits(sps.log2_max_pic_order_cnt_lsb_minus4 + 4));
        sps.used_by_curr_pic_lt_sps_flag[i] = uint8_t(reader.GetBit());
    }
}

void ReadSequenceParameters(BitstreamReader& reader, SPSRecord& sps) {
    sps.sps_video_parameter_set_id = reader.GetBits(4);
    sps.sps_max_sub_layers_minus1 = reader.GetBits(3);
    // It also keeps the indexes of the sub-layer loops at 6 or below, inside the arrays of 8.
    Support(sps.sps_max_sub_layers_minus1 < 7); // other layers' sets, whose syntax differs
    sps.sps_temporal_id_nesting_flag = reader.GetBit();
    ReadProfileTierLevel(reader, sps.layers, sps.sps_max_sub_layers_minus1);
    sps.sps_seq_parameter_set_id = GetUE(reader, 15);
    ReadPictureSize(reader, sps);
    sps.log2_max_pic_order_cnt_lsb_minus4 = GetUE(reader, 12);
    ReadSubLayerOrdering(reader, sps.layers, sps.sps_max_sub_layers_minus1);
    ReadBlockSizes(reader, sps);
    ReadCodingTools(reader, sps);
    ReadReferencePictures(reader, sps);
    sps.sps_temporal_mvp_enabled_flag = reader.GetBit();
    sps.strong_intra_smoothing_enabled_flag = reader.GetBit();
    sps.vui_parameters_present_flag = reader.GetBit();
    if (sps.vui_parameters_present_flag)
        ReadVUIParameters(reader, sps.vui, sps.sps_max_sub_layers_minus1);
    Support(!reader.GetBit()); // an extension
}

} // namespace

Status HeaderReader::ReadNALUHeader(BitstreamReader& reader, NALUnitHeaderWord& header) {
    return Answer([&] {
        // The last call may have stopped within a byte; start codes begin with one.
        const uint8_t* const from =
            reader.current + (reader.bitOffset > 0 && reader.current < reader.end);
        const uint8_t* const code = from + FindStartCode({from, reader.end});
        // Without a code the reader goes to the end and not beyond it. After a code it stands
        // behind it even if the header turns out bad, so a repeated call moves on.
        reader.current = code == reader.end ? code : code + kStartCodeBytes;
        reader.bitOffset = 0;
        if (reader.GetBit() != 0) // forbidden_zero_bit
            throw InvalidSyntax();
        // The comparison with `from` comes first, so that the byte before the searched range isn't
        // touched.
        header.longStartCode = code > from && code[-1] == 0;
        // The bytes 42 01 give type 33, which is a sequence set, layer 0 and a temporal value of
        // 1.
        header.nal_unit_type = reader.GetBits(6);
        header.nuh_layer_id = reader.GetBits(6);
        header.nuh_temporal_id_plus1 = reader.GetBits(3);
    });
}

Status HeaderReader::ReadPPS(BitstreamReader& reader, PPSRecord& pps) {
    return ReadUnit(reader, kPPSUnit, pps, ReadPictureParameters);
}

Status HeaderReader::ReadSPS(BitstreamReader& reader, SPSRecord& sps) {
    return ReadUnit(reader, kSPSUnit, sps, ReadSequenceParameters);
}

} // namespace Wendrix::MfxHwH265Encode
