// The SDK as the whole process uses it: the first decompressor that begins decides what it runs on.
#pragma once

#include "CanonRaw/DecodeProcessRefPool.h"

#include <CUDA/Runtime.h>
#include <quoncore/guid.h>
#include <quoncore/threads.h>

#include <atomic>
#include <memory>
#include <mutex>

struct _cl_context;
struct _cl_command_queue;

namespace Dravik {
class Device;
}

namespace Wendrix {

inline constexpr char kCanonTraceCategory[] = "CanonRawCodec";

// Whether frames are debayered on the GPU for this renderer (see GPURenderers.h).
bool IsCanonGPURenderer(const quoncore::utility::Guid& renderer);

// Ends the SDK with its life. It may keep the addresses of the descriptors' arrays, so that the
// state stays where it is.
struct CanonSdkState {
    CanonSdkState() = default;
    ~CanonSdkState();
    CanonSdkState(const CanonSdkState&) = delete;
    CanonSdkState& operator=(const CanonSdkState&) = delete;

    bool isInitialized = false; // somebody has tried
    bool hasSucceeded = false;
    CrmDeviceKind mode = CRM_DEVICE_CPU;
    quoncore::utility::Guid renderer;

    CrmCUDADevices cudaDevices;
    int32_t cudaOrdinal = 0;
    cudaStream_t cudaStream = nullptr; // of the second stage and the copy behind it
    cudaEvent_t cudaEvent = nullptr;   // the end of that copy

    CrmOpenCLDevices openCLDevices;
    _cl_device_id* openCLDevice = nullptr;
    std::shared_ptr<_cl_context> openCLContext; // the SDK uses both after the device has left
    std::shared_ptr<_cl_command_queue> openCLQueue;

    // Debayers every frame of the process, one after the other.
    CrmProcessRef globalReference = nullptr;
};

// On the renderer's device where there is one that the SDK takes, else in software.
bool InitializeCanonSDK(CanonSdkState& state, const quoncore::utility::Guid& renderer);

// On the device of the mode, else in software, and the mode with it. False: the SDK makes none.
bool CreateProcessRefWithFallback(CrmDeviceKind& mode, CrmProcessRef& reference);

class CanonSDKRuntime {
public:
    // The process's own. Tests make others, one at a time.
    static CanonSDKRuntime& Instance();

    // The first call starts everything, whatever renderer later ones name. A failure is final.
    bool Begin(const quoncore::utility::Guid& renderer);
    bool IsReady() const { return mIsReady; }

    const CanonSdkState& State() const { return mState; }
    DecodeProcessRefPool& Pool() { return mPool; }
    quoncore::threads::RecursiveMutex& DebayerLock() { return mDebayerLock; }

    // Where frames are debayered now; empty: in software.
    std::shared_ptr<Dravik::Device> FindDebayerDevice() const;

    struct Statistics {
        std::atomic<int64_t> decodes{0};
        std::atomic<int64_t> decodeMilliseconds{0};
        std::atomic<int64_t> debayerMilliseconds{0};
    };
    Statistics& GetStatistics() { return mStatistics; }

private:
    quoncore::threads::RecursiveMutex mDebayerLock{"Canon RAW debayering"};
    CanonSdkState mState; // outlives the references of the pool
    DecodeProcessRefPool mPool;
    std::once_flag mBegun;
    std::atomic<bool> mIsReady{false};
    Statistics mStatistics;
};

} // namespace Wendrix
