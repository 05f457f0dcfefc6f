// Programs that devices run on pictures.
#pragma once

#include "Dravik/Device.h"
#include "Dravik/KernelArguments.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

struct _cl_kernel;

namespace Dravik {

// A launch covers groups × group size work items, one for each pixel; kernels stop at the picture's
// edge themselves.
struct LaunchGrid {
    uint32_t groupsX = 0, groupsY = 0;
    uint32_t groupWidth = 0, groupHeight = 0;
};

// Enough groups for the picture, of the size that suits the device. Empty for sizes below 1.
QUON_API LaunchGrid MakeLaunchGrid(const Device& device, int32_t width, int32_t height);

// The work items of one row of groups: columns below `right`, rows from `top` to before `bottom`.
struct WorkItems {
    uint32_t right, top, bottom;
};

// One or the other: OpenCL C runs where a device has an OpenCL context, the rest on the
// processors, over the same memory.
struct Kernel {
    using Function = void (*)(const KernelArguments& arguments, const WorkItems& items);

    Function function = nullptr;
    std::span<const uint8_t> argumentSizes = {}; // of the function, in bytes
    std::shared_ptr<_cl_kernel> openCL = {};     // arguments belong to it: one thread at a time
};

// Null when there is no such kernel for the device.
QUON_API std::shared_ptr<const Kernel> LoadKernel(const std::shared_ptr<Device>& device,
                                                  std::string_view program,
                                                  std::string_view kernel);

} // namespace Dravik
