#include "NvidiaCodec/NvidiaLibraries.h"

#include <quoncore/debug.h>

#include <mutex>
#include <optional>

namespace Wendrix {

using quoncore::utility::GetFunctionPointerFromModuleImpl;
using quoncore::utility::OS_LoadModule;

namespace NvidiaCodec {

namespace {

template<class Function>
bool Find(const ModuleOwner& module, const char* name, Function*& entry) {
    entry = reinterpret_cast<Function*>(GetFunctionPointerFromModuleImpl(module.get(), name));
    return entry != nullptr;
}

bool FindEntries(CudaDriver& driver) {
    const ModuleOwner& module = driver.module;
    return Find(module, "cuInit", driver.cuInit) &&
           Find(module, "cuDeviceGetCount", driver.cuDeviceGetCount) &&
           Find(module, "cuDeviceGet", driver.cuDeviceGet) &&
           Find(module, "cuDeviceComputeCapability", driver.cuDeviceComputeCapability) &&
           Find(module, "cuCtxCreate_v2", driver.cuCtxCreate) &&
           Find(module, "cuCtxDestroy_v2", driver.cuCtxDestroy) &&
           Find(module, "cuCtxPushCurrent_v2", driver.cuCtxPushCurrent) &&
           Find(module, "cuCtxPopCurrent_v2", driver.cuCtxPopCurrent) &&
           Find(module, "cuCtxSynchronize", driver.cuCtxSynchronize) &&
           Find(module, "cuMemAllocPitch_v2", driver.cuMemAllocPitch) &&
           Find(module, "cuMemFree_v2", driver.cuMemFree) &&
           Find(module, "cuMemcpy2D_v2", driver.cuMemcpy2D);
}

bool FindEntries(DecoderLibrary& library) {
    const ModuleOwner& module = library.module;
    return Find(module, "cuvidCreateVideoParser", library.cuvidCreateVideoParser) &&
           Find(module, "cuvidParseVideoData", library.cuvidParseVideoData) &&
           Find(module, "cuvidDestroyVideoParser", library.cuvidDestroyVideoParser) &&
           Find(module, "cuvidGetDecoderCaps", library.cuvidGetDecoderCaps) &&
           Find(module, "cuvidCreateDecoder", library.cuvidCreateDecoder) &&
           Find(module, "cuvidDestroyDecoder", library.cuvidDestroyDecoder) &&
           Find(module, "cuvidDecodePicture", library.cuvidDecodePicture) &&
           Find(module, "cuvidMapVideoFrame64", library.cuvidMapVideoFrame64) &&
           Find(module, "cuvidUnmapVideoFrame64", library.cuvidUnmapVideoFrame64) &&
           Find(module, "cuvidGetDecodeStatus", library.cuvidGetDecodeStatus);
}

void Assert(const char* message, const char* function = __builtin_FUNCTION(),
            int line = __builtin_LINE()) {
    quoncore::debug::DoSimpleAssert(__FILE__, line, function, "false", message);
}

std::shared_ptr<const DecoderLibrary> LoadDecoderLibrary() {
    const auto library = std::make_shared<DecoderLibrary>();
    library->module.reset(OS_LoadModule(u"nvcuvid.dll"));
    if (!library->module)
        Assert("Failed to load Nvidia decoder library");
    if (FindEntries(*library))
        return library;
    Assert("Failed to get function address from Nvidia decoder library");
    return nullptr;
}

struct KnownLibrary {
    std::mutex mutex;
    std::optional<std::shared_ptr<const DecoderLibrary>> library; // none: nobody has asked
};

KnownLibrary& Known() {
    static KnownLibrary known;
    return known;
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
