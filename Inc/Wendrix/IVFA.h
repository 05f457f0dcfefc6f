// Frames between host memory and the Direct3D 11 surfaces of an Intel GPU, through OpenCL.
#pragma once

#include "Wendrix/Export.h"

#include <Dravik/Device.h>
#include <Dravik/Kernel.h>
#include <Dravik/OpenCL.h>
#include <quoncore/threads.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace Wendrix {

// The images of one surface: luma and interleaved chroma of NV12 and P010, or the packed picture of
// Y210 alone. Whoever made them releases them.
struct cl_mem_NV12 {
    cl_mem planes[2] = {};
};

// One instance serves the process: ask CheckMinimumDriverVersion, then GetInstance, and use it only
// when IsInitialized. Any thread may call.
class WENDRIX_API IVFA {
public:
    enum InitFlags : uint32_t { None = 0, IceLake = 1 }; // the GPU's generation

    // Whether system and driver are new enough. The first verdict holds until Terminate.
    static bool CheckMinimumDriverVersion();
    // Empty without an Intel GPU. What the first call makes stays, also when it failed to
    // initialise, until Terminate; the flags of later calls have no effect.
    static std::shared_ptr<IVFA> GetInstance(InitFlags flags);
    static void Terminate(); // who holds the instance keeps it
    // The best first.
    static std::vector<std::weak_ptr<Dravik::Device>> GetPreferredMediaDevicesForIntel();
    static bool GetIntelPlatformAndGPUDevice(cl_platform_id& platform, cl_device_id& device);

    IVFA(const IVFA& other); // shares everything that the other has
    IVFA& operator=(const IVFA&) = delete;
    ~IVFA();

    cl_context GetContext() const { return m_Context; }
    cl_command_queue GetQueue() const { return m_Queue.get(); }
    const std::shared_ptr<Dravik::Device>& GetDevicePtrRef() const { return m_pDevice; }
    bool IsInitialized() const { return m_bInitialized; }
    bool IsDeviceReady() const; // false when the GPU is gone, or the host is shutting it down
    bool SupportsP010() const { return m_bSupportsP010; }
    bool SupportsY210() const { return m_bSupportsY210; }
    // Looks the driver's entries up again, or turns sharing off; not while others use the instance.
    // Whether surfaces can be shared.
    bool SetD3D11Sharing(bool enable);

    // The copies wait until everything is done. False: nothing, or a part of the picture, was
    // copied; the caller should go without the GPU from then on. No copy touches what lies between
    // the rows.
    //
    // Width and height are those of the host's frame, odd ones too; step is the length of its rows
    // in bytes, at least as many as a row of chroma needs. The chroma follows directly after
    // step × height bytes. P010 has 16 bits a sample.

    // At half resolution the surface is twice as wide and high as the frame.
    bool CopyVideoFrameToSystemMemory_NV12toNV12(cl_mem_NV12 surface, uint8_t* frame, int step,
                                                 int width, int height, bool isP010,
                                                 bool isHalfResolution);
    // Only Y210 has kernels. Pairs of pixels are copied whole.
    bool CopyVideoFrameToSystemMemory_422(cl_mem_NV12 surface, uint8_t* frame, int step, int width,
                                          int height, bool isY210, bool isHalfResolution);
    bool CopyBiPlanar(cl_mem_NV12 surface, const uint8_t* frame, int step, int width, int height,
                      bool isP010);

    struct BenchmarkConfig {
        uint64_t bufferSize; // bytes of host memory that a run reads
        int32_t testRuns;
        int32_t initRuns; // before the clock starts
    };
    // How fast the GPU reads host memory: appends GiB/s for each configuration, 0 for one that is
    // too large or fails. A failure ends the list.
    bool RunReadBWTest(const std::vector<BenchmarkConfig>& configs, std::vector<double>& results);

    // The driver's entries for surfaces, null until they were found.
    clCreateFromD3D11Texture2DKHR_fn m_clCreateFromD3D11Texture2DKHR = nullptr;
    clGetDeviceIDsFromD3D11KHR_fn m_clGetDeviceIDsFromD3D11KHR = nullptr;
    clEnqueueAcquireD3D11ObjectsKHR_fn m_clEnqueueAcquireD3D11ObjectsKHR = nullptr;
    clEnqueueReleaseD3D11ObjectsKHR_fn m_clEnqueueReleaseD3D11ObjectsKHR = nullptr;

    static std::shared_ptr<IVFA>& m_pInstance;
    static quoncore::threads::RecursiveMutex m_InitializationCS; // instance and driver check
    static quoncore::threads::RecursiveMutex m_CS;               // one copy at a time
    static std::atomic<bool> m_bDriverCheckDone;
    static std::atomic<bool> m_bDriverCheckPassed;

protected:
    IVFA(ID3D11Device* d3d11Device, std::shared_ptr<Dravik::Device> device, InitFlags flags);

    static cl_platform_id GetPlatform(cl_device_type type, const char* nameFilter);
    static cl_device_id GetDeviceOfType(cl_platform_id platform, cl_device_type type);
    bool CompileKernels();
    cl_mem_flags GetSystemMemoryBufferCreateFlags(bool isWrittenByGPU) const;

private:
    // In the order in which they are loaded.
    enum Kernel : size_t {
        ReadNV12,
        ReadHalfNV12,
        ReadP010,
        ReadY210,
        ReadHalfY210,
        ReadHalfP010,
        WriteNV12,
        WriteP010,
        ReadHostMemory,
        kKernelCount
    };
    class SurfaceCopy;

    bool Initialize();
    void CheckDriver();
    bool HasEnoughMemory() const;
    cl_kernel GetKernel(std::optional<Kernel> kernel) const;
    std::optional<double> MeasureReading(const BenchmarkConfig& config, cl_mem result) const;

    std::shared_ptr<const Dravik::OpenCL> m_OpenCL;
    std::shared_ptr<Dravik::Device> m_pDevice;
    InitFlags m_Flags;
    cl_platform_id m_Platform;
    cl_device_id m_DeviceID;
    cl_context m_Context; // the device's
    std::shared_ptr<_cl_command_queue> m_Queue;
    std::array<std::shared_ptr<const Dravik::Kernel>, kKernelCount> m_Kernels;
    bool m_bD3D11Sharing = false;
    bool m_bSubgroups = false;
    bool m_bInitialized = false;
    bool m_bSupportsP010 = false;
    bool m_bSupportsY210 = false;
};

} // namespace Wendrix
