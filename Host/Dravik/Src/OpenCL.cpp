#include "Dravik/OpenCL.h"

#include "quoncore/modules.h"
#include "quoncore/neverdestroyed.h"

#include <mutex>

namespace Dravik {

namespace {

struct LoadedOpenCL : OpenCL {
    quoncore::utility::ScModuleLoadUnload module{u"OpenCL.dll"};

    template<class Function>
    bool Find(const char* name, Function*& entry) {
        return quoncore::utility::FindEntry(module.GetModuleRef(), name, entry);
    }

    bool FindEntries() {
        return Find("clGetPlatformIDs", clGetPlatformIDs) &&
               Find("clGetPlatformInfo", clGetPlatformInfo) &&
               Find("clGetDeviceIDs", clGetDeviceIDs) && Find("clGetDeviceInfo", clGetDeviceInfo) &&
               Find("clGetExtensionFunctionAddressForPlatform",
                    clGetExtensionFunctionAddressForPlatform) &&
               Find("clCreateContext", clCreateContext) &&
               Find("clReleaseContext", clReleaseContext) &&
               Find("clCreateCommandQueue", clCreateCommandQueue) &&
               Find("clReleaseCommandQueue", clReleaseCommandQueue) && Find("clFinish", clFinish) &&
               Find("clCreateProgramWithSource", clCreateProgramWithSource) &&
               Find("clBuildProgram", clBuildProgram) &&
               Find("clGetProgramBuildInfo", clGetProgramBuildInfo) &&
               Find("clReleaseProgram", clReleaseProgram) &&
               Find("clCreateKernel", clCreateKernel) && Find("clSetKernelArg", clSetKernelArg) &&
               Find("clEnqueueNDRangeKernel", clEnqueueNDRangeKernel) &&
               Find("clReleaseKernel", clReleaseKernel) && Find("clCreateBuffer", clCreateBuffer) &&
               Find("clReleaseMemObject", clReleaseMemObject) &&
               Find("clEnqueueReadBufferRect", clEnqueueReadBufferRect) &&
               Find("clEnqueueReadImage", clEnqueueReadImage) &&
               Find("clWaitForEvents", clWaitForEvents) && Find("clReleaseEvent", clReleaseEvent);
    }
};

} // namespace

std::shared_ptr<const OpenCL> LoadOpenCL() {
    static std::mutex mutex;
    static quoncore::NeverDestroyed<std::weak_ptr<const OpenCL>> current;
    const std::scoped_lock lock(mutex);
    if (std::shared_ptr<const OpenCL> loaded = current->lock())
        return loaded;
    const auto loaded = std::make_shared<LoadedOpenCL>();
    if (!loaded->FindEntries())
        return nullptr;
    *current = loaded;
    return loaded;
}

} // namespace Dravik
