#include "NvidiaCodec/NvidiaLibraries.h"

#include <quoncore/debug.h>
#include <quoncore/neverdestroyed.h>

#include <mutex>
#include <optional>

namespace Wendrix {

using quoncore::utility::FindEntry;
using quoncore::utility::OS_LoadModule;

namespace NvidiaCodec {

namespace {

bool FindEntries(CudaDriver& driver) {
    quoncore::utility::Module* const module = driver.module.get();
    return FindEntry(module, "cuInit", driver.cuInit) &&
           FindEntry(module, "cuDeviceGetCount", driver.cuDeviceGetCount) &&
           FindEntry(module, "cuDeviceGet", driver.cuDeviceGet) &&
           FindEntry(module, "cuDeviceComputeCapability", driver.cuDeviceComputeCapability) &&
           FindEntry(module, "cuCtxCreate_v2", driver.cuCtxCreate) &&
           FindEntry(module, "cuCtxDestroy_v2", driver.cuCtxDestroy) &&
           FindEntry(module, "cuCtxPushCurrent_v2", driver.cuCtxPushCurrent) &&
           FindEntry(module, "cuCtxPopCurrent_v2", driver.cuCtxPopCurrent) &&
           FindEntry(module, "cuCtxSynchronize", driver.cuCtxSynchronize) &&
           FindEntry(module, "cuMemAllocPitch_v2", driver.cuMemAllocPitch) &&
           FindEntry(module, "cuMemFree_v2", driver.cuMemFree) &&
           FindEntry(module, "cuMemcpy2D_v2", driver.cuMemcpy2D);
}

bool HasNeededEntries(const DecoderLibrary& library) {
    return library.cuvidCreateVideoParser && library.cuvidParseVideoData &&
           library.cuvidDestroyVideoParser && library.cuvidGetDecoderCaps &&
           library.cuvidCreateDecoder && library.cuvidDestroyDecoder &&
           library.cuvidDecodePicture && library.cuvidMapVideoFrame64 &&
           library.cuvidUnmapVideoFrame64 && library.cuvidGetDecodeStatus;
}

void Assert(const char* message, const char* function = __builtin_FUNCTION(),
            int line = __builtin_LINE()) {
    quoncore::debug::DoSimpleAssert(__FILE__, line, function, "false", message);
}

std::shared_ptr<const DecoderLibrary> LoadDecoderLibrary() {
    auto library = std::make_shared<const DecoderLibrary>();
    if (!library->module.GetModuleRef())
        Assert("Failed to load Nvidia decoder library");
    if (HasNeededEntries(*library))
        return library;
    Assert("Failed to get function address from Nvidia decoder library");
    return nullptr;
}

struct KnownLibrary {
    std::mutex mutex;
    std::optional<std::shared_ptr<const DecoderLibrary>> library; // none: nobody has asked
};

KnownLibrary& Known() {
    static quoncore::NeverDestroyed<KnownLibrary> known;
    return *known;
}

} // namespace

CUresult CudaDriver::Load() {
    module.reset(OS_LoadModule(u"nvcuda.dll"));
    const CUresult result = FindEntries(*this) ? cuInit(0) : CUDA_ERROR_UNKNOWN;
    if (result != CUDA_SUCCESS)
        *this = {};
    return result;
}

} // namespace NvidiaCodec

using namespace NvidiaCodec;

std::shared_ptr<const DecoderLibrary> LoadNvidiaDecoderLibrary() {
    KnownLibrary& known = Known();
    const std::scoped_lock lock(known.mutex);
    if (!known.library)
        known.library = LoadDecoderLibrary();
    return *known.library;
}

void ForgetNvidiaDecoderLibrary() {
    KnownLibrary& known = Known();
    const std::scoped_lock lock(known.mutex);
    known.library.reset();
}

} // namespace Wendrix
