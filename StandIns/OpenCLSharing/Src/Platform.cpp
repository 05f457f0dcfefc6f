#include "Platform.h"

#include "OpenCLSharing/Driver.h"

#include <quoncore/neverdestroyed.h>

#include <algorithm>
#include <cstring>
#include <mutex>
#include <string_view>
#include <vector>

namespace OpenCLSharing {

namespace {

constexpr cl_int kNoPlatform = -1001;

struct CurrentTexts {
    std::mutex lock;
    DriverTexts texts;
};

CurrentTexts& GetCurrentTexts() {
    static quoncore::NeverDestroyed<CurrentTexts> current;
    return *current;
}

// The first that has the processors as a device; the machine may have others.
cl_platform_id FindPlatform() {
    cl_uint count = 0;
    if (clGetPlatformIDs(0, nullptr, &count) != CL_SUCCESS)
        return nullptr;
    std::vector<cl_platform_id> platforms(count);
    clGetPlatformIDs(count, platforms.data(), nullptr);
    const auto found = std::ranges::find_if(platforms, [](cl_platform_id platform) {
        return clGetDeviceIDs(platform, CL_DEVICE_TYPE_CPU, 0, nullptr, nullptr) !=
               CL_DEVICE_NOT_FOUND;
    });
    return found != platforms.end() ? *found : nullptr;
}

// As all queries of this kind answer.
cl_int Answer(const void* answer, size_t answerSize, size_t size, void* value, size_t* valueSize) {
    if (value && size < answerSize)
        return CL_INVALID_VALUE;
    if (value)
        std::memcpy(value, answer, answerSize);
    if (valueSize)
        *valueSize = answerSize;
    return CL_SUCCESS;
}

cl_int AnswerText(const std::string& text, size_t size, void* value, size_t* valueSize) {
    return Answer(text.c_str(), text.size() + 1, size, value, valueSize);
}

} // namespace

void SetDriverTexts(DriverTexts texts) {
    CurrentTexts& current = GetCurrentTexts();
    const std::lock_guard guard(current.lock);
    current.texts = std::move(texts);
}

cl_int GetPlatforms(cl_uint count, cl_platform_id* platforms, cl_uint* found) {
    if ((platforms && count == 0) || (!platforms && !found))
        return CL_INVALID_VALUE;
    const cl_platform_id platform = FindPlatform();
    if (!platform)
        return kNoPlatform;
    if (platforms)
        *platforms = platform;
    if (found)
        *found = 1;
    return CL_SUCCESS;
}

cl_int GetPlatformText(cl_platform_id platform, cl_platform_info which, size_t size, void* value,
                       size_t* valueSize) {
    switch (which) {
    case CL_PLATFORM_VENDOR:
        return AnswerText("Intel(R) Corporation", size, value, valueSize);
    case CL_PLATFORM_NAME:
        return AnswerText("Intel(R) OpenCL Graphics", size, value, valueSize);
    default:
        return clGetPlatformInfo(platform, which, size, value, valueSize);
    }
}

cl_int GetDevices(cl_platform_id platform, cl_device_type type, cl_uint count,
                  cl_device_id* devices, cl_uint* found) {
    if ((type & (CL_DEVICE_TYPE_GPU | CL_DEVICE_TYPE_DEFAULT)) == 0)
        return CL_DEVICE_NOT_FOUND;
    return clGetDeviceIDs(platform, CL_DEVICE_TYPE_CPU, count, devices, found);
}

cl_int GetDeviceValue(cl_device_id device, cl_device_info which, size_t size, void* value,
                      size_t* valueSize) {
    CurrentTexts& current = GetCurrentTexts();
    const std::lock_guard guard(current.lock);
    constexpr cl_device_type kType = CL_DEVICE_TYPE_GPU;
    switch (which) {
    case CL_DEVICE_TYPE:
        return Answer(&kType, sizeof(kType), size, value, valueSize);
    case CL_DEVICE_VENDOR:
        return AnswerText("Intel(R) Corporation", size, value, valueSize);
    case CL_DEVICE_VERSION:
        return AnswerText(current.texts.deviceVersion, size, value, valueSize);
    case CL_DRIVER_VERSION:
        return AnswerText(current.texts.driverVersion, size, value, valueSize);
    default:
        return clGetDeviceInfo(device, which, size, value, valueSize);
    }
}

} // namespace OpenCLSharing
