// How a host gets pictures from a decoder that takes a whole group of them.
#pragma once

#include <Wendrix/Decoder.h>

#include <cstdint>
#include <span>

namespace Samples {

// The group as a frame. The stream has start codes and parameter sets; the header's payload size
// becomes the stream's.
Tarvel::VideoFrameRef
MakeGroup(std::span<const uint8_t> stream, int width, int height,
          Wendrix::DecodeSourceHeader header = {},
          quonmediatypes::FieldType fieldType = quonmediatypes::FieldType::Progressive);

// At once, the GPU frame that gets the picture of that number. Without a size it is as large as the
// video. Throws with the reason when the decoder refuses.
Tarvel::VideoFrameRef AskForPicture(Wendrix::Decoder& decoder, const Tarvel::VideoFrameRef& group,
                                    int64_t number, int width = 0, int height = 0);

void WaitForPicture(const Tarvel::VideoFrameRef& frame);

} // namespace Samples
