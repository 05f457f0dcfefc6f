/*
 * Looks up the decoder's entry points by name in the module, which is a member and so is loaded
 * before the constructor's body runs. Callers then go through the pointers.
 */
#include "NvidiaDriver/DecoderLibrary.h"

namespace Wendrix::NvidiaDriver {

DecoderLibrary::DecoderLibrary() {
    // The pointer's type comes from the member. The compiler can't tell whether name and member
    // belong together, so each line has to pair them rightly.
    const auto find = [&](const char* name, auto& entry) {
        quoncore::utility::FindEntry(module.GetModuleRef(), name, entry);
    };
    find("cuvidCreateVideoParser", cuvidCreateVideoParser);
    find("cuvidParseVideoData", cuvidParseVideoData);
    find("cuvidDestroyVideoParser", cuvidDestroyVideoParser);
    find("cuvidGetDecoderCaps", cuvidGetDecoderCaps);
    find("cuvidCreateDecoder", cuvidCreateDecoder);
    find("cuvidDestroyDecoder", cuvidDestroyDecoder);
    find("cuvidDecodePicture", cuvidDecodePicture);
    find("cuvidGetDecodeStatus", cuvidGetDecodeStatus);
    find("cuvidMapVideoFrame", cuvidMapVideoFrame);
    find("cuvidUnmapVideoFrame", cuvidUnmapVideoFrame);
    find("cuvidMapVideoFrame64", cuvidMapVideoFrame64);
    find("cuvidUnmapVideoFrame64", cuvidUnmapVideoFrame64);
    find("cuvidCtxLockCreate", cuvidCtxLockCreate);
    find("cuvidCtxLockDestroy", cuvidCtxLockDestroy);
    find("cuvidCtxLock", cuvidCtxLock);
    find("cuvidCtxUnlock", cuvidCtxUnlock);
}

} // namespace Wendrix::NvidiaDriver
