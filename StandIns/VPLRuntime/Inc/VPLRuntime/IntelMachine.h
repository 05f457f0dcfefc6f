// A machine with an Intel GPU, for host programs and tests.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace Dravik {
class SoftwareDevice;
}

namespace VPLRuntime {

// As the runtime numbers the generations of GPUs.
enum class Platform : uint16_t {
    Skylake = 7,
    ApolloLake = 8,
    IceLake = 30,
    TigerLake = 40,
    AlchemistG10 = 45, // a card
};

inline constexpr char kDecodePicture[] = "VPLRuntime.DecodePicture";
inline constexpr char kEncodePicture[] = "VPLRuntime.EncodePicture";

struct IntelMachineSettings {
    bool isIntegrated = false; // shares the processor's memory; else a card
    uint64_t memorySize = uint64_t(16) << 30;
    uint32_t computeUnits = 96;
    Platform platform = Platform::TigerLake;
    std::string openCLDriver = "31.0.101.4575";
    bool hasOpenCL = true; // else pictures reach the host by the processor alone
    // Encoders use as many threads as the session asks for, or this many if it is less. With one,
    // streams are the same each time.
    uint16_t mostThreads = 0;
};

// The GPU, its Direct3D 11, DXGI and OpenCL, and the runtime that libvpl's dispatcher finds stand
// beside what else is installed, as long as this lives. Codecs look for them when the host's
// session starts; sessions of the runtime may outlive it. One at a time.
//
// Tests make any of the runtime's entries fail or wait by its name: Calls::Fail("MFXInitialize").
// What it does meanwhile has the names below.
class __attribute__((visibility("default"))) IntelMachine {
public:
    // Throws std::runtime_error when a part of it can't be loaded.
    explicit IntelMachine(const IntelMachineSettings& settings = {});
    ~IntelMachine();
    IntelMachine(const IntelMachine&) = delete;
    IntelMachine& operator=(const IntelMachine&) = delete;

    const std::shared_ptr<Dravik::SoftwareDevice>& GPU() const;

    // What the runtime's sessions answer from now on. The dispatcher takes none below 2.0.
    void SetRuntimeVersion(uint16_t major, uint16_t minor);

private:
    struct Installation;
    const std::unique_ptr<Installation> mInstallation;
};

} // namespace VPLRuntime
