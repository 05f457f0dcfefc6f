#include "MainConcept/AVCIntraTable.h"

#include <ToolOutput.h>

#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <map>
#include <sstream>
#include <string>

#include <unistd.h>

using Wendrix::MainConcept::GetSPSTableEntry;

namespace {

// The headers' fields as FFmpeg reads them.
std::map<std::string, int> ReadFields(const uint8_t* entry, int size) {
    const std::string path = testing::TempDir() + "avc-intra-" + std::to_string(getpid()) + ".h264";
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(entry), size);
    const auto output =
        ReadToolOutput("ffmpeg -v trace -f h264 -i " + path +
                       " -c copy -bsf:v trace_headers -f null - 2>&1 | grep trace_headers");
    unlink(path.c_str());
    std::istringstream lines(std::string(output.begin(), output.end()));
    std::map<std::string, int> fields;
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line.substr(line.find(']') + 1));
        std::string position, name;
        words >> position >> name;
        if (const size_t value = line.rfind("= "); value != line.npos)
            fields[name] = std::atoi(line.c_str() + value + 2);
    }
    return fields;
}

struct Expected {
    int level;
    int width;
    int height;
    bool hasFields;
    int ticks;
    int ticksPerSecond;
};

constexpr Expected kExpected[] = {
    {32, 960, 720, false, 1001, 48000},   {32, 960, 720, false, 1, 50},
    {32, 960, 720, false, 1001, 60000},   {32, 960, 720, false, 1, 100},
    {32, 960, 720, false, 1001, 120000},  {40, 1440, 1080, false, 1001, 48000},
    {40, 1440, 1080, true, 1001, 60000},  {40, 1440, 1080, false, 1001, 60000},
    {40, 1440, 1080, true, 1, 50},        {40, 1440, 1080, false, 1, 50},
    {41, 1280, 720, false, 1001, 48000},  {41, 1280, 720, false, 1, 50},
    {41, 1280, 720, false, 1001, 60000},  {41, 1280, 720, false, 1, 100},
    {41, 1280, 720, false, 1001, 120000}, {41, 1920, 1080, false, 1001, 48000},
    {41, 1920, 1080, false, 1, 50},       {41, 1920, 1080, true, 1, 50},
    {41, 1920, 1080, false, 1001, 60000}, {41, 1920, 1080, true, 1001, 60000},
    {42, 1920, 1080, false, 1, 100},      {42, 1920, 1080, false, 1001, 120000},
    {41, 1280, 720, false, 1001, 48000},  {41, 1280, 720, false, 1, 50},
    {41, 1280, 720, false, 1001, 60000},  {41, 1280, 720, false, 1, 100},
    {41, 1280, 720, false, 1001, 120000}, {41, 1920, 1080, false, 1001, 48000},
    {41, 1920, 1080, false, 1, 50},       {41, 1920, 1080, true, 1, 50},
    {41, 1920, 1080, false, 1001, 60000}, {41, 1920, 1080, true, 1001, 60000},
    {50, 1920, 1080, false, 1, 100},      {50, 1920, 1080, false, 1001, 120000},
};

const uint8_t* Entry(int index) {
    const uint8_t* entry = nullptr;
    int size = 0;
    EXPECT_TRUE(GetSPSTableEntry(index, entry, size));
    EXPECT_EQ(size, 512);
    return entry;
}

} // namespace

TEST(AVCIntraTable, SaysWhatStreamsOfEachKindAre) {
    for (int index = 0; index < 34; ++index) {
        SCOPED_TRACE(index);
        const Expected& expected = kExpected[index];
        auto fields = ReadFields(Entry(index), 512);
        const bool isHigh10 = index < 10, isIntra = index < 20 || index == 27;
        EXPECT_EQ(fields["profile_idc"], isHigh10 ? 110 : 122);
        EXPECT_EQ(fields["constraint_set3_flag"], isIntra);
        EXPECT_EQ(fields["level_idc"], expected.level);
        EXPECT_EQ(fields["chroma_format_idc"], isHigh10 ? 1 : 2);
        EXPECT_EQ(fields["bit_depth_luma_minus8"], 2);
        EXPECT_EQ(fields["bit_depth_chroma_minus8"], 2);
        const int frameUnits = expected.hasFields ? 2 : 1;
        const int cropUnits = (isHigh10 ? 2 : 1) * frameUnits;
        EXPECT_EQ(16 * (fields["pic_width_in_mbs_minus1"] + 1), expected.width);
        EXPECT_EQ(16 * frameUnits * (fields["pic_height_in_map_units_minus1"] + 1) -
                      cropUnits * fields["frame_crop_bottom_offset"],
                  expected.height);
        EXPECT_EQ(fields["frame_mbs_only_flag"], !expected.hasFields);
        EXPECT_EQ(fields["num_units_in_tick"], expected.ticks);
        EXPECT_EQ(fields["time_scale"], expected.ticksPerSecond);
        EXPECT_EQ(fields["entropy_coding_mode_flag"], isHigh10);
    }
}

// Two entries that are known byte for byte.
TEST(AVCIntraTable, KnownEntries) {
    constexpr uint8_t kFirst[] = {
        0x00, 0x00, 0x00, 0x01, 0x09, 0x10, 0x00, 0x00, 0x00, 0x01, 0x67, 0x6E, 0x10, 0x20, 0xA6,
        0xD4, 0x20, 0x32, 0x33, 0x0C, 0x71, 0x18, 0x88, 0x62, 0x10, 0x19, 0x19, 0x86, 0x38, 0x8C,
        0x44, 0x30, 0x21, 0x02, 0x56, 0x4E, 0x6F, 0x37, 0xCD, 0xF9, 0xBF, 0x81, 0x6B, 0xF3, 0x7C,
        0xDE, 0x6E, 0x6C, 0xD3, 0x3C, 0x0F, 0x01, 0x6E, 0xFF, 0xC0, 0x01, 0x00, 0x00, 0xF8, 0xC0,
        0x40, 0x40, 0x50, 0x00, 0x00, 0x3E, 0x90, 0x00, 0x0B, 0xB8, 0x08, 0x40};
    constexpr uint8_t kTwentieth[] = {0x00, 0x00, 0x00, 0x01, 0x09, 0x10, 0x00, 0x00, 0x00, 0x01,
                                      0x67, 0x7A, 0x00, 0x2A, 0xB6, 0xCF, 0x01, 0xE0, 0x08, 0x9F,
                                      0x89, 0xC0, 0x78, 0xC0, 0x40, 0x40, 0x50, 0x00, 0x00, 0x03,
                                      0x00, 0x10, 0x00, 0x00, 0x06, 0x48, 0x40};
    constexpr uint8_t kPictureSet[] = {0, 0, 0, 1, 0x68, 0xCE, 0x35, 0x25, 0};
    EXPECT_EQ(std::memcmp(Entry(0), kFirst, sizeof(kFirst)), 0);
    EXPECT_EQ(std::memcmp(Entry(20), kTwentieth, sizeof(kTwentieth)), 0);
    EXPECT_EQ(std::memcmp(Entry(20) + 256, kPictureSet, sizeof(kPictureSet)), 0);
    EXPECT_EQ(std::memcmp(Entry(15), Entry(27), 512), 0);
}

TEST(AVCIntraTable, EndsAfterTheLastEntry) {
    for (const int index : {-1, 34, 35}) {
        const uint8_t byte = 0;
        const uint8_t* entry = &byte;
        int size = 1;
        EXPECT_FALSE(GetSPSTableEntry(index, entry, size));
        EXPECT_EQ(size, 0);
        EXPECT_EQ(entry, &byte);
    }
}
