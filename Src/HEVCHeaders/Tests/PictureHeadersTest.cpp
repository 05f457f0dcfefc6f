// Slice headers and the messages before them, as FFmpeg reads them
#include "FullRecords.h"
#include "HEVCHeaders/BitstreamReader.h"
#include "TracedUnits.h"
#include "UnitStream.h"

using namespace Wendrix::MfxHwH265Encode;

namespace {

// Type 1 is no random access type, so these slices carry an order count and a reference picture
// set, which IDR slices leave out.
constexpr uint8_t kTrailingPicture = 1;
constexpr uint8_t kBufferingPeriod = 0, kPictureTiming = 1; // payload types

// Packs the payload into a scratch packer first, because its size has to be written in front of
// it. The size counts whole bytes, so packPayload must end on a byte boundary or its last bits are
// dropped. Type and size get a single byte each, which holds only below 255: in HEVC a byte of
// 0xFF means that another one follows.
void AddMessage(UnitStream& stream, uint8_t type,
                const std::function<void(BitstreamWriter&)>& packPayload) {
    HeaderPacker packer;
    packPayload(packer.workWriter);
    const auto size = uint32_t(packer.workWriter.current - packer.workWriter.start);
    stream.Add([&](BitstreamWriter& writer) {
        HeaderPacker::PackNALUHeader(writer,
                                     {.nal_unit_type = kPrefixSEIUnit, .nuh_temporal_id_plus1 = 1});
        writer.PutBits(8, type);
        writer.PutBits(8, size);
        writer.PutBitsFromBuffer(8 * size, packer.workBuffer, 0);
        writer.PutStopBitAndAlign(false);
    });
}

// Those that P and B slices with these parameter sets have in common
Elements InterSliceElements(const SliceHeaderRecord& slice) {
    // ExpectElements also rejects names that are read but not expected, so an element belongs here
    // only if both kinds of slice carry it. slice_reserved_flag holds two flags, the first in the
    // higher bit: a value of 1 is read as 0 for [0] and 1 for [1].
    return {
        ELEMENT(slice, first_slice_segment_in_pic_flag),
        ELEMENT(slice, slice_pic_parameter_set_id),
        {"slice_reserved_flag[0]", slice.slice_reserved_flag >> 1},
        {"slice_reserved_flag[1]", slice.slice_reserved_flag & 1},
        ELEMENT(slice, slice_type),
        ELEMENT(slice, pic_output_flag),
        ELEMENT(slice, slice_pic_order_cnt_lsb),
        ELEMENT(slice, short_term_ref_pic_set_sps_flag),
        ELEMENT(slice, num_long_term_sps),
        ELEMENT(slice, num_long_term_pics),
        ELEMENT(slice, slice_temporal_mvp_enabled_flag),
        ELEMENT(slice, slice_sao_luma_flag),
        ELEMENT(slice, slice_sao_chroma_flag),
        ELEMENT(slice, num_ref_idx_active_override_flag),
        ELEMENT(slice, ref_pic_list_modification_flag_l0),
        ELEMENT(slice, cabac_init_flag),
        ELEMENT(slice, collocated_ref_idx),
        ELEMENT(slice, five_minus_max_num_merge_cand),
        ELEMENT(slice, slice_qp_delta),
        ELEMENT(slice, slice_cb_qp_offset),
        ELEMENT(slice, slice_cr_qp_offset),
        ELEMENT(slice, deblocking_filter_override_flag),
        ELEMENT(slice, slice_loop_filter_across_slices_enabled_flag),
        ELEMENT(slice, num_entry_point_offsets),
    };
}

// Predicts from the sequence's third set and from two long-term pictures.
SliceHeaderRecord MakePSlice() {
    // The fields depend on one another. The first entry of longTermPics is picked from the
    // sequence's list by lt_idx_sps, the second is spelled out. Three active references
    // (num_ref_idx_l0_active_minus1 = 2, written only because the override flag is 1) call for
    // three values in list_entry_l0 and limit collocated_ref_idx to 2. Two short-term pictures and
    // the second long-term one are used, so at least three candidates exist and a list entry of 2
    // is in range.
    return {
        .slice_pic_parameter_set_id = 33,
        .slice_reserved_flag = 1,
        .slice_type = kSliceP,
        .short_term_ref_pic_set_idx = 2,
        .pic_output_flag = 1,
        .short_term_ref_pic_set_sps_flag = 1,
        .num_long_term_sps = 1,
        .first_slice_segment_in_pic_flag = 1,
        .slice_temporal_mvp_enabled_flag = 1,
        .slice_sao_luma_flag = 1,
        .num_ref_idx_active_override_flag = 1,
        .cabac_init_flag = 1,
        .collocated_from_l0_flag = 1,
        .collocated_ref_idx = 2,
        .five_minus_max_num_merge_cand = 3,
        .num_ref_idx_l0_active_minus1 = 2,
        .slice_pic_order_cnt_lsb = 1001,
        .num_long_term_pics = 1,
        .slice_qp_delta = -6,
        .slice_cb_qp_offset = -5,
        .slice_cr_qp_offset = 6,
        .deblocking_filter_override_flag = 1,
        .slice_loop_filter_across_slices_enabled_flag = 1,
        .slice_beta_offset_div2 = 3,
        .slice_tc_offset_div2 = -4,
        .shortTermRefPicSet = MakeFullSPS().short_term_ref_pic_sets[2], // two are used
        .longTermPics = {{.lt_idx_sps = 1},
                         {.used_by_curr_pic_lt_flag = 1,
                          .delta_poc_msb_present_flag = 1,
                          .poc_lsb_lt = 900,
                          .delta_poc_msb_cycle_lt = 11}},
        .ref_pic_list_modification_flag_l0 = 1,
        .list_entry_l0 = {2, 0, 1},
    };
}

// The two long-term entries yield different names, since the one from the sequence's list has
// neither poc_lsb_lt nor used_by_curr_pic_lt_flag in the slice. delta_poc_msb_cycle_lt follows
// only a present flag of 1, hence [1] without [0]. collocated_from_l0_flag must not be listed:
// only B slices carry it, and for P slices it is taken as 1.
Elements PSliceElements(const SliceHeaderRecord& slice) {
    const LongTermPicEntry &first = slice.longTermPics[0], &second = slice.longTermPics[1];
    Elements elements = InterSliceElements(slice);
    elements.insert({
        ELEMENT(slice, short_term_ref_pic_set_idx),
        {"lt_idx_sps[0]", first.lt_idx_sps},
        {"delta_poc_msb_present_flag[0]", first.delta_poc_msb_present_flag},
        {"poc_lsb_lt[1]", second.poc_lsb_lt},
        {"used_by_curr_pic_lt_flag[1]", second.used_by_curr_pic_lt_flag},
        {"delta_poc_msb_present_flag[1]", second.delta_poc_msb_present_flag},
        {"delta_poc_msb_cycle_lt[1]", second.delta_poc_msb_cycle_lt},
        ELEMENT(slice, num_ref_idx_l0_active_minus1),
        ELEMENT(slice, list_entry_l0[0]),
        ELEMENT(slice, list_entry_l0[1]),
        ELEMENT(slice, list_entry_l0[2]),
        ELEMENT(slice, slice_deblocking_filter_disabled_flag),
        ELEMENT(slice, slice_beta_offset_div2),
        ELEMENT(slice, slice_tc_offset_div2),
    });
    return elements;
}

// Has a set of its own, predicted from the sequence's second: distances -1 to -4.
SliceHeaderRecord MakeBSlice() {
    // short_term_ref_pic_set_sps_flag stays 0, so the set is written into the slice itself. Its
    // shift is (1 - 2 * delta_rps_sign) * (abs_delta_rps_minus1 + 1) = -1 * 2 = -2. Only the
    // pictures at -1 and -4 are used, so list_entry_l1 can hold just 0 and 1, and its three
    // entries must repeat one. collocated_from_l0_flag stays 0 as well, which makes
    // collocated_ref_idx an index into list 1.
    return {
        .slice_pic_parameter_set_id = 33,
        .slice_type = kSliceB,
        .first_slice_segment_in_pic_flag = 1,
        .slice_temporal_mvp_enabled_flag = 1,
        .mvd_l1_zero_flag = 1,
        .collocated_ref_idx = 1,
        .num_ref_idx_l0_active_minus1 = 1, // as the picture's parameter set says
        .num_ref_idx_l1_active_minus1 = 2,
        .slice_pic_order_cnt_lsb = 1002,
        .shortTermRefPicSet =
            {.inter_ref_pic_set_prediction_flag = 1,
             .delta_idx_minus1 = 1,
             .delta_rps_sign = 1,
             .abs_delta_rps_minus1 = 1,
             .num_negative_pics = 4,
             .pics = {{1, 0, -1, 0, 0}, {0, 1, -2, 0, 1}, {0, 1, -3, 0, 1}, {1, 0, -4, 0, 0}}},
        .ref_pic_list_modification_flag_l1 = 1,
        .list_entry_l1 = {1, 0, 1},
    };
}

// The set's flags are repeated by hand and must match the first two values of each row of pics in
// MakeBSlice. use_delta_flag is in the stream only where used_by_curr_pic_flag is 0, so rows 0 and
// 3 have none. The counts of active references are missing because the override flag is 0: the
// reader takes them from the picture's parameter set, and learns there that three list_entry_l1
// values follow.
Elements BSliceElements(const SliceHeaderRecord& slice) {
    Elements elements = InterSliceElements(slice);
    elements.insert({
        {"inter_ref_pic_set_prediction_flag", 1},
        {"delta_idx_minus1", 1},
        {"delta_rps_sign", 1},
        {"abs_delta_rps_minus1", 1},
        {"used_by_curr_pic_flag[0]", 1},
        {"used_by_curr_pic_flag[1]", 0},
        {"use_delta_flag[1]", 1},
        {"used_by_curr_pic_flag[2]", 0},
        {"use_delta_flag[2]", 1},
        {"used_by_curr_pic_flag[3]", 1},
        ELEMENT(slice, ref_pic_list_modification_flag_l1),
        ELEMENT(slice, list_entry_l1[0]),
        ELEMENT(slice, list_entry_l1[1]),
        ELEMENT(slice, list_entry_l1[2]),
        ELEMENT(slice, mvd_l1_zero_flag),
        ELEMENT(slice, collocated_from_l0_flag),
    });
    return elements;
}

} // namespace

// The parameter sets go first, because the reader needs them to know which slice elements are
// present and how long they are. Two segments of one IDR picture follow, then a P and a B picture.
// Units keep the order of adding: 0 to 2 are the sets, 3 to 6 the slices.
TEST(PictureHeaders, FFmpegReadsSlicesOfEveryType) {
    const SPSRecord sps = MakeFullSPS();
    const PPSRecord pps = MakeFullPPS();
    const SliceHeaderRecord pSlice = MakePSlice(), bSlice = MakeBSlice();
    UnitStream stream;
    stream.AddParameterSets(MakeFullVPS(), sps, pps);
    stream.AddSlice(kIDRWithLeadingPictures, sps, pps,
                    {.no_output_of_prior_pics_flag = 1,
                     .slice_pic_parameter_set_id = 33,
                     .slice_type = kSliceI,
                     .pic_output_flag = 1,
                     .first_slice_segment_in_pic_flag = 1,
                     .slice_sao_chroma_flag = 1,
                     .slice_qp_delta = 8});
    // A dependent segment takes the rest of its header from the slice before it, so it must come
    // after an independent one of the same picture. Its address is written because
    // first_slice_segment_in_pic_flag is 0.
    stream.AddSlice(kIDRWithLeadingPictures, sps, pps,
                    {.slice_pic_parameter_set_id = 33,
                     .dependent_slice_segment_flag = 1,
                     .slice_segment_address = 77});
    stream.AddSlice(kTrailingPicture, sps, pps, pSlice);
    stream.AddSlice(kTrailingPicture, sps, pps, bSlice);

    const std::vector<Elements> units = TraceUnits(stream.Contents());
    // Has to stop the test, since the indexes below would reach past the end of a shorter vector.
    ASSERT_EQ(units.size(), 7);
    ExpectElements(units[3], Join(HeaderElements(kIDRWithLeadingPictures),
                                  Elements{{"first_slice_segment_in_pic_flag", 1},
                                           {"no_output_of_prior_pics_flag", 1},
                                           {"slice_pic_parameter_set_id", 33},
                                           {"slice_reserved_flag[0]", 0},
                                           {"slice_reserved_flag[1]", 0},
                                           {"slice_type", 2},
                                           {"pic_output_flag", 1},
                                           {"slice_sao_luma_flag", 0},
                                           {"slice_sao_chroma_flag", 1},
                                           {"slice_qp_delta", 8},
                                           {"slice_cb_qp_offset", 0},
                                           {"slice_cr_qp_offset", 0},
                                           {"deblocking_filter_override_flag", 0},
                                           {"slice_loop_filter_across_slices_enabled_flag", 0},
                                           {"num_entry_point_offsets", 0}}));
    ExpectElements(units[4], Join(HeaderElements(kIDRWithLeadingPictures),
                                  Elements{{"first_slice_segment_in_pic_flag", 0},
                                           {"no_output_of_prior_pics_flag", 0},
                                           {"slice_pic_parameter_set_id", 33},
                                           {"dependent_slice_segment_flag", 1},
                                           {"slice_segment_address", 77},
                                           {"num_entry_point_offsets", 0}}));
    ExpectElements(units[5], Join(HeaderElements(kTrailingPicture), PSliceElements(pSlice)));
    ExpectElements(units[6], Join(HeaderElements(kTrailingPicture), BSliceElements(bSlice)));
}

// With separate planes each slice names its plane in colour_plane_id. slice_qp_delta comes later
// in the header, so its value shows that the reader is still in step after that number. Turning
// sample adaptive offset off removes both of its flags from the slice.
TEST(PictureHeaders, FFmpegReadsSlicesOfSeparatePlanes) {
    SPSRecord sps = MakeFullSPS();
    sps.separate_colour_plane_flag = 1;
    sps.sample_adaptive_offset_enabled_flag = 0;
    const PPSRecord pps = MakeFullPPS();
    UnitStream stream;
    stream.AddParameterSets(MakeFullVPS(), sps, pps);
    stream.AddSlice(kIDRWithLeadingPictures, sps, pps,
                    {.slice_pic_parameter_set_id = 33,
                     .slice_type = kSliceI,
                     .colour_plane_id = 2,
                     .first_slice_segment_in_pic_flag = 1,
                     .slice_qp_delta = 9});
    // Not const, because operator[] may insert: a name that was not read becomes 0, which fails
    // against 2 and 9.
    std::vector<Elements> units = TraceUnits(stream.Contents());
    ASSERT_EQ(units.size(), 4);
    EXPECT_EQ(units[3]["colour_plane_id"], 2);
    EXPECT_EQ(units[3]["slice_qp_delta"], 9);
}

// The lengths of the payloads' fields come from the HRD in the sequence's set, so the packers get
// sps.vui and the sets precede the messages. Each message stands before the slice of its picture.
// With the delimiter at 0 and the sets at 1 to 3, the messages are units 4 and 6.
TEST(PictureHeaders, FFmpegReadsMessages) {
    SPSRecord sps = MakeFullSPS();
    // A buffering period carries irap_cpb_params_present_flag only if this flag is 0. The former,
    // set to 1 below, then brings in the alternative delays and offsets, the last two values of
    // each row in nal.
    sps.vui.hrd.sub_pic_hrd_params_present_flag = 0;
    const PPSRecord pps = MakeFullPPS();
    // dpb_delay_offset, like pic_dpb_output_delay below, needs all 32 bits. ELEMENT widens both to
    // int64_t, so they compare as positive numbers.
    const BufferingPeriodRecord buffering{.bp_seq_parameter_set_id = 6,
                                          .irap_cpb_params_present_flag = 1,
                                          .concatenation_flag = 1,
                                          .cpb_delay_offset = 1000000,
                                          .dpb_delay_offset = 0x80000001,
                                          .au_cpb_removal_delay_delta_minus1 = 3,
                                          .nal = {{4, 5, 6, 7}, {80, 90, 100, 110}}};
    const PicTimingRecord timing{.pic_struct = 7,
                                 .source_scan_type = 1,
                                 .au_cpb_removal_delay_minus1 = 0xABCDE,
                                 .pic_dpb_output_delay = 0x87654321};
    UnitStream stream;
    stream.Add([](BitstreamWriter& writer) { HeaderPacker::PackAUD(writer, 2); });
    stream.AddParameterSets(MakeFullVPS(), sps, pps);
    AddMessage(stream, kBufferingPeriod, [&](BitstreamWriter& writer) {
        HeaderPacker::PackBufferingPeriodSEI(writer, sps.vui, buffering);
    });
    stream.AddSlice(kIDRWithLeadingPictures, sps, pps,
                    {.slice_pic_parameter_set_id = 33,
                     .slice_type = kSliceI,
                     .first_slice_segment_in_pic_flag = 1});
    AddMessage(stream, kPictureTiming, [&](BitstreamWriter& writer) {
        HeaderPacker::PackPicTimingSEI(writer, sps.vui, timing);
    });
    stream.AddSlice(kTrailingPicture, sps, pps, MakePSlice());

    const std::vector<Elements> units = TraceUnits(stream.Contents());
    ASSERT_EQ(units.size(), 8);
    ExpectElements(units[0], Join(HeaderElements(kAUDUnit), Elements{{"pic_type", 2}}));
    ExpectElements(units[4], Join(HeaderElements(kPrefixSEIUnit),
                                  Elements{{"last_payload_type_byte", kBufferingPeriod},
                                           {"last_payload_size_byte", 33},
                                           ELEMENT(buffering, bp_seq_parameter_set_id),
                                           ELEMENT(buffering, irap_cpb_params_present_flag),
                                           ELEMENT(buffering, concatenation_flag),
                                           ELEMENT(buffering, cpb_delay_offset),
                                           ELEMENT(buffering, dpb_delay_offset),
                                           ELEMENT(buffering, au_cpb_removal_delay_delta_minus1),
                                           {"nal_initial_cpb_removal_delay[0]", 4},
                                           {"nal_initial_cpb_removal_offset[0]", 5},
                                           {"nal_initial_alt_cpb_removal_delay[0]", 6},
                                           {"nal_initial_alt_cpb_removal_offset[0]", 7},
                                           {"nal_initial_cpb_removal_delay[1]", 80},
                                           {"nal_initial_cpb_removal_offset[1]", 90},
                                           {"nal_initial_alt_cpb_removal_delay[1]", 100},
                                           {"nal_initial_alt_cpb_removal_offset[1]", 110}}));
    // The size can be checked by hand: 4 + 2 + 1 bits for the first three fields, at least 20 for
    // 0xABCDE and 32 for 0x87654321 make 59 or more, which takes 8 bytes.
    ExpectElements(units[6], Join(HeaderElements(kPrefixSEIUnit),
                                  Elements{{"last_payload_type_byte", kPictureTiming},
                                           {"last_payload_size_byte", 8},
                                           ELEMENT(timing, pic_struct),
                                           ELEMENT(timing, source_scan_type),
                                           ELEMENT(timing, duplicate_flag),
                                           ELEMENT(timing, au_cpb_removal_delay_minus1),
                                           ELEMENT(timing, pic_dpb_output_delay)}));
}

// So that an encoder can find both in a finished header, or leave the rest to others
TEST(PictureHeaders, PositionsAndPartialForm) {
    const SPSRecord sps = MakeFullSPS();
    const PPSRecord pps = MakeFullPPS();
    const NALUnitHeaderWord header{.nal_unit_type = kTrailingPicture, .nuh_temporal_id_plus1 = 1};
    SliceHeaderRecord slice = MakePSlice();
    // The header begins three bits into the buffer, while the reported positions count from the
    // header's own first bit. readFrom adds the three again: position 12 becomes 15, which is bit
    // 7 of byte 1.
    constexpr uint8_t kStartBit = 3;
    uint32_t qpDelta[2], sao[2], ends[2];
    for (const bool partial : {false, true}) {
        uint8_t bytes[64];
        BitstreamWriter writer(bytes, sizeof(bytes), kStartBit);
        HeaderPacker::PackSSH(writer, header, sps, pps, slice, &qpDelta[partial], partial,
                              &sao[partial]);
        ends[partial] = uint32_t(writer.current - writer.start) * 8 + writer.bitOffset - kStartBit;
        const auto readFrom = [&](uint32_t position) {
            position += kStartBit;
            return BitstreamReader(bytes + position / 8, 16, position % 8);
        };
        EXPECT_EQ(readFrom(qpDelta[partial]).GetSE(), slice.slice_qp_delta);
        // Luma flag 1 and chroma flag 0 stand side by side and read as binary 10.
        EXPECT_EQ(readFrom(sao[partial]).GetBits(2), 2);
    }
    // Missing are a flag and the set's number in front, and the alignment.
    EXPECT_EQ(qpDelta[false] - qpDelta[true], 12);
    // The flag takes 1 bit. The set's number 33 is coded as 34, binary 100010, behind five zeros:
    // 11 bits, so 12 in all.
    EXPECT_EQ(sao[false] - sao[true], 12);
    // Alignment is a 1 and then zeros up to the next byte, so it adds at least one bit. An end at
    // bit 115 of the buffer moves to 115 / 8 * 8 + 8 = 120, and one at 120, though on a boundary,
    // to 128.
    EXPECT_EQ(ends[false] + kStartBit, (ends[true] + 12 + kStartBit) / 8 * 8 + 8);

    slice = {.dependent_slice_segment_flag = 1};
    // A dependent segment has neither element, and PackSSH must then leave both outputs alone. The
    // preset 12345 tells an untouched variable from one set to 0.
    qpDelta[0] = sao[0] = 12345;
    HeaderPacker packer;
    HeaderPacker::PackSSH(packer.workWriter, header, sps, pps, slice, &qpDelta[0], false, &sao[0]);
    EXPECT_EQ(qpDelta[0], 12345);
    EXPECT_EQ(sao[0], 12345);
}
