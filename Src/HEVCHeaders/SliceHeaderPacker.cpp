/*
 * Writes the header of an HEVC slice segment from the records of its sequence, its picture and the
 * slice itself. PackSSH fixes the order of the parts, and the helpers each append one part to the
 * same writer. Many elements are present or have their length only by what the parameter sets say,
 * so these must be the ones that the decoder gets. Fields that are left out of the stream still
 * steer later conditions, so the slice record has to hold the values that a decoder would infer.
 */
#include "HEVCHeaders/HeaderPacker.h"

#include <array>
#include <bit>

namespace Wendrix::MfxHwH265Encode {
namespace {

// The length of a field that tells so many values apart
uint32_t CountBits(uint32_t values) {
    // 5 values need bit_width(4) = 3 bits, and 8 still need 3. A single value takes no bits. 0 is
    // caught as well, since values - 1 would wrap around.
    return values > 1 ? std::bit_width(values - 1) : 0;
}

// Blocks that the right or lower edge cuts count as whole ones: 1920 x 1080 in blocks of 64 gives
// 30 x 17 = 510, and so addresses of 9 bits.
uint32_t CountTreeBlocks(const SPSRecord& sps) {
    const uint32_t log2Size = sps.log2_min_luma_coding_block_size_minus3 + 3 +
                              sps.log2_diff_max_min_luma_coding_block_size;
    const uint32_t rounding = (1u << log2Size) - 1;
    return ((sps.pic_width_in_luma_samples + rounding) >> log2Size) *
           ((sps.pic_height_in_luma_samples + rounding) >> log2Size);
}

// Counts from the bit where the writer began, not from its first byte. Begun at bit 3 and now at
// bit 1 two bytes on, that is 16 - 3 + 1 = 14. A null pointer means that nobody asks.
void ReportPosition(const BitstreamWriter& writer, uint32_t* bitOffset) {
    if (bitOffset)
        *bitOffset = uint32_t(writer.current - writer.start) * 8 - writer.initialBitOffset +
                     writer.bitOffset;
}

void PackAddress(BitstreamWriter& writer, uint8_t unitType, const SPSRecord& sps,
                 const PPSRecord& pps, const SliceHeaderRecord& slice) {
    writer.PutBit(slice.first_slice_segment_in_pic_flag);
    if (unitType >= kFirstIRAPUnit && unitType <= kLastIRAPUnit)
        writer.PutBit(slice.no_output_of_prior_pics_flag);
    writer.PutUE(slice.slice_pic_parameter_set_id);
    // The first segment begins at block 0 and can't depend on another, so neither element is
    // written. PackSSH still tests the dependent flag, which must be 0 here.
    if (slice.first_slice_segment_in_pic_flag)
        return;
    if (pps.dependent_slice_segments_enabled_flag)
        writer.PutBit(slice.dependent_slice_segment_flag);
    writer.PutBits(CountBits(CountTreeBlocks(sps)), slice.slice_segment_address);
}

void PackLongTermPictures(BitstreamWriter& writer, const SPSRecord& sps,
                          const SliceHeaderRecord& slice) {
    // Without candidates in the sequence this number isn't written, but the loop below still adds
    // it, so it must be 0 then.
    if (sps.num_long_term_ref_pics_sps > 0)
        writer.PutUE(slice.num_long_term_sps);
    writer.PutUE(slice.num_long_term_pics);
    for (int i = 0; i < slice.num_long_term_sps + slice.num_long_term_pics; ++i) {
        const LongTermPicEntry& picture = slice.longTermPics[i];
        // Pictures chosen from the sequence's list come first and need just an index, which has no
        // bits when the list has one entry. The others carry their own order count and flag.
        if (i < slice.num_long_term_sps) {
            writer.PutBits(CountBits(sps.num_long_term_ref_pics_sps), picture.lt_idx_sps);
        } else {
            writer.PutBits(sps.log2_max_pic_order_cnt_lsb_minus4 + 4, picture.poc_lsb_lt);
            writer.PutBit(picture.used_by_curr_pic_lt_flag);
        }
        writer.PutBit(picture.delta_poc_msb_present_flag);
        if (picture.delta_poc_msb_present_flag)
            writer.PutUE(picture.delta_poc_msb_cycle_lt);
    }
}

void PackReferencePictures(BitstreamWriter& writer, const SPSRecord& sps,
                           const SliceHeaderRecord& slice) {
    writer.PutBits(sps.log2_max_pic_order_cnt_lsb_minus4 + 4, slice.slice_pic_order_cnt_lsb);
    writer.PutBit(slice.short_term_ref_pic_set_sps_flag);
    if (slice.short_term_ref_pic_set_sps_flag) {
        writer.PutBits(CountBits(sps.num_short_term_ref_pic_sets),
                       slice.short_term_ref_pic_set_idx);
    } else {
        // Behind the sequence's sets, since it may be predicted from one of them
        std::array sets = std::to_array(sps.short_term_ref_pic_sets);
        // The sequence is const, so the slice's set joins a copy. The array needs a free place
        // behind the sequence's sets.
        sets[sps.num_short_term_ref_pic_sets] = slice.shortTermRefPicSet;
        HeaderPacker::PackShortTermRefPicSet(writer, sets.data(), sps.num_short_term_ref_pic_sets,
                                             sps.num_short_term_ref_pic_sets);
    }
    if (sps.long_term_ref_pics_present_flag)
        PackLongTermPictures(writer, sps, slice);
    if (sps.sps_temporal_mvp_enabled_flag)
        writer.PutBit(slice.slice_temporal_mvp_enabled_flag);
}

// Reads the slice's own set even when the stream only names one of the sequence's, so the caller
// must fill it in both cases. The same goes for the flags of long-term pictures that were chosen
// by index.
uint32_t CountUsedPictures(const SliceHeaderRecord& slice) {
    const ShortTermRPSRecord& set = slice.shortTermRefPicSet;
    uint32_t count = 0;
    for (int i = 0; i < set.num_negative_pics + set.num_positive_pics; ++i)
        count += set.pics[i].used_by_curr_pic_sx_flag;
    for (int i = 0; i < slice.num_long_term_sps + slice.num_long_term_pics; ++i)
        count += slice.longTermPics[i].used_by_curr_pic_lt_flag;
    return count;
}

// lastEntry is included, as the callers pass a number of active entries minus 1. An unmodified
// list costs the flag alone.
void PackListModification(BitstreamWriter& writer, bool isModified, const uint8_t* entries,
                          uint32_t lastEntry, uint32_t entryBits) {
    writer.PutBit(isModified);
    for (uint32_t i = 0; isModified && i <= lastEntry; ++i)
        writer.PutBits(entryBits, entries[i]);
}

void PackInterPrediction(BitstreamWriter& writer, const PPSRecord& pps,
                         const SliceHeaderRecord& slice) {
    const bool isB = slice.slice_type == kSliceB;
    writer.PutBit(slice.num_ref_idx_active_override_flag);
    if (slice.num_ref_idx_active_override_flag) {
        writer.PutUE(slice.num_ref_idx_l0_active_minus1);
        if (isB)
            writer.PutUE(slice.num_ref_idx_l1_active_minus1);
    }
    // With a single picture there is nothing to reorder, and the decoder expects no flags. With 3
    // pictures each entry takes 2 bits.
    const uint32_t usedPictures = CountUsedPictures(slice);
    if (pps.lists_modification_present_flag && usedPictures > 1) {
        const uint32_t entryBits = CountBits(usedPictures);
        PackListModification(writer, slice.ref_pic_list_modification_flag_l0, slice.list_entry_l0,
                             slice.num_ref_idx_l0_active_minus1, entryBits);
        if (isB)
            PackListModification(writer, slice.ref_pic_list_modification_flag_l1,
                                 slice.list_entry_l1, slice.num_ref_idx_l1_active_minus1,
                                 entryBits);
    }
    if (isB)
        writer.PutBit(slice.mvd_l1_zero_flag);
    if (pps.cabac_init_present_flag)
        writer.PutBit(slice.cabac_init_flag);
    if (slice.slice_temporal_mvp_enabled_flag) {
        if (isB)
            writer.PutBit(slice.collocated_from_l0_flag);
        // A P slice doesn't write the flag but is tested by it, so it must be 1 there. The index
        // is left out when the list has one entry to choose from.
        if (slice.collocated_from_l0_flag ? slice.num_ref_idx_l0_active_minus1 > 0
                                          : slice.num_ref_idx_l1_active_minus1 > 0)
            writer.PutUE(slice.collocated_ref_idx);
    }
    writer.PutUE(slice.five_minus_max_num_merge_cand);
}

void PackQuantizers(BitstreamWriter& writer, const PPSRecord& pps, const SliceHeaderRecord& slice) {
    writer.PutSE(slice.slice_qp_delta);
    if (pps.pps_slice_chroma_qp_offsets_present_flag) {
        writer.PutSE(slice.slice_cb_qp_offset);
        writer.PutSE(slice.slice_cr_qp_offset);
    }
}

void PackLoopFilters(BitstreamWriter& writer, const PPSRecord& pps,
                     const SliceHeaderRecord& slice) {
    if (pps.deblocking_filter_override_enabled_flag)
        writer.PutBit(slice.deblocking_filter_override_flag);
    // Where the picture parameter set allows no override, the flag isn't written and must be 0, or
    // elements would follow that no decoder expects.
    if (slice.deblocking_filter_override_flag) {
        writer.PutBit(slice.slice_deblocking_filter_disabled_flag);
        if (!slice.slice_deblocking_filter_disabled_flag) {
            writer.PutSE(slice.slice_beta_offset_div2);
            writer.PutSE(slice.slice_tc_offset_div2);
        }
    }
    // Uses the disabled flag even when it wasn't written, so it must then hold the picture
    // parameter set's value. When neither filter runs, the flag about slice borders is left out.
    const bool hasLoopFilter = slice.slice_sao_luma_flag || slice.slice_sao_chroma_flag ||
                               !slice.slice_deblocking_filter_disabled_flag;
    if (pps.pps_loop_filter_across_slices_enabled_flag && hasLoopFilter)
        writer.PutBit(slice.slice_loop_filter_across_slices_enabled_flag);
}

} // namespace

// With `partial`, the unit header is followed at once by the elements behind the address, and the
// stop bit and alignment are left out. The two offsets are set only when their element is reached:
// a dependent segment sets neither, and saoBitOffset also needs the sequence to enable that
// filter.
void HeaderPacker::PackSSH(BitstreamWriter& writer, const NALUnitHeaderWord& header,
                           const SPSRecord& sps, const PPSRecord& pps,
                           const SliceHeaderRecord& slice, uint32_t* qpDeltaBitOffset, bool partial,
                           uint32_t* saoBitOffset) {
    PackNALUHeader(writer, header);
    if (!partial)
        PackAddress(writer, header.nal_unit_type, sps, pps, slice);
    if (!slice.dependent_slice_segment_flag) {
        writer.PutBits(pps.num_extra_slice_header_bits, slice.slice_reserved_flag);
        writer.PutUE(slice.slice_type);
        if (pps.output_flag_present_flag)
            writer.PutBit(slice.pic_output_flag);
        if (sps.separate_colour_plane_flag)
            writer.PutBits(2, slice.colour_plane_id);
        // An IDR picture refers to no earlier ones, so its order count and reference sets aren't
        // in the stream.
        if (header.nal_unit_type != kIDRWithLeadingPictures &&
            header.nal_unit_type != kIDRWithoutLeadingPictures)
            PackReferencePictures(writer, sps, slice);
        if (sps.sample_adaptive_offset_enabled_flag) {
            ReportPosition(writer, saoBitOffset);
            writer.PutBit(slice.slice_sao_luma_flag);
            writer.PutBit(slice.slice_sao_chroma_flag);
        }
        if (slice.slice_type != kSliceI)
            PackInterPrediction(writer, pps, slice);
        // Nothing may be written between this and PackQuantizers, whose first element is the one
        // reported.
        ReportPosition(writer, qpDeltaBitOffset);
        PackQuantizers(writer, pps, slice);
        PackLoopFilters(writer, pps, slice);
    }
    if (pps.tiles_enabled_flag || pps.entropy_coding_sync_enabled_flag)
        writer.PutUE(slice.num_entry_point_offsets);
    if (!partial)
        writer.PutStopBitAndAlign(false);
}

} // namespace Wendrix::MfxHwH265Encode
