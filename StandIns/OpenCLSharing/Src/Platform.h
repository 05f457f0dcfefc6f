// The one platform and card that programs see.
#pragma once

#include <Dravik/OpenCL.h>

namespace OpenCLSharing {

cl_int GetPlatforms(cl_uint count, cl_platform_id* platforms, cl_uint* found);
cl_int GetPlatformText(cl_platform_id platform, cl_platform_info which, size_t size, void* value,
                       size_t* valueSize);
cl_int GetDevices(cl_platform_id platform, cl_device_type type, cl_uint count,
                  cl_device_id* devices, cl_uint* found);
cl_int GetDeviceValue(cl_device_id device, cl_device_info which, size_t size, void* value,
                      size_t* valueSize);

} // namespace OpenCLSharing
