#include "Hardware/H264Frames.h"
#include "Hardware/H264SampleFilter.h"

#include <ToolOutput.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

using namespace Wendrix;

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

// Others aren't looked for, and x264 writes shorter ones before its messages.
std::vector<uint8_t> WithLongStartCodes(const std::vector<uint8_t>& stream) {
    std::vector<uint8_t> result;
    for (size_t i = 0; i < stream.size(); ++i) {
        if (i + 2 < stream.size() && stream[i] == 0 && stream[i + 1] == 0 && stream[i + 2] == 1 &&
            (i == 0 || stream[i - 1] != 0))
            result.push_back(0);
        result.push_back(stream[i]);
    }
    return result;
}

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
    // Parameter sets of several lengths tell where a slice says whether it is a field's.
    for (const std::string options :
         {"", ":tff=1", ":tff=1:cqm=jvt -pix_fmt yuv422p10", ":tff=1:cqm=jvt -pix_fmt yuv444p"}) {
        SCOPED_TRACE(options);
        const std::vector<uint8_t> stream = WithLongStartCodes(ReadToolOutput(
            "ffmpeg -v error -f lavfi -i testsrc2=size=640x352:duration=4 -c:v libx264 "
            "-bf 3 -x264-params b-pyramid=normal:slices=1" +
            options + " -f h264 -"));
        Hardware::H264SampleFilter filter;
        int droppable = 0, kept = 0;
        for (const AccessUnit& unit : SplitAccessUnits(stream)) {
            const bool isDroppable = filter.IsDroppable(unit.bytes.data(), unit.bytes.size());
            if (unit.bytes.size() < 100)
                continue;
            EXPECT_EQ(isDroppable, !unit.isReference);
            EXPECT_EQ(IsNonReferenceH264Frame(unit.bytes.data(), int(unit.bytes.size())),
                      !unit.isReference);
            ++(unit.isReference ? kept : droppable);
        }
        EXPECT_GT(droppable, 20);
        EXPECT_GT(kept, 20);
    }
}
