// For tests that every kind of frame has to pass, on a machine with all hardware.
#pragma once

#include "CodecTest.h"

#include <Samples/Kind.h>
#include <Samples/Machine.h>

#include <algorithm>
#include <cctype>

// The hardware is there before the session of each test starts.
struct MachineWithHardware {
    std::vector<Samples::InstalledHardware> hardware = Samples::InstallHardware();
};

class KindTest : MachineWithHardware,
                 public CodecTest,
                 public testing::WithParamInterface<Samples::Kind> {};

// Thousands of large pictures take minutes.
inline std::vector<Samples::Kind> SmallKinds() {
    constexpr int kMostPixels = 512 * 512;
    std::vector<Samples::Kind> kinds = Samples::Kinds();
    std::erase_if(kinds, [](const Samples::Kind& kind) {
        return kind.leastWidth * kind.leastHeight > kMostPixels;
    });
    return kinds;
}

inline std::string KindTestName(const testing::TestParamInfo<Samples::Kind>& info) {
    std::string name;
    std::ranges::copy_if(info.param.name, std::back_inserter(name),
                         [](char character) { return std::isalnum(uint8_t(character)); });
    return name;
}
