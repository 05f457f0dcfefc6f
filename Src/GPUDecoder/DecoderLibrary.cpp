#include "GPUDecoder/DecoderLibrary.h"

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

const std::shared_ptr<const DecoderLibrary>& GetDecoderLibrary() {
    // Never destroyed: devices may leave, and end their decoders, while the process ends.
    static const auto& library = *new std::shared_ptr(DecoderLibrary::Load());
    return library;
}

} // namespace Wendrix::GPUDecoder
