#include "GPUDecoder/DecoderLibrary.h"

#include <mutex>

namespace Wendrix::GPUDecoder {

std::shared_ptr<const DecoderLibrary> DecoderLibrary::Load() {
    const auto library = std::make_shared<DecoderLibrary>();
    const auto find = [&](const char* name, auto& entry) {
        entry = reinterpret_cast<std::remove_reference_t<decltype(entry)>>(
            quoncore::utility::GetFunctionPointerFromModuleImpl(library->module.GetModuleRef(),
                                                                name));
        return entry != nullptr;
    };
    find("cuvidGetDecodeStatus", library->cuvidGetDecodeStatus);
    const bool isComplete = find("cuvidCreateVideoParser", library->cuvidCreateVideoParser) &&
                            find("cuvidParseVideoData", library->cuvidParseVideoData) &&
                            find("cuvidDestroyVideoParser", library->cuvidDestroyVideoParser) &&
                            find("cuvidCreateDecoder", library->cuvidCreateDecoder) &&
                            find("cuvidDestroyDecoder", library->cuvidDestroyDecoder) &&
                            find("cuvidDecodePicture", library->cuvidDecodePicture) &&
                            find("cuvidMapVideoFrame", library->cuvidMapVideoFrame) &&
                            find("cuvidUnmapVideoFrame", library->cuvidUnmapVideoFrame) &&
                            find("cuvidMapVideoFrame64", library->cuvidMapVideoFrame64) &&
                            find("cuvidUnmapVideoFrame64", library->cuvidUnmapVideoFrame64) &&
                            find("cuvidCtxLockCreate", library->cuvidCtxLockCreate) &&
                            find("cuvidCtxLockDestroy", library->cuvidCtxLockDestroy) &&
                            find("cuvidCtxLock", library->cuvidCtxLock) &&
                            find("cuvidCtxUnlock", library->cuvidCtxUnlock);
    return isComplete ? library : nullptr;
}

std::shared_ptr<const DecoderLibrary> GetDecoderLibrary() {
    struct Loaded {
        std::mutex mutex;
        std::shared_ptr<const DecoderLibrary> library;
    };
    // Never destroyed: devices may leave, and end their decoders, while the process ends.
    static Loaded& loaded = *new Loaded;
    const std::scoped_lock lock(loaded.mutex);
    if (!loaded.library)
        loaded.library = DecoderLibrary::Load();
    return loaded.library;
}

} // namespace Wendrix::GPUDecoder
