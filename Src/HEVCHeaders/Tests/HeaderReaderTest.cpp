#include "HEVCHeaders/HeaderReader.h"
#include "FullRecords.h"
#include "UnitStream.h"

#include <algorithm>
#include <cstring>

using namespace Wendrix::MfxHwH265Encode;

namespace {

BitstreamReader MakeReader(const Bytes& bytes) {
    return {bytes.data(), uint32_t(bytes.size())};
}

// Records whose old contents nobody may see
template<class Record>
Record MakeUsed() {
    Record record;
    std::memset(&record, 0xAA, sizeof(record));
    return record;
}

Bytes PackUnit(const std::function<void(BitstreamWriter&)>& pack) {
    UnitStream stream;
    stream.Add(pack);
    return stream.Contents();
}

Bytes Pack(const SPSRecord& sps) {
    return PackUnit([&](BitstreamWriter& writer) { HeaderPacker::PackSPS(writer, sps); });
}

Bytes Pack(const PPSRecord& pps) {
    return PackUnit([&](BitstreamWriter& writer) { HeaderPacker::PackPPS(writer, pps); });
}

Status Read(const Bytes& bytes, SPSRecord& sps) {
    BitstreamReader reader = MakeReader(bytes);
    return HeaderReader::ReadSPS(reader, sps);
}

Status Read(const Bytes& bytes, PPSRecord& pps) {
    BitstreamReader reader = MakeReader(bytes);
    return HeaderReader::ReadPPS(reader, pps);
}

} // namespace

TEST(HeaderReader, UnitHeaders) {
    const struct {
        Bytes bytes;
        Status status;
        NALUnitHeaderWord header;
    } cases[] = {
        {{0, 0, 0, 1, 0x40, 1}, Status::Success, {1, 32, 0, 1}},
        {{0, 0, 1, 0x42, 1}, Status::Success, {0, 33, 0, 1}},
        {{9, 0, 0, 0, 0, 1, 0x27, 0xFF}, Status::Success, {1, 19, 63, 7}},
        {{0, 0, 1, 0xC0, 1}, Status::Invalid, {}},
        {{0, 0, 1, 0x40}, Status::Invalid, {}},
        {{0, 0, 2, 0x40, 1}, Status::Invalid, {}},
        {{}, Status::Invalid, {}},
    };
    for (const auto& [bytes, status, expected] : cases) {
        BitstreamReader reader = MakeReader(bytes);
        NALUnitHeaderWord header{};
        ASSERT_EQ(HeaderReader::ReadNALUHeader(reader, header), status);
        EXPECT_TRUE(reader.emulationPrevention);
        if (status != Status::Success)
            continue;
        EXPECT_EQ(header.longStartCode, expected.longStartCode);
        EXPECT_EQ(header.nal_unit_type, expected.nal_unit_type);
        EXPECT_EQ(header.nuh_layer_id, expected.nuh_layer_id);
        EXPECT_EQ(header.nuh_temporal_id_plus1, expected.nuh_temporal_id_plus1);
    }
}

// x265's sets, read one after the other and packed again, are the same bytes.
TEST(HeaderReader, X265sParameterSets) {
    const char* const cases[] = {
        "-pix_fmt yuv420p -x265-params log-level=none",
        "-pix_fmt yuv420p10le -x265-params log-level=none:ctu=16:min-cu-size=16:ref=5:bframes=8:"
        "log2-max-poc-lsb=12:temporal-layers=1:no-sao=1:no-wpp=1:deblock=-3,2:cbqpoffs=-4:crqpoffs="
        "5",
        "-vf setsar=1234/567 -pix_fmt yuv420p -x265-params "
        "log-level=none:bitrate=300:vbv-maxrate=300:vbv-bufsize=400:"
        "hrd=1:interlace=tff:overscan=crop:videoformat=pal:range=full:colorprim=bt470bg:"
        "transfer=bt470bg:colormatrix=bt470bg:chromaloc=2:display-window=2,4,6,8",
    };
    for (const std::string coding : cases) {
        SCOPED_TRACE(coding);
        const Bytes stream = RunTool("ffmpeg -v error -f lavfi -i testsrc=s=200x120 -frames:v 2 "
                                     "-c:v libx265 " +
                                     coding + " -f hevc -");
        BitstreamReader reader = MakeReader(stream);
        auto sps = MakeUsed<SPSRecord>();
        auto pps = MakeUsed<PPSRecord>();
        ASSERT_EQ(HeaderReader::ReadSPS(reader, sps), Status::Success);
        ASSERT_EQ(HeaderReader::ReadPPS(reader, pps), Status::Success);
        EXPECT_LE(200, sps.pic_width_in_luma_samples);

        UnitStream packed;
        packed.AddParameterSets({.layers = sps.layers,
                                 .vps_max_sub_layers_minus1 = sps.sps_max_sub_layers_minus1,
                                 .vps_temporal_id_nesting_flag = sps.sps_temporal_id_nesting_flag},
                                sps, pps);
        const Bytes& sets = packed.Contents();
        ASSERT_LT(sets.size() + 3, stream.size());
        EXPECT_TRUE(std::equal(sets.begin(), sets.end(), stream.begin()));
        EXPECT_EQ(stream[sets.size()] + stream[sets.size() + 1], 0); // the next start code
    }
}

TEST(HeaderReader, EveryPart) {
    const SPSRecord written = MakeFullSPS();
    auto sps = MakeUsed<SPSRecord>();
    ASSERT_EQ(Read(Pack(written), sps), Status::Success);
    EXPECT_EQ(Pack(sps), Pack(written));
    for (int set = 0; set < written.num_short_term_ref_pic_sets; ++set) {
        const ShortTermRPSRecord& expected = written.short_term_ref_pic_sets[set];
        const ShortTermRPSRecord& actual = sps.short_term_ref_pic_sets[set];
        ASSERT_EQ(actual.num_negative_pics, expected.num_negative_pics);
        ASSERT_EQ(actual.num_positive_pics, expected.num_positive_pics);
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(actual.pics[i].deltaPoc, expected.pics[i].deltaPoc);
            EXPECT_EQ(actual.pics[i].used_by_curr_pic_sx_flag,
                      expected.pics[i].used_by_curr_pic_sx_flag);
        }
    }

    auto pps = MakeUsed<PPSRecord>();
    ASSERT_EQ(Read(Pack(MakeFullPPS()), pps), Status::Success);
    EXPECT_EQ(Pack(pps), Pack(MakeFullPPS()));
    EXPECT_EQ(pps.column_widths[0], 5);
}

// A set that was cut must not go on into the next unit, which can still be read.
TEST(HeaderReader, CutSets) {
    constexpr size_t kHeaderBytes = 6;
    const Bytes sequence = Pack(MakeFullSPS()), picture = Pack(MakeFullPPS());
    SPSRecord sps;
    PPSRecord pps;
    for (size_t size = 0; size < picture.size(); ++size)
        EXPECT_EQ(Read({picture.begin(), picture.begin() + ptrdiff_t(size)}, pps), Status::Invalid)
            << size;
    for (size_t size = 0; size < sequence.size(); ++size) {
        Bytes stream(sequence.begin(), sequence.begin() + ptrdiff_t(size));
        EXPECT_EQ(Read(stream, sps), Status::Invalid) << size;
        stream.insert(stream.end(), picture.begin(), picture.end());
        BitstreamReader reader = MakeReader(stream);
        EXPECT_EQ(HeaderReader::ReadSPS(reader, sps), Status::Invalid) << size;
        if (size >= kHeaderBytes) {
            EXPECT_EQ(HeaderReader::ReadPPS(reader, pps), Status::Success) << size;
        }
    }
}

// Whatever a changed bit makes of a set: what can be read is what was written.
TEST(HeaderReader, ChangedBits) {
    const auto check = [](auto record, auto pack, auto read, int lossyChanges) {
        const auto packUnit = [&] {
            HeaderPacker packer;
            pack(packer.workWriter, record);
            return Bytes(packer.workBuffer, packer.workWriter.current);
        };
        const Bytes unit = packUnit();
        std::map<Status, int> answers;
        int lost = 0;
        for (size_t bit = 6 * 8; bit < 8 * unit.size(); ++bit) {
            Bytes changed = unit;
            changed[bit / 8] ^= 0x80 >> bit % 8;
            BitstreamReader reader = MakeReader(changed);
            reader.emulationPrevention = false;
            const Status status = read(reader, record);
            ++answers[status];
            if (status == Status::Success) {
                const Bytes packed = packUnit(); // may be shorter
                ASSERT_LE(packed.size(), changed.size()) << bit;
                lost += !std::equal(packed.begin(), packed.end() - 1, changed.begin());
            }
        }
        EXPECT_EQ(lost, lossyChanges);
        EXPECT_EQ(answers.size(), 3);
        for (const auto& [status, count] : answers)
            EXPECT_GT(count, 10) << int(status) << count;
    };
    check(MakeFullSPS(), HeaderPacker::PackSPS, HeaderReader::ReadSPS, 0);
    // Six make init_qp_minus26 too large for its field.
    check(MakeFullPPS(), HeaderPacker::PackPPS, HeaderReader::ReadPPS, 6);
}

// Every case would be read if its limit were missing.
TEST(HeaderReader, SequenceLimits) {
    const auto putSets = [](BitstreamWriter& writer, uint32_t count) { // empty ones
        writer.PutUE(count);
        writer.PutBits(2, 3);
        for (uint32_t set = 1; set < count; ++set)
            writer.PutBits(3, 3);
    };
    const auto putPictures = [](BitstreamWriter& writer, uint32_t negative, uint32_t positive) {
        writer.PutUE(negative);
        writer.PutUE(positive);
        for (uint32_t picture = 0; picture < negative + positive; ++picture)
            writer.PutBits(2, 3);
    };
    const struct {
        const char* name;
        Status status;
        std::function<void(BitstreamWriter&)> put; // from the reference sets on
    } cases[] = {
        {"64 sets", Status::Success, [&](auto& writer) { putSets(writer, 64); }},
        {"65 sets", Status::Invalid, [&](auto& writer) { putSets(writer, 65); }},
        {"16 pictures", Status::Success,
         [&](auto& writer) {
             writer.PutUE(1);
             putPictures(writer, 1, 15);
         }},
        {"16 negative pictures", Status::Invalid,
         [&](auto& writer) {
             writer.PutUE(1);
             putPictures(writer, 16, 0);
         }},
        {"16 positive pictures", Status::Invalid,
         [&](auto& writer) {
             writer.PutUE(1);
             putPictures(writer, 0, 16);
         }},
        {"17 pictures", Status::Invalid,
         [&](auto& writer) {
             writer.PutUE(1);
             putPictures(writer, 8, 9);
         }},
        {"predicted from 15 pictures", Status::Success,
         [&](auto& writer) {
             writer.PutUE(2);
             putPictures(writer, 14, 1);
             writer.PutBits(3, 7);
             writer.PutBits(16, 0xFFFF);
         }},
        {"predicted, then 16 negative pictures", Status::Invalid,
         [&](auto& writer) {
             writer.PutUE(2);
             putPictures(writer, 15, 0);
             writer.PutBits(3, 7);
             writer.PutBits(16, 0xFFFF);
         }},
        {"predicted from 16 pictures", Status::Invalid,
         [&](auto& writer) {
             writer.PutUE(2);
             putPictures(writer, 8, 8);
             writer.PutBits(3, 7);
             writer.PutBits(17, 0x1FFFF);
         }},
        {"a picture too far away", Status::Invalid,
         [&](auto& writer) {
             writer.PutUE(1);
             writer.PutUE(2);
             writer.PutUE(0);
             writer.PutUE(0x7FFE);
             writer.PutBit(1);
             writer.PutUE(0x7FFE);
             writer.PutBit(1);
         }},
        {"32 long-term pictures", Status::Success,
         [&](auto& writer) {
             writer.PutUE(0);
             writer.PutBit(1);
             writer.PutUE(32);
             for (int picture = 0; picture < 32; ++picture)
                 writer.PutBits(5, 0x1F);
         }},
        {"33 long-term pictures", Status::Invalid,
         [&](auto& writer) {
             writer.PutUE(0);
             writer.PutBit(1);
             writer.PutUE(33);
             for (int picture = 0; picture < 33; ++picture)
                 writer.PutBits(5, 0x1F);
         }},
    };
    for (const auto& [name, status, put] : cases) {
        const Bytes unit = PackUnit([&, put = put](BitstreamWriter& writer) {
            HeaderPacker::PackNALUHeader(writer,
                                         {.nal_unit_type = kSPSUnit, .nuh_temporal_id_plus1 = 1});
            writer.PutBits(8, 1);
            HeaderPacker::PackProfileTierLevel(writer, {}, 0);
            writer.PutUE(0);
            writer.PutUE(1); // 4:2:0
            writer.PutUE(64);
            writer.PutUE(64);
            writer.PutBits(4, 7); // no window, 8 bits, 16 numbers of pictures
            HeaderPacker::PackSubLayerOrdering(writer, {}, 0);
            writer.PutBits(6, 0x3F); // the smallest blocks
            writer.PutBits(4, 0);    // no tools
            put(writer);
            writer.PutBits(5, 0); // nothing more
            writer.PutStopBitAndAlign(false);
        });
        SPSRecord sps;
        EXPECT_EQ(Read(unit, sps), status) << name;
    }
}

TEST(HeaderReader, PictureLimits) {
    const struct {
        int32_t init_qp_minus26;
        uint32_t tileColumns, tileRows;
        Status status;
    } cases[] = {
        {-32, 20, 22, Status::Success},
        {-33, 20, 22, Status::Success}, // the record keeps its lowest bits
        {0, 21, 1, Status::Invalid},
        {0, 1, 23, Status::Invalid},
    };
    for (const auto& limits : cases) {
        const Bytes unit = PackUnit([&](BitstreamWriter& writer) {
            HeaderPacker::PackNALUHeader(writer,
                                         {.nal_unit_type = kPPSUnit, .nuh_temporal_id_plus1 = 1});
            writer.PutBits(11, 0x603); // two numbers, no flags, a picture in each list
            writer.PutSE(limits.init_qp_minus26);
            writer.PutBits(11, 0xC2); // tiles alone
            writer.PutUE(limits.tileColumns - 1);
            writer.PutUE(limits.tileRows - 1);
            writer.PutBits(9, 0x104); // of equal sizes
            writer.PutStopBitAndAlign(false);
        });
        PPSRecord pps;
        EXPECT_EQ(Read(unit, pps), limits.status)
            << limits.init_qp_minus26 << ' ' << limits.tileColumns;
    }
}

TEST(HeaderReader, UnsupportedFeatures) {
    SPSRecord sps = MakeFullSPS();
    sps.scaling_list_enabled_flag = 1;
    EXPECT_EQ(Read(Pack(sps), sps), Status::Unsupported);
    sps = MakeFullSPS();
    sps.vui.hrd.vcl_hrd_parameters_present_flag = 1;
    EXPECT_EQ(Read(Pack(sps), sps), Status::Unsupported);
    PPSRecord pps = MakeFullPPS();
    pps.pps_scaling_list_data_present_flag = 1;
    EXPECT_EQ(Read(Pack(pps), pps), Status::Unsupported);
}
