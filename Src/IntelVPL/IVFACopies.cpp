#include "Framework/Trace.h"
#include "IntelVPL/HostFrame.h"
#include "IntelVPL/IVFACommands.h"
#include "Wendrix/IVFA.h"

#include <Dravik/ScopedD3D11DeviceContextAccess.h>

#include <mutex>

namespace Wendrix {

using namespace IntelVPL;

// One surface, one frame of the host, and the two ways between them.
class IVFA::SurfaceCopy {
public:
    SurfaceCopy(const IVFA& ivfa, const cl_mem_NV12& surface, const HostFrame& frame)
        : mIVFA(ivfa), mOpenCL(*ivfa.m_OpenCL), mSurface(surface), mFrame(frame) {}

    // `run` enqueues the kernel. A card needs none for whole pictures.
    template<class Run>
    bool Read(uint8_t* memory, bool isHalfResolution, const Run& run) const {
        return isHalfResolution || mIVFA.m_pDevice->IsIntegrated() ? ReadByKernel(memory, run)
                                                                   : ReadImages(memory);
    }

    template<class Run>
    bool Write(const uint8_t* memory, const Run& run) const {
        const auto buffer = WrapOrCopy(memory);
        if (!buffer)
            return false;
        Commands commands(mOpenCL, mIVFA.GetQueue());
        {
            const Dravik::ScopedD3D11DeviceContextAccess context(GetD3D11Device());
            WithSurface(commands, [&] { run(commands, buffer.get()); });
        }
        return commands.Wait();
    }

private:
    bool ReadImages(uint8_t* memory) const {
        Commands commands(mOpenCL, mIVFA.GetQueue());
        const Dravik::ScopedD3D11DeviceContextAccess context(GetD3D11Device());
        WithSurface(commands, [&] {
            for (size_t i = 0; i < mFrame.planeCount; ++i) {
                const HostPlane& plane = mFrame.planes[i];
                const size_t origin[3]{};
                const size_t region[]{plane.columns, plane.rows, 1};
                commands.Enqueue(mOpenCL.clEnqueueReadImage, mSurface.planes[i], CL_FALSE, origin,
                                 region, mFrame.step, 0, memory + mFrame.step * plane.firstRow);
            }
        });
        return commands.Wait();
    }

    // An integrated GPU writes into the host's memory; a card has a buffer of its own, which comes
    // over afterwards.
    template<class Run>
    bool ReadByKernel(uint8_t* memory, const Run& run) const {
        const bool isInPlace = mIVFA.m_pDevice->IsIntegrated();
        const auto buffer = isInPlace
                                ? CreateBuffer(mIVFA.GetSystemMemoryBufferCreateFlags(true), memory)
                                : CreateBuffer(CL_MEM_READ_WRITE | CL_MEM_HOST_READ_ONLY, nullptr);
        if (!buffer)
            return false;
        Commands commands(mOpenCL, mIVFA.GetQueue());
        {
            const Dravik::ScopedD3D11DeviceContextAccess context(GetD3D11Device());
            WithSurface(commands, [&] { run(commands, buffer.get()); });
        }
        if (!isInPlace)
            ReadBuffer(commands, buffer.get(), memory);
        return commands.Wait();
    }

    ID3D11Device* GetD3D11Device() const { return mIVFA.m_pDevice->GetHandles().d3d11Device.get(); }

    // The surface is Direct3D's again afterwards, whatever failed.
    template<class Work>
    void WithSurface(Commands& commands, const Work& work) const {
        const auto count = cl_uint(mFrame.planeCount);
        commands.Enqueue(mIVFA.m_clEnqueueAcquireD3D11ObjectsKHR, count, mSurface.planes);
        if (!commands.Succeed())
            return;
        work();
        commands.EnqueueAnyway(mIVFA.m_clEnqueueReleaseD3D11ObjectsKHR, count, mSurface.planes);
    }

    // The planes alone: what the host keeps between the rows is its own.
    void ReadBuffer(Commands& commands, cl_mem buffer, uint8_t* memory) const {
        for (size_t i = 0; i < mFrame.planeCount; ++i) {
            const HostPlane& plane = mFrame.planes[i];
            const size_t origin[]{0, plane.firstRow, 0};
            const size_t region[]{plane.columns * plane.columnBytes, plane.rows, 1};
            commands.Enqueue(mOpenCL.clEnqueueReadBufferRect, buffer, CL_FALSE, origin, origin,
                             region, mFrame.step, 0, mFrame.step, 0, memory);
        }
    }

    std::shared_ptr<_cl_mem> CreateBuffer(cl_mem_flags flags, void* memory,
                                          cl_int* error = nullptr) const {
        return Dravik::OwnOpenCLObject(
            mIVFA.m_OpenCL,
            mOpenCL.clCreateBuffer(mIVFA.m_Context, flags, mFrame.Size(), memory, error));
    }

    // Memory that the GPU can't read in place is copied.
    std::shared_ptr<_cl_mem> WrapOrCopy(const uint8_t* frame) const {
        const cl_mem_flags wrap = mIVFA.GetSystemMemoryBufferCreateFlags(false);
        const cl_mem_flags copy =
            (wrap & ~cl_mem_flags(CL_MEM_USE_HOST_PTR)) | CL_MEM_COPY_HOST_PTR;
        auto* const memory = const_cast<uint8_t*>(frame); // only read
        cl_int error = CL_SUCCESS;
        if (auto buffer = CreateBuffer(wrap, memory, &error))
            return buffer;
        WENDRIX_TRACE(8, "IVFA",
                      "clCreateBuffer(CL_MEM_USE_HOST_PTR | CL_MEM_READ_ONLY) failed("
                          << error << "): srcSize = " << mFrame.Size()
                          << ", pSrc = " << static_cast<const void*>(frame));
        if (auto buffer = CreateBuffer(copy, memory, &error))
            return buffer;
        WENDRIX_TRACE(5, "IVFA",
                      "clCreateBuffer(CL_MEM_COPY_HOST_PTR) failed("
                          << error << "): srcSize = " << mFrame.Size()
                          << ", pSrc = " << static_cast<const void*>(frame));
        return nullptr;
    }

    const IVFA& mIVFA;
    const Dravik::OpenCL& mOpenCL;
    const cl_mem_NV12& mSurface;
    const HostFrame& mFrame;
};

cl_mem_flags IVFA::GetSystemMemoryBufferCreateFlags(bool isWrittenByGPU) const {
    constexpr cl_mem_flags kForceHostMemory = 1 << 20; // cl_intel_mem_force_host_memory
    const cl_mem_flags access =
        isWrittenByGPU ? CL_MEM_WRITE_ONLY | CL_MEM_HOST_NO_ACCESS : CL_MEM_READ_ONLY;
    return CL_MEM_USE_HOST_PTR | access | (m_pDevice->IsIntegrated() ? 0 : kForceHostMemory);
}

cl_kernel IVFA::GetKernel(std::optional<Kernel> kernel) const {
    if (kernel && m_Kernels[*kernel])
        return m_Kernels[*kernel]->openCL.get();
    WENDRIX_TRACE(5, "IVFA", "IVFA kernel not implemented");
    return nullptr;
}

bool IVFA::IsDeviceReady() const {
    if (m_pDevice->IsUsable() && !m_pDevice->IsShuttingDown())
        return true;
    WENDRIX_TRACE(5, "IVFA", "Dravik CL device not initialized.  In shutdown?");
    return false;
}

bool IVFA::CopyVideoFrameToSystemMemory_NV12toNV12(cl_mem_NV12 surface, uint8_t* frame, int step,
                                                   int width, int height, bool isP010,
                                                   bool isHalfResolution) {
    if (!IsDeviceReady())
        return false;
    const std::scoped_lock lock(m_CS);
    if (height % 2 != 0)
        WENDRIX_TRACE(7, "IVFA", "Height is not even");
    if (width % 2 != 0)
        WENDRIX_TRACE(7, "IVFA", "Width is not even");
    WENDRIX_TRACE(7, "IVFA",
                  "Running CopyImageToBuffer: pDst = 0x"
                      << std::hex << uintptr_t(frame) << std::dec << ", " << width << " x "
                      << height << ", step " << step << ", IsP010=" << isP010 << ", "
                      << (isHalfResolution ? "Half" : "Full")
                      << (m_pDevice->IsIntegrated() ? "" : " + Copy"));
    const cl_kernel kernel = GetKernel(isHalfResolution ? (isP010 ? ReadHalfP010 : ReadHalfNV12)
                                                        : (isP010 ? ReadP010 : ReadNV12));
    const auto layout = DescribeBiPlanarFrame(step, width, height, isP010);
    if (!kernel || !layout || !frame)
        return false;
    const SurfaceCopy copy(*this, surface, *layout);
    return copy.Read(frame, isHalfResolution, [&](Commands& commands, cl_mem buffer) {
        commands.Run(kernel, HalfRoundedUp(width), HalfRoundedUp(height), surface.planes[0],
                     surface.planes[1], buffer, width, height, step, step * height);
    });
}

bool IVFA::CopyVideoFrameToSystemMemory_422(cl_mem_NV12 surface, uint8_t* frame, int step,
                                            int width, int height, bool isY210,
                                            bool isHalfResolution) {
    if (!IsDeviceReady())
        return false;
    const std::scoped_lock lock(m_CS);
    WENDRIX_TRACE(7, "IVFA",
                  "Running Wendrix::IVFA::CopyVideoFrameToSystemMemory_422: pDst = 0x"
                      << std::hex << uintptr_t(frame) << std::dec << ", " << width << " x "
                      << height << ", step " << step << ", IsY210=" << isY210 << ", "
                      << (isHalfResolution ? "Half" : "Full")
                      << (m_pDevice->IsIntegrated() ? "" : " + Copy"));
    const cl_kernel kernel = GetKernel(
        isY210 ? std::optional(isHalfResolution ? ReadHalfY210 : ReadY210) : std::nullopt);
    const auto layout = DescribeY210Frame(step, width, height);
    if (!kernel || !layout || !frame)
        return false;
    const SurfaceCopy copy(*this, surface, *layout);
    return copy.Read(frame, isHalfResolution, [&](Commands& commands, cl_mem buffer) {
        commands.Run(kernel, HalfRoundedUp(width), size_t(height), surface.planes[0], buffer, width,
                     height, step);
    });
}

bool IVFA::CopyBiPlanar(cl_mem_NV12 surface, const uint8_t* frame, int step, int width, int height,
                        bool isP010) {
    const std::scoped_lock lock(m_CS);
    WENDRIX_TRACE(7, "IVFA",
                  "Running Wendrix::IVFA::CopyBiPlanar: pSrc = 0x"
                      << std::hex << uintptr_t(frame) << std::dec << ", " << width << " x "
                      << height << ", step " << step << ", IsP010=" << isP010);
    const cl_kernel kernel = GetKernel(isP010 ? WriteP010 : WriteNV12);
    const auto layout = DescribeBiPlanarFrame(step, width, height, isP010);
    if (!kernel || !layout || !frame)
        return false;
    const SurfaceCopy copy(*this, surface, *layout);
    return copy.Write(frame, [&](Commands& commands, cl_mem buffer) {
        commands.Run(kernel, HalfRoundedUp(width), HalfRoundedUp(height), surface.planes[0],
                     surface.planes[1], buffer, step, int64_t(step) * height);
    });
}

} // namespace Wendrix
