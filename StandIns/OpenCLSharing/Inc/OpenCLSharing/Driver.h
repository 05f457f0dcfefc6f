// The OpenCL side of an Intel card's driver, "OpenCL.dll". A real OpenCL runs the programs, on the
// processors; over it lie the texts by which programs know the card, and images over the memory of
// Direct3D textures. Tests count and fail every entry by its name.
#pragma once

#include <Dravik/OpenCL.h>
#include <quoncore/modules.h>

#include <memory>
#include <set>
#include <string>

#define OPENCL_SHARING_API __attribute__((visibility("default")))

namespace OpenCLSharing {

// What the driver says of itself from now on.
struct DriverTexts {
    std::string driverVersion = "31.0.101.4502";
    std::string deviceVersion = "OpenCL 3.0 NEO"; // "NEO" names the generation of the driver
};
OPENCL_SHARING_API void SetDriverTexts(DriverTexts texts);

// For InstallModule.
OPENCL_SHARING_API quoncore::utility::ModuleEntries Entries();

// What a Dravik::Device needs to be this driver's: the handles' OpenCL members and the names of the
// extensions. Everything is empty on a machine that has no OpenCL to run programs with.
struct Device {
    cl_platform_id platform = nullptr;
    cl_device_id device = nullptr;
    std::shared_ptr<_cl_context> context;
    std::shared_ptr<_cl_command_queue> queue;
    std::set<std::string> extensions;
};
OPENCL_SHARING_API Device OpenDevice();

} // namespace OpenCLSharing
