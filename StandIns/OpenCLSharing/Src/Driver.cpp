#include "OpenCLSharing/Driver.h"

#include "Entry.h"
#include "Platform.h"
#include "TextureImages.h"

namespace OpenCLSharing {

namespace {

// The last flag asks a card to leave the buffer in host memory, where it is anyway.
cl_mem CreateBuffer(cl_context context, cl_mem_flags flags, size_t size, void* memory,
                    cl_int* error) {
    constexpr cl_mem_flags kForceHostMemory = 1 << 20;
    return clCreateBuffer(context, flags & ~kForceHostMemory, size, memory, error);
}

void* GetExtensionEntry(cl_platform_id, const char* name) {
    if (Calls::Enter("clGetExtensionFunctionAddressForPlatform"))
        return nullptr;
    return name ? FindSharingEntry(name) : nullptr;
}

// What was enqueued has ended, whatever the answer: a lost card no longer works.
cl_int Finish(cl_command_queue queue) {
    const auto failure = Calls::Enter("clFinish", kFailure);
    const cl_int result = clFinish(queue);
    return cl_int(failure.value_or(result));
}

} // namespace

quoncore::utility::ModuleEntries Entries() {
    return {
        Listed<"clGetPlatformIDs", &GetPlatforms>(),
        Listed<"clGetPlatformInfo", &GetPlatformText>(),
        Listed<"clGetDeviceIDs", &GetDevices>(),
        Listed<"clGetDeviceInfo", &GetDeviceValue>(),
        {"clGetExtensionFunctionAddressForPlatform", reinterpret_cast<void*>(&GetExtensionEntry)},
        Listed<"clCreateContext", &clCreateContext>(),
        Listed<"clReleaseContext", &clReleaseContext, EndingEntry>(),
        Listed<"clCreateCommandQueue", &clCreateCommandQueue>(),
        Listed<"clReleaseCommandQueue", &clReleaseCommandQueue, EndingEntry>(),
        {"clFinish", reinterpret_cast<void*>(&Finish)},
        Listed<"clCreateProgramWithSource", &clCreateProgramWithSource>(),
        Listed<"clBuildProgram", &clBuildProgram>(),
        Listed<"clGetProgramBuildInfo", &clGetProgramBuildInfo>(),
        Listed<"clReleaseProgram", &clReleaseProgram, EndingEntry>(),
        Listed<"clCreateKernel", &clCreateKernel>(),
        Listed<"clSetKernelArg", &clSetKernelArg>(),
        Listed<"clEnqueueNDRangeKernel", &clEnqueueNDRangeKernel>(),
        Listed<"clReleaseKernel", &clReleaseKernel, EndingEntry>(),
        Listed<"clCreateBuffer", &CreateBuffer>(),
        Listed<"clReleaseMemObject", &clReleaseMemObject, EndingEntry>(),
        Listed<"clEnqueueReadBufferRect", &clEnqueueReadBufferRect>(),
        Listed<"clEnqueueReadImage", &clEnqueueReadImage>(),
        Listed<"clWaitForEvents", &clWaitForEvents>(),
        Listed<"clReleaseEvent", &clReleaseEvent, EndingEntry>(),
    };
}

Device OpenDevice() {
    Device opened;
    if (GetPlatforms(1, &opened.platform, nullptr) != CL_SUCCESS ||
        GetDevices(opened.platform, CL_DEVICE_TYPE_GPU, 1, &opened.device, nullptr) != CL_SUCCESS)
        return {};
    opened.context = {clCreateContext(nullptr, 1, &opened.device, nullptr, nullptr, nullptr),
                      [](cl_context context) { clReleaseContext(context); }};
    if (!opened.context)
        return {};
    opened.queue = {clCreateCommandQueue(opened.context.get(), opened.device, 0, nullptr),
                    [](cl_command_queue queue) { clReleaseCommandQueue(queue); }};
    if (!opened.queue)
        return {};
    opened.extensions = {"cl_khr_d3d11_sharing", "cl_intel_d3d11_nv12_media_sharing",
                         "cl_intel_mem_force_host_memory", "cl_intel_subgroups"};
    return opened;
}

} // namespace OpenCLSharing
