/*
 * Loads the driver's decoding entries and shares one complete set throughout the process. A set
 * that lacks any listed entry is dropped, so who gets a library can call them without checking
 * each.
 */
#include "GPUDecoder/DecoderLibrary.h"

#include <quoncore/neverdestroyed.h>

#include <mutex>

namespace Wendrix::GPUDecoder {

std::shared_ptr<const DecoderLibrary> LoadDecoderLibrary() {
    auto library = std::make_shared<const DecoderLibrary>();
    const bool isComplete = library->cuvidCreateVideoParser && library->cuvidParseVideoData &&
                            library->cuvidDestroyVideoParser && library->cuvidCreateDecoder &&
                            library->cuvidDestroyDecoder && library->cuvidDecodePicture &&
                            library->cuvidMapVideoFrame && library->cuvidUnmapVideoFrame &&
                            library->cuvidMapVideoFrame64 && library->cuvidUnmapVideoFrame64 &&
                            library->cuvidCtxLockCreate && library->cuvidCtxLockDestroy &&
                            library->cuvidCtxLock && library->cuvidCtxUnlock;
    return isComplete ? library : nullptr;
}

std::shared_ptr<const DecoderLibrary> GetDecoderLibrary() {
    struct Loaded {
        std::mutex mutex;
        std::shared_ptr<const DecoderLibrary> library;
    };
    // Never destroyed, so the mutex is still there for calls at the end of the process.
    static quoncore::NeverDestroyed<Loaded> loaded;
    const std::scoped_lock lock(loaded->mutex);
    // Loading happens under the lock, so threads that ask at once share one load. A null result is
    // simply tried again by the next call.
    if (!loaded->library)
        loaded->library = LoadDecoderLibrary();
    return loaded->library;
}

} // namespace Wendrix::GPUDecoder
