// Pictures of any size into any other, as the video processors of graphics cards do it.
#pragma once

#include "FFmpegBridge/Picture.h"

namespace FFmpegBridge {

enum class ScalerFilter : uint8_t { Bilinear, Bicubic };

// Keeps its tables from picture to picture, as long as sizes and formats stay. One thread at a
// time.
class FFMPEG_BRIDGE_API Scaler {
public:
    explicit Scaler(ScalerFilter filter = ScalerFilter::Bilinear);
    ~Scaler();
    Scaler(Scaler&&) noexcept;
    Scaler& operator=(Scaler&&) noexcept;

    // When a side shrinks, each sample is weighted over its whole area. Levels stay, depth and
    // layout may change. False, with nothing written, for unknown formats, missing
    // addresses, and between Y'CbCr and RGB.
    bool Scale(const PictureView& source, const PictureTarget& target);

private:
    struct State;
    std::unique_ptr<State> mState;
};

} // namespace FFmpegBridge
