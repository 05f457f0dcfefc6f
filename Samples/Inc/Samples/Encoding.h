// How an exporter drives a hardware encoder, and what its stream looks like to other programs.
#pragma once

#include "Samples/Picture.h"

#include <Wendrix/Encoder.h>

#include <vector>

namespace Samples {

struct EncodedFilm {
    size_t bytes = 0;
    double seconds = 0;            // from the first frame to the end of the stream
    std::vector<Picture> pictures; // as FFmpeg decodes them, in the film's format
};

// Throws with the reason when the encoder refuses the film or loses a frame.
EncodedFilm Encode(Wendrix::Encoder& encoder, const std::vector<Picture>& film);

} // namespace Samples
