// What the graphics driver's OpenCL says of itself, and whether that is new enough.
#pragma once

#include <Dravik/OpenCL.h>

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Wendrix::IntelVPL {

// Builds count up within a generation of drivers, whose number stands before them:
// "27.20.100.9126". From generation 101 on every build is new enough.
bool IsDriverBuildAtLeast(std::string_view driverVersion, uint32_t minimumBuild);

// Empty when the driver doesn't say.
std::optional<std::string> GetDeviceVersion(const Dravik::OpenCL& openCL, cl_device_id device);
std::optional<std::string> GetDriverVersion(const Dravik::OpenCL& openCL, cl_device_id device);

// The leading decimal digits of an entry of the debug database; 0 without one, or when the number
// doesn't fit.
uint64_t ReadUnsignedSetting(std::string_view key, uint64_t defaultValue,
                             uint64_t largest = UINT32_MAX);

} // namespace Wendrix::IntelVPL
