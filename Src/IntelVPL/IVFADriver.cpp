/*
 * Reads version texts from an OpenCL device, judges whether a driver version is new enough, and
 * reads numeric settings from the debug database. The two version getters share one helper that
 * asks for the size first and the text second. Version check and settings share one number parser,
 * whose empty result each of them turns into a refusal or a 0.
 */
#include "IntelVPL/IVFADriver.h"

#include "Framework/Trace.h"

#include <quoncore/debug.h>

#include <charconv>

namespace Wendrix::IntelVPL {

namespace {

// Up to the first other character; empty without a digit, or when the number doesn't fit.
std::optional<uint64_t> ParseNumber(std::string_view text) {
    uint64_t number = 0;
    // from_chars skips no blanks and takes no minus sign for an unsigned number, so " 12" and "-1"
    // come out empty.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() ? std::optional(number) : std::nullopt;
}

std::optional<std::string> GetDeviceText(const Dravik::OpenCL& openCL, cl_device_id device,
                                         cl_device_info which, std::string_view name) {
    constexpr size_t kShortest = 11; // with the zero at the end
    size_t size = 0;
    cl_int error = openCL.clGetDeviceInfo(device, which, 0, nullptr, &size);
    // A text of fewer than ten characters counts as a failure too; the trace then shows the code
    // of a call that succeeded.
    if (error != CL_SUCCESS || size < kShortest) {
        WENDRIX_TRACE(6, "IVFA",
                      "clGetDeviceInfo(device_id, " << name << ", 0, NULL, &size) failed, returned "
                                                    << error);
        return std::nullopt;
    }
    std::string text(size, '\0');
    error = openCL.clGetDeviceInfo(device, which, size, text.data(), nullptr);
    if (error != CL_SUCCESS) {
        WENDRIX_TRACE(6, "IVFA",
                      "clGetDeviceInfo(device_id, " << name << ",,NULL) failed, returned "
                                                    << error);
        return std::nullopt;
    }
    // The size included the closing zero, which must not stay in the string. If there are only
    // zeros, npos + 1 is 0 and the text becomes empty.
    text.resize(text.find_last_not_of('\0') + 1);
    return text;
}

} // namespace

bool IsDriverBuildAtLeast(std::string_view driverVersion, uint32_t minimumBuild) {
    constexpr uint64_t kFirstThatIsNewEnough = 101;
    const size_t lastDot = driverVersion.rfind('.');
    if (lastDot == std::string_view::npos)
        return false;
    const std::string_view before = driverVersion.substr(0, lastDot);
    // "31.0.101.2111" passes here by its 101, whatever the build. "27.20.100.9126" goes on to
    // compare 9126, and so does a version with a single dot.
    if (const size_t dot = before.rfind('.'); dot != std::string_view::npos)
        if (ParseNumber(before.substr(dot + 1)) >= kFirstThatIsNewEnough)
            return true;
    // An empty optional is less than any number, so a build that can't be parsed fails even
    // against a minimum of 0.
    return ParseNumber(driverVersion.substr(lastDot + 1)) >= uint64_t(minimumBuild);
}

std::optional<std::string> GetDeviceVersion(const Dravik::OpenCL& openCL, cl_device_id device) {
    return GetDeviceText(openCL, device, CL_DEVICE_VERSION, "CL_DEVICE_VERSION");
}

std::optional<std::string> GetDriverVersion(const Dravik::OpenCL& openCL, cl_device_id device) {
    return GetDeviceText(openCL, device, CL_DRIVER_VERSION, "CL_DRIVER_VERSION");
}

uint64_t ReadUnsignedSetting(std::string_view key, uint64_t defaultValue, uint64_t largest) {
    const std::string text =
        quoncore::debug::DebugDatabase::Instance().GetEntry(key, std::to_string(defaultValue));
    const uint64_t value = ParseNumber(text).value_or(0);
    // A value above the limit isn't clamped: with 100 as the largest, "101" gives 0.
    return value <= largest ? value : 0;
}

} // namespace Wendrix::IntelVPL
