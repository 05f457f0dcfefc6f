#include "Samples/Machine.h"

#include <Dravik/SoftwareDevice.h>

namespace Samples {

namespace {

// Registrars of other files may come before this file's statics.
std::vector<std::function<InstalledHardware()>>& Installers() {
    static std::vector<std::function<InstalledHardware()>> installers;
    return installers;
}

InstalledHardware InstallCard() {
    const auto card = Dravik::SoftwareDevice::Register({.vendor = Dravik::DeviceVendor::NVIDIA});
    return {card.get(), [card](void*) { card->Unregister(); }};
}

} // namespace

HardwareRegistrar::HardwareRegistrar(std::function<InstalledHardware()> install) {
    Installers().push_back(std::move(install));
}

std::vector<InstalledHardware> InstallHardware() {
    std::vector<InstalledHardware> installed;
    for (const auto& install : Installers())
        installed.push_back(install());
    // Resident frames need a card, whoever's it is.
    if (!Dravik::Detail::GetPrimaryDevice(Dravik::DeviceFramework::CUDA))
        installed.push_back(InstallCard());
    return installed;
}

} // namespace Samples
