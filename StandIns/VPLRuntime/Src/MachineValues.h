// What a test or a host program decides about the machine that the runtime finds itself on.
#pragma once

#include <cstdint>

namespace VPLRuntime {

struct alignas(8) MachineValues { // one word: any thread may ask
    uint16_t platform = 0;        // mfxPlatform's code name
    uint16_t majorVersion = 0;
    uint16_t minorVersion = 0;
    uint16_t mostThreads = 0; // that a session may use; 0 leaves it to the session
};

// Exported by this name beside the entries.
inline constexpr char kDescribeMachine[] = "VPLRuntimeDescribeMachine";
using DescribeMachine = void(const MachineValues& values);

} // namespace VPLRuntime
