#include "Dravik/Kernel.h"

#include "KernelSources.h"

namespace Dravik {

namespace {

struct GroupSize {
    uint32_t width, height;
};

GroupSize GetGroupSize(const Device& device) {
    constexpr GroupSize kTile{16, 16}, kRow{64, 1}, kSingle{1, 1};
    if (device.GetFramework() == DeviceFramework::Metal)
        return kSingle;
    if (device.GetFramework() == DeviceFramework::Fourth)
        return kTile;
    switch (device.GetVendor()) {
    case DeviceVendor::AMD:
        return kRow;
    case DeviceVendor::NVIDIA:
        return kTile;
    default:
        return kSingle;
    }
}

} // namespace

LaunchGrid MakeLaunchGrid(const Device& device, int32_t width, int32_t height) {
    if (width < 1 || height < 1)
        return {};
    const GroupSize size = GetGroupSize(device);
    return {(uint32_t(width) + size.width - 1) / size.width,
            (uint32_t(height) + size.height - 1) / size.height, size.width, size.height};
}

std::shared_ptr<const Kernel> LoadKernel(const std::shared_ptr<Device>& device,
                                         std::string_view program, std::string_view kernel) {
    if (!device)
        return nullptr;
    Kernel loaded = FindKernelFunction(program, kernel);
    if (!loaded.function)
        loaded.openCL = BuildOpenCLKernel(*device, program, kernel);
    if (!loaded.function && !loaded.openCL)
        return nullptr;
    return std::make_shared<const Kernel>(std::move(loaded));
}

} // namespace Dravik
