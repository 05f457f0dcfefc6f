// The hardware that codecs find on this machine. The folder of a hardware codec says what a host
// has to install for it; each part is there while its object lives, and has to come before the
// session.
#pragma once

#include <functional>
#include <memory>
#include <vector>

namespace Samples {

using InstalledHardware = std::shared_ptr<void>;

// A static object of a codec's folder.
struct HardwareRegistrar {
    explicit HardwareRegistrar(std::function<InstalledHardware()> install);
};

// One of everything that was linked into the program, and in any case a GPU for CUDA.
std::vector<InstalledHardware> InstallHardware();

} // namespace Samples
