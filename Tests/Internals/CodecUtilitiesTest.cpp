#include "Framework/CodecUtilities.h"

#include <Dravik/KernelArguments.h>
#include <ToolOutput.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>
#include <vector>

using namespace Wendrix;
using quoncore::debug::DebugDatabase;

TEST(CodecUtilities, DebugSwitchIsOnOnlyForTheExactText) {
    DebugDatabase& database = DebugDatabase::Instance();
    EXPECT_TRUE(IsDebugSwitchEnabled(database, "switch", true));
    EXPECT_FALSE(IsDebugSwitchEnabled(database, "switch", false));
    for (const char* text : {"True", "1", "true ", ""}) {
        database.SetEntry("switch", text);
        EXPECT_FALSE(IsDebugSwitchEnabled(database, "switch", true)) << text;
    }
    database.SetEntry("switch", "true");
    EXPECT_TRUE(IsDebugSwitchEnabled(database, "switch", false));
}

TEST(CodecUtilities, DebugNumbersEndAtTheFirstOtherCharacter) {
    DebugDatabase& database = DebugDatabase::Instance();
    EXPECT_EQ(GetDebugIntValue(database, "number", -7), -7);
    struct {
        const char* text;
        int value;
    } const cases[] = {{"12abc", 12},
                       {"-2147483648", -2147483647 - 1},
                       {"2147483647", 2147483647},
                       {"2147483648", 0},
                       {"-", 0},
                       {"", 0},
                       {" 5", 0},
                       {"+5", 0}};
    for (const auto& c : cases) {
        database.SetEntry("number", c.text);
        EXPECT_EQ(GetDebugIntValue(database, "number", 3), c.value) << c.text;
    }
}

TEST(CodecUtilities, BytesPerPixel) {
    using namespace quonmediatypes;
    struct {
        PixelFormat format;
        uint32_t bytes;
    } const cases[] = {{kPixelFormat_bgra, 4}, {kPixelFormat_Bgra, 8}, {kPixelFormat_BGra, 16},
                       {kPixelFormat_RGB1, 4}, {kPixelFormat_uyv7, 2}, {kPixelFormat_v211, 0},
                       {kPixelFormat_Y210, 4}, {kPixelFormat_UYv7, 8}, {kPixelFormat_sv22, 2},
                       {kPixelFormat_vuyx, 4}, {kPixelFormat_y416, 8}, {PixelFormat(), 0}};
    for (const auto& c : cases)
        EXPECT_EQ(Wendrix::GetBytesPerPixel(c.format), c.bytes) << c.format;
}

TEST(CodecUtilities, FirstFailureStaysInTheKernelStatus) {
    const auto arguments = std::make_shared<Dravik::KernelArguments>();
    int32_t status = -5;
    SetGPUKernelArgument(arguments, status, 1);
    EXPECT_EQ(status, -5);
    EXPECT_EQ(arguments->Count(), 0u);
    status = 0;
    SetGPUKernelArgument(arguments, status, 0x01020304);
    ASSERT_EQ(arguments->Count(), 1u);
    EXPECT_EQ(arguments->Get(0)[0], std::byte(4));
    SetGPUKernelArgument(nullptr, status, 1);
    EXPECT_EQ(status, 0);
}

TEST(CodecUtilities, TraceLinesEndWithCRLF) {
    std::ostringstream text;
    text << "a" << EndLineCRLF;
    EXPECT_EQ(text.str(), "a\r\n");
}

TEST(NonReferenceH264Frame, LooksBehindTheUnitsThatComeBeforeTheSlice) {
    const auto frame = [](std::initializer_list<int> start, size_t size = 100) {
        std::vector<uint8_t> bytes(size, 0x55);
        std::ranges::copy(start, bytes.begin());
        return bytes;
    };
    struct {
        const char* name;
        std::vector<uint8_t> bytes;
        bool droppable;
    } const cases[] = {
        {"slice", frame({0, 0, 0, 1, 0x01}), true},
        {"too short", frame({0, 0, 0, 1, 0x01}, 99), false},
        {"reference slice", frame({0, 0, 0, 1, 0x21}), false},
        {"IDR slice", frame({0, 0, 0, 1, 0x65}), false},
        {"delimiter", frame({0, 0, 0, 1, 9, 0x10, 0, 0, 0, 1, 0x01}), true},
        {"delimiter, reference", frame({0, 0, 0, 1, 9, 0x10, 0, 0, 0, 1, 0x21}), false},
        {"short start code", frame({0, 0, 0, 1, 9, 0x10, 0, 0, 1, 0x01}), false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(IsNonReferenceH264Frame(c.bytes.data(), int(c.bytes.size())), c.droppable)
            << c.name;
    EXPECT_FALSE(IsNonReferenceH264Frame(nullptr, 100));
}

namespace {

struct AccessUnit {
    std::vector<uint8_t> bytes;
    bool isReference;
};

// x264 writes one slice a frame here: a unit ends with its slice.
std::vector<AccessUnit> SplitAccessUnits(const std::vector<uint8_t>& stream) {
    std::vector<size_t> starts; // of the zeros before each unit's header
    for (size_t i = 0; i + 3 < stream.size(); ++i)
        if (stream[i] == 0 && stream[i + 1] == 0 && stream[i + 2] == 1)
            starts.push_back(i > 0 && stream[i - 1] == 0 ? i - 1 : i);
    std::vector<AccessUnit> units;
    size_t begin = 0;
    for (size_t i = 0; i < starts.size(); ++i) {
        const size_t header = starts[i] + (stream[starts[i] + 2] == 1 ? 3 : 4);
        const int type = stream[header] & 0x1F;
        if (type != 1 && type != 5)
            continue;
        const size_t end = i + 1 < starts.size() ? starts[i + 1] : stream.size();
        units.push_back({{stream.begin() + long(begin), stream.begin() + long(end)},
                         (stream[header] & 0x60) != 0});
        begin = end;
    }
    return units;
}

} // namespace

TEST(NonReferenceH264Frame, FindsTheDroppableFramesOfARealStream) {
    const std::vector<uint8_t> stream =
        ReadToolOutput("ffmpeg -v error -f lavfi -i testsrc2=size=640x360:duration=4 -c:v libx264 "
                       "-bf 3 -x264-params b-pyramid=normal:slices=1 -f h264 -");

    int droppable = 0, kept = 0;
    for (const AccessUnit& unit : SplitAccessUnits(stream)) {
        if (unit.bytes.size() < 100)
            continue;
        EXPECT_EQ(IsNonReferenceH264Frame(unit.bytes.data(), int(unit.bytes.size())),
                  !unit.isReference);
        ++(unit.isReference ? kept : droppable);
    }
    EXPECT_GT(droppable, 20);
    EXPECT_GT(kept, 20);
}
