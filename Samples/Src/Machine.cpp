#include "Samples/Machine.h"

namespace Samples {

namespace {

// Registrars of other files may come before this file's statics.
std::vector<std::function<InstalledHardware()>>& Installers() {
    static std::vector<std::function<InstalledHardware()>> installers;
    return installers;
}

} // namespace

HardwareRegistrar::HardwareRegistrar(std::function<InstalledHardware()> install) {
    Installers().push_back(std::move(install));
}

std::vector<InstalledHardware> InstallHardware() {
    std::vector<InstalledHardware> installed;
    for (const auto& install : Installers())
        installed.push_back(install());
    return installed;
}

} // namespace Samples
