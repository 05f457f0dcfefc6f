// The graphics driver's OpenCL, found by name as "OpenCL.dll". Nobody links it: a machine may have
// none.
#pragma once

#include "quoncore/Export.h"

#ifndef CL_TARGET_OPENCL_VERSION
#define CL_TARGET_OPENCL_VERSION 120
#endif
#include <CL/cl.h>

#include <memory>
#include <utility>

struct ID3D11Texture2D;

// Textures of a Direct3D 11 device as images. The driver gives these entries by name, for a
// platform. OpenCL may use such an image between acquiring and releasing it, Direct3D otherwise.
using clGetDeviceIDsFromD3D11KHR_fn = cl_int (*)(cl_platform_id platform, cl_uint source,
                                                 void* object, cl_uint set, cl_uint count,
                                                 cl_device_id* devices, cl_uint* found);
// Of NV12 and P010 textures subresource 0 is the luma, 1 the chroma. The image holds the texture.
using clCreateFromD3D11Texture2DKHR_fn = cl_mem (*)(cl_context context, cl_mem_flags flags,
                                                    ID3D11Texture2D* texture, cl_uint subresource,
                                                    cl_int* error);
using clEnqueueAcquireD3D11ObjectsKHR_fn = cl_int (*)(cl_command_queue queue, cl_uint count,
                                                      const cl_mem* images, cl_uint waitCount,
                                                      const cl_event* waitFor, cl_event* event);
using clEnqueueReleaseD3D11ObjectsKHR_fn = clEnqueueAcquireD3D11ObjectsKHR_fn;

namespace Dravik {

// Any thread may call the entries.
struct OpenCL {
    decltype(&::clGetPlatformIDs) clGetPlatformIDs = nullptr;
    decltype(&::clGetPlatformInfo) clGetPlatformInfo = nullptr;
    decltype(&::clGetDeviceIDs) clGetDeviceIDs = nullptr;
    decltype(&::clGetDeviceInfo) clGetDeviceInfo = nullptr;
    decltype(&::clGetExtensionFunctionAddressForPlatform) clGetExtensionFunctionAddressForPlatform =
        nullptr;
    decltype(&::clCreateContext) clCreateContext = nullptr;
    decltype(&::clReleaseContext) clReleaseContext = nullptr;
    decltype(&::clCreateCommandQueue) clCreateCommandQueue = nullptr;
    decltype(&::clReleaseCommandQueue) clReleaseCommandQueue = nullptr;
    decltype(&::clFinish) clFinish = nullptr;
    decltype(&::clCreateProgramWithSource) clCreateProgramWithSource = nullptr;
    decltype(&::clBuildProgram) clBuildProgram = nullptr;
    decltype(&::clGetProgramBuildInfo) clGetProgramBuildInfo = nullptr;
    decltype(&::clReleaseProgram) clReleaseProgram = nullptr;
    decltype(&::clCreateKernel) clCreateKernel = nullptr;
    decltype(&::clSetKernelArg) clSetKernelArg = nullptr;
    decltype(&::clEnqueueNDRangeKernel) clEnqueueNDRangeKernel = nullptr;
    decltype(&::clReleaseKernel) clReleaseKernel = nullptr;
    decltype(&::clCreateBuffer) clCreateBuffer = nullptr;
    decltype(&::clReleaseMemObject) clReleaseMemObject = nullptr;
    decltype(&::clEnqueueReadBufferRect) clEnqueueReadBufferRect = nullptr;
    decltype(&::clEnqueueReadImage) clEnqueueReadImage = nullptr;
    decltype(&::clWaitForEvents) clWaitForEvents = nullptr;
    decltype(&::clReleaseEvent) clReleaseEvent = nullptr;

    void Release(cl_context context) const { clReleaseContext(context); }
    void Release(cl_command_queue queue) const { clReleaseCommandQueue(queue); }
    void Release(cl_program program) const { clReleaseProgram(program); }
    void Release(cl_kernel kernel) const { clReleaseKernel(kernel); }
    void Release(cl_mem bufferOrImage) const { clReleaseMemObject(bufferOrImage); }
    void Release(cl_event event) const { clReleaseEvent(event); }
};

// The module stays loaded while somebody holds the entries. Empty on a machine without OpenCL, or
// with one that lacks an entry.
QUON_API std::shared_ptr<const OpenCL> LoadOpenCL();

// Takes over the caller's reference to an object. Null gives an empty pointer.
template<class Object>
std::shared_ptr<Object> OwnOpenCLObject(std::shared_ptr<const OpenCL> openCL, Object* object) {
    if (!object)
        return nullptr;
    return {object, [openCL = std::move(openCL)](Object* owned) mutable {
                // Weak pointers keep this function; the entries should go.
                std::exchange(openCL, nullptr)->Release(owned);
            }};
}

} // namespace Dravik
