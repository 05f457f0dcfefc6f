// libx264 and libx265: pictures in, their coded samples out in decoding order.
#pragma once

#include "FFmpegBridge/VideoSettings.h"

#include <functional>
#include <memory>
#include <span>

namespace FFmpegBridge {

struct EncodedPicture {
    std::span<const uint8_t> data; // start codes; gone when the function that got it returns
    int64_t displayNumber = 0;     // of the picture, in the order of Encode: 0, 1, 2
    // When a decoder needs it, on the same clock. Grows by 1 or more with each, and begins below 0
    // where pictures change their order.
    int64_t decodingNumber = 0;
    bool isKeyFrame = false;
};

// One thread at a time. Nothing throws but std::bad_alloc and what the caller's function throws.
class FFMPEG_BRIDGE_API VideoEncoder {
public:
    using Output = std::function<void(const EncodedPicture&)>;

    // Null when the settings are refused, or the statistics file can't be opened; `reason` says
    // why.
    static std::unique_ptr<VideoEncoder> Open(const VideoSettings& settings, std::string& reason);
    ~VideoEncoder(); // drops what waits

    // Codes the next picture, whose memory is free again afterwards, and hands out what is ready.
    // Any layout of Y'CbCr will do; the encoder's own ones are read in place. False when the
    // picture has another size or no memory, and when the encoder has failed: then for good.
    bool Encode(const PictureView& picture, const Output& output);

    // The end: hands out all that waits, and closes the statistics file. False when a picture is
    // missing or the statistics are not whole, as on a full disk. Afterwards Encode refuses.
    bool Finish(const Output& output);

    // Of the last false.
    const std::string& FailureReason() const;

    // As start codes and units, for containers and for those who want them before the first
    // picture.
    std::span<const uint8_t> ParameterSets() const;

    // How many calls of Encode go by before the first picture comes out. Then each call brings one,
    // and Finish the rest. Known only when the settings give `lookAhead`.
    std::optional<int> PicturesHeldBack() const;

private:
    struct State;
    explicit VideoEncoder(std::unique_ptr<State> state);

    std::unique_ptr<State> mState;
};

// All files of a first pass, for whoever has no more use for them.
FFMPEG_BRIDGE_API void RemoveStatistics(const std::string& statisticsFile);

} // namespace FFmpegBridge
