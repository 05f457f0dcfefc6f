// The driver's video decoder, "nvcuvid.dll", which a machine may lack.
#pragma once

#include <NvidiaVideoSDK/nvcuvid.h>
#include <quoncore/modules.h>

namespace Wendrix::NvidiaDriver {

// What an old driver lacks is null, and everything without the library. Who loads it knows which
// entries have to be there.
struct DecoderLibrary {
    DecoderLibrary();

    const quoncore::utility::ScModuleLoadUnload module{u"nvcuvid.dll"};

    decltype(&::cuvidCreateVideoParser) cuvidCreateVideoParser;
    decltype(&::cuvidParseVideoData) cuvidParseVideoData;
    decltype(&::cuvidDestroyVideoParser) cuvidDestroyVideoParser;
    decltype(&::cuvidGetDecoderCaps) cuvidGetDecoderCaps;
    decltype(&::cuvidCreateDecoder) cuvidCreateDecoder;
    decltype(&::cuvidDestroyDecoder) cuvidDestroyDecoder;
    decltype(&::cuvidDecodePicture) cuvidDecodePicture;
    decltype(&::cuvidGetDecodeStatus) cuvidGetDecodeStatus;
    decltype(&::cuvidMapVideoFrame) cuvidMapVideoFrame;
    decltype(&::cuvidUnmapVideoFrame) cuvidUnmapVideoFrame;
    decltype(&::cuvidMapVideoFrame64) cuvidMapVideoFrame64;
    decltype(&::cuvidUnmapVideoFrame64) cuvidUnmapVideoFrame64;
    decltype(&::cuvidCtxLockCreate) cuvidCtxLockCreate;
    decltype(&::cuvidCtxLockDestroy) cuvidCtxLockDestroy;
    decltype(&::cuvidCtxLock) cuvidCtxLock;
    decltype(&::cuvidCtxUnlock) cuvidCtxUnlock;

    void Destroy(CUvideoparser parser) const { cuvidDestroyVideoParser(parser); }
    void Destroy(CUvideodecoder decoder) const { cuvidDestroyDecoder(decoder); }
    void Destroy(CUvideoctxlock lock) const { cuvidCtxLockDestroy(lock); }
};

} // namespace Wendrix::NvidiaDriver
