#pragma once

#include "Kakadu/PictureTarget.h"
#include "Wendrix/CodecTypes.h"

#include <mutex>
#include <optional>

namespace Wendrix {

// Decodes frames of one codestream, or of two, one for each field. Errors of the SDK leave Decode
// as exceptions. Any thread may call it.
class KakaduRegionDecompressor {
public:
    // What the importer knows of the stream.
    struct Settings {
        int width = 0; // of the frames, which may be decoded smaller
        int height = 0;
        // Which sample of a pixel the first component is for, in the lowest byte, and so on.
        uint32_t componentOrder = 0;
        // 0: progressive; 1: the first codestream has the top row; 2: the second has.
        uint32_t fieldType = 0;
        Kakadu::ColorSettings colors;
    };

    void Configure(const Settings& settings);
    // After a failure the pixels are as they were.
    CodecErrorType Decode(const void* data, size_t size, int width, int height,
                          quonmediatypes::PixelFormat format, KPixHand pixels);
    void Finish();

private:
    std::mutex mMutex;
    std::optional<Settings> mSettings; // once it is configured
    kdu_core::kdu_thread_env mThreads;
};

} // namespace Wendrix
