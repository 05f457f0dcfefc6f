/*
 * Runs FFmpeg's trace_headers filter on a stream and turns its log into one map of names and
 * values per unit, which ExpectElements then compares with what a test packed. The log is read
 * line by line, and lines of another form are skipped.
 */
#include "TracedUnits.h"

#include <algorithm>
#include <sstream>

namespace {

bool IsFixed(const std::string& name) {
    constexpr const char* kParts[] = {"forbidden_zero", "reserved_0",  "reserved_zero", "rbsp_",
                                      "_inbld_flag",    "one_picture", "bit_equal_to"};
    return std::ranges::any_of(
        kParts, [&](const char* part) { return name.find(part) != std::string::npos; });
}

void AddElement(Elements& unit, std::string name, int64_t value) {
    const size_t index = name.rfind('[');
    if (name.find("compatibility_flag[") != std::string::npos) {
        // Flag [1] lands in bit 30, for example. All flags share the name without its index.
        unit[name.substr(0, index)] |= value << (31 - std::stoi(name.substr(index + 1)));
        return;
    }
    while (unit.contains(name))
        name += "'";
    unit[name] = value;
}

} // namespace

std::vector<Elements> TraceUnits(const Bytes& stream) {
    const TemporaryFile file(".hevc", stream);
    // FFmpeg logs to stderr, hence the redirection.
    const Bytes trace = RunTool("ffmpeg -hide_banner -i " + file.Path() +
                                " -c copy -bsf:v trace_headers -f null - 2>&1");
    std::vector<Elements> units;
    std::istringstream lines(std::string(trace.begin(), trace.end()));
    bool isPicture = false; // the first sets are listed before it, too
    for (std::string line; std::getline(lines, line);) {
        isPicture = isPicture || line.find("Packet: ") != std::string::npos;
        // "[trace_headers @ 0x...] position name bits = value"
        std::istringstream words(line.substr(line.find(']') + 1));
        int position;
        std::string name, bits, sign;
        int64_t value;
        if (!isPicture || !(words >> position >> name >> bits >> sign >> value))
            continue;
        // Position 0 is the unit's forbidden zero bit. IsFixed drops that element, so the new unit
        // must be opened before the name is checked.
        if (position == 0)
            units.emplace_back();
        if (!IsFixed(name))
            AddElement(units.back(), name, value);
    }
    return units;
}

Elements HeaderElements(int nal_unit_type) {
    return {{"nal_unit_type", nal_unit_type}, {"nuh_layer_id", 0}, {"nuh_temporal_id_plus1", 1}};
}

void ExpectElements(const Elements& actual, const Elements& expected) {
    for (const auto& [name, value] : expected) {
        const auto found = actual.find(name);
        if (found == actual.end())
            ADD_FAILURE() << "no " << name;
        else
            EXPECT_EQ(found->second, value) << name;
    }
    // The other direction: an element that was read but not expected is a failure, too.
    for (const auto& [name, value] : actual)
        EXPECT_TRUE(expected.contains(name)) << name << " = " << value;
}
