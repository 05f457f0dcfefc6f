// The driver's video decoder, "nvcuvid.dll", which a machine may lack.
#pragma once

#include <NvidiaVideoSDK/nvcuvid.h>
#include <quoncore/modules.h>

#include <memory>

namespace Wendrix::GPUDecoder {

struct DecoderLibrary {
    // All entries but the optional one, or null; then nothing stays loaded.
    static std::shared_ptr<const DecoderLibrary> Load();

    const quoncore::utility::ScModuleLoadUnload module{u"nvcuvid.dll"};

    decltype(&::cuvidCreateVideoParser) cuvidCreateVideoParser;
    decltype(&::cuvidParseVideoData) cuvidParseVideoData;
    decltype(&::cuvidDestroyVideoParser) cuvidDestroyVideoParser;
    decltype(&::cuvidCreateDecoder) cuvidCreateDecoder;
    decltype(&::cuvidDestroyDecoder) cuvidDestroyDecoder;
    decltype(&::cuvidDecodePicture) cuvidDecodePicture;
    decltype(&::cuvidMapVideoFrame) cuvidMapVideoFrame;
    decltype(&::cuvidUnmapVideoFrame) cuvidUnmapVideoFrame;
    decltype(&::cuvidMapVideoFrame64) cuvidMapVideoFrame64;
    decltype(&::cuvidUnmapVideoFrame64) cuvidUnmapVideoFrame64;
    decltype(&::cuvidCtxLockCreate) cuvidCtxLockCreate;
    decltype(&::cuvidCtxLockDestroy) cuvidCtxLockDestroy;
    decltype(&::cuvidCtxLock) cuvidCtxLock;
    decltype(&::cuvidCtxUnlock) cuvidCtxUnlock;
    decltype(&::cuvidGetDecodeStatus) cuvidGetDecodeStatus; // may be null

    void Destroy(CUvideoparser parser) const { cuvidDestroyVideoParser(parser); }
    void Destroy(CUvideodecoder decoder) const { cuvidDestroyDecoder(decoder); }
    void Destroy(CUvideoctxlock lock) const { cuvidCtxLockDestroy(lock); }
};

// The process's one, once it is there. Each call looks for a missing one: the driver may come
// between two sessions of the host.
std::shared_ptr<const DecoderLibrary> GetDecoderLibrary();

} // namespace Wendrix::GPUDecoder
