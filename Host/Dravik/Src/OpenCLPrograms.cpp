#include "Dravik/OpenCL.h"
#include "KernelSources.h"

#include "quoncore/debug.h"
#include "quoncore/neverdestroyed.h"

#include <algorithm>
#include <array>
#include <map>
#include <mutex>
#include <string>

namespace Dravik {

namespace {

struct Source {
    std::string_view program;
    const char* text;
};

constexpr auto kSources = std::to_array<Source>({
    {
        "IVFA_Kernels",
#include "Kernels/IVFA_Kernels.cl"
    },
});

std::string ReadBuildLog(const OpenCL& openCL, cl_program program, cl_device_id device) {
    size_t size = 0;
    openCL.clGetProgramBuildInfo(program, device, CL_PROGRAM_BUILD_LOG, 0, nullptr, &size);
    std::string log(size, '\0');
    openCL.clGetProgramBuildInfo(program, device, CL_PROGRAM_BUILD_LOG, size, log.data(), nullptr);
    return log;
}

std::shared_ptr<_cl_program> BuildProgram(const std::shared_ptr<const OpenCL>& openCL,
                                          const DeviceHandles& handles, const Source& source) {
    cl_int error = CL_SUCCESS;
    const char* text = source.text;
    auto program =
        OwnOpenCLObject(openCL, openCL->clCreateProgramWithSource(handles.openCLContext.get(), 1,
                                                                  &text, nullptr, &error));
    if (program)
        error =
            openCL->clBuildProgram(program.get(), 1, &handles.openCLDevice, "", nullptr, nullptr);
    if (error == CL_SUCCESS)
        return program;
    QUON_TRACE(5, "Dravik",
               "The OpenCL program "
                   << source.program << " can't be built: error " << error << '\n'
                   << (program ? ReadBuildLog(*openCL, program.get(), handles.openCLDevice)
                               : std::string()));
    return nullptr;
}

// The programs of every device, as long as somebody has a kernel of them.
class Programs {
public:
    std::shared_ptr<_cl_program> Get(const std::shared_ptr<const OpenCL>& openCL,
                                     const Device& device, const Source& source) {
        const std::scoped_lock lock(mMutex);
        std::erase_if(mBuilt, [](const auto& entry) { return entry.second.expired(); });
        std::weak_ptr<_cl_program>& built = mBuilt[{device.GetIdentity(), source.program}];
        std::shared_ptr<_cl_program> program = built.lock();
        if (!program)
            built = program = BuildProgram(openCL, device.GetHandles(), source);
        return program;
    }

private:
    std::mutex mMutex;
    std::map<std::pair<uint64_t, std::string_view>, std::weak_ptr<_cl_program>> mBuilt;
};

} // namespace

std::shared_ptr<_cl_kernel> BuildOpenCLKernel(const Device& device, std::string_view program,
                                              std::string_view kernel) {
    const auto source = std::ranges::find(kSources, program, &Source::program);
    if (source == kSources.end() || !device.GetHandles().openCLContext)
        return nullptr;
    const std::shared_ptr<const OpenCL> openCL = LoadOpenCL();
    if (!openCL)
        return nullptr;
    static quoncore::NeverDestroyed<Programs> programs;
    std::shared_ptr<_cl_program> built = programs->Get(openCL, device, *source);
    if (!built)
        return nullptr;
    const cl_kernel made =
        openCL->clCreateKernel(built.get(), std::string(kernel).c_str(), nullptr);
    if (!made)
        return nullptr;
    return {made, [openCL, built](cl_kernel released) { openCL->clReleaseKernel(released); }};
}

} // namespace Dravik
