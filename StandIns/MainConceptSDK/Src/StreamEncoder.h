// What both encoders do with pictures and streams.
#pragma once

#include "InputPictures.h"
#include "MainConceptSDK/Bufstreams.h"

#include <FFmpegBridge/VideoEncoder.h>

#include <memory>

namespace MainConceptSDK {

class StreamEncoder {
public:
    // False when the settings can't be used. The output has to live until End.
    bool Begin(const FFmpegBridge::VideoSettings& settings, bufstream& output);
    // False when the picture doesn't suit the settings, or the stream is broken: then for good.
    bool Put(const InputPicture& picture);
    // False when a part of the stream is missing.
    bool End(bool abort);

private:
    void Write(const FFmpegBridge::EncodedPicture& picture);
    int64_t TimeOf(int64_t picture) const;

    FFmpegBridge::VideoSettings mSettings;
    bufstream* mOutput = nullptr;
    std::unique_ptr<FFmpegBridge::VideoEncoder> mEncoder;
    InputPictures mPictures;
    bool mIsBroken = false;
};

} // namespace MainConceptSDK
