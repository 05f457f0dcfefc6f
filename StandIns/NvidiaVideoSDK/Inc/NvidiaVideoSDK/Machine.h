// A machine with one of the vendor's cards, for host programs and tests.
#pragma once

#include <quoncore/oscomponents.h>

#include <memory>

namespace Dravik {
class SoftwareDevice;
}

namespace NvidiaVideoSDK {

struct MachineSettings {
    // As the operating system numbers it. The driver decides what its libraries can do.
    quoncore::utility::OSComponentVersion driver{32, 0, 15, 7000};
    double computeCapability = 12.0;
};

// The card, its driver and the driver's three libraries stand beside what else is installed, as
// long as this lives. Codecs look for them when the host's session starts. One at a time.
class __attribute__((visibility("default"))) Machine {
public:
    explicit Machine(const MachineSettings& settings = {});
    ~Machine();
    Machine(const Machine&) = delete;
    Machine& operator=(const Machine&) = delete;

private:
    std::shared_ptr<Dravik::SoftwareDevice> mCard;
    quoncore::utility::InstalledOSComponent mDriver;
};

} // namespace NvidiaVideoSDK
