#include "Framework/Trace.h"
#include "Wendrix/IVFA.h"

#include <quoncore/timer.h>

#include <new>

namespace Wendrix {

namespace {

constexpr size_t kPageSize = 4096;

struct FreePages {
    void operator()(std::byte* pages) const {
        ::operator delete (pages, std::align_val_t{kPageSize});
    }
};

// Every page is really there: systems give memory when it's first written. Empty without enough.
std::unique_ptr<std::byte, FreePages> AllocatePages(uint64_t size) {
    std::unique_ptr<std::byte, FreePages> pages(
        static_cast<std::byte*>(::operator new (size, std::align_val_t{kPageSize}, std::nothrow)));
    for (uint64_t i = 0; pages && i < size; i += kPageSize)
        pages.get()[i] = std::byte{0xFE};
    return pages;
}

} // namespace

// GiB/s, or empty after a failure.
std::optional<double> IVFA::MeasureReading(const BenchmarkConfig& config, cl_mem result) const {
    constexpr size_t kItemBytes = 16;
    const auto pages = AllocatePages(config.bufferSize);
    if (!pages)
        return std::nullopt;
    const auto memory = Dravik::OwnOpenCLObject(
        m_OpenCL, m_OpenCL->clCreateBuffer(m_Context, GetSystemMemoryBufferCreateFlags(false),
                                           config.bufferSize, pages.get(), nullptr));
    const cl_kernel kernel = m_Kernels[ReadHostMemory]->openCL.get();
    const cl_mem buffers[]{memory.get(), result};
    for (cl_uint i = 0; i < std::size(buffers); ++i)
        if (!memory ||
            m_OpenCL->clSetKernelArg(kernel, i, sizeof(cl_mem), &buffers[i]) != CL_SUCCESS)
            return std::nullopt;

    const auto run = [&](int32_t times, const char* error) {
        const size_t items = config.bufferSize / kItemBytes;
        bool succeeded = true;
        for (int32_t i = 0; i < times && succeeded; ++i)
            succeeded =
                m_OpenCL->clEnqueueNDRangeKernel(GetQueue(), kernel, 1, nullptr, &items, nullptr, 0,
                                                 nullptr, nullptr) == CL_SUCCESS;
        if (!succeeded)
            WENDRIX_TRACE(5, "IVFA", "Wendrix::IVFA::RunReadBWTest" << error);
        return m_OpenCL->clFinish(GetQueue()) == CL_SUCCESS && succeeded;
    };
    if (!run(config.initRuns, ": Error in init run!"))
        return std::nullopt;
    quoncore::utility::Timer timer;
    timer.Start();
    if (!run(config.testRuns, ": Error in test run!"))
        return std::nullopt;
    timer.Stop();
    constexpr double kGibibyte = 1 << 30;
    return double(config.bufferSize) / kGibibyte * config.testRuns * 1000 /
           timer.ElapsedMilliseconds();
}

bool IVFA::RunReadBWTest(const std::vector<BenchmarkConfig>& configs,
                         std::vector<double>& results) {
    if (!m_bInitialized)
        return true;
    cl_ulong largest = 0;
    m_OpenCL->clGetDeviceInfo(m_DeviceID, CL_DEVICE_MAX_MEM_ALLOC_SIZE, sizeof(largest), &largest,
                              nullptr);
    WENDRIX_TRACE(7, "IVFA",
                  "Wendrix::IVFA::RunReadBWTest with "
                      << configs.size() << " configs and max alloc size of " << (largest >> 20)
                      << " MB");
    constexpr size_t kResultSize = 4096; // the kernel's
    const auto result =
        Dravik::OwnOpenCLObject(m_OpenCL, m_OpenCL->clCreateBuffer(m_Context, CL_MEM_READ_WRITE,
                                                                   kResultSize, nullptr, nullptr));
    if (!result)
        return true;
    for (const BenchmarkConfig& config : configs) {
        const auto bandwidth =
            config.bufferSize > largest ? std::optional(0.0) : MeasureReading(config, result.get());
        results.push_back(bandwidth.value_or(0));
        if (!bandwidth)
            break;
    }
    return true;
}

} // namespace Wendrix
