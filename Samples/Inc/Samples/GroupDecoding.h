// How a host gets pictures from a decoder that takes a whole group of them. All inline: only
// programs that link the decoder can call it.
#pragma once

#include <Dravik/Event.h>
#include <Tarvel/CompressedFrame.h>
#include <Tarvel/Interfaces.h>
#include <Wendrix/Decoder.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <new>
#include <span>
#include <stdexcept>
#include <string>

namespace Samples {

// The group as a frame. The stream has start codes and parameter sets; the header's payload size
// becomes the stream's.
inline Tarvel::VideoFrameRef
MakeGroup(std::span<const uint8_t> stream, int width, int height,
          Wendrix::DecodeSourceHeader header = {},
          quonmediatypes::FieldType fieldType = quonmediatypes::FieldType::Progressive) {
    header.payloadSize = stream.size();
    const auto memory = quoncore::allocator::RecycledMemory::Create(sizeof(header) + stream.size());
    std::memcpy(memory->Data(), &header, sizeof(header));
    std::ranges::copy(std::as_bytes(stream), memory->Data() + sizeof(header));
    Tarvel::VideoFrameRef group;
    if (Tarvel::CreateCompressedVideoFrame(group, memory, width, height, {1, 1}, fieldType, {}) < 0)
        throw std::bad_alloc();
    return group;
}

// At once, the GPU frame that gets the picture of that number. Without a size it is as large as the
// video. Throws with the reason when the decoder refuses.
inline Tarvel::VideoFrameRef AskForPicture(Wendrix::Decoder& decoder,
                                           const Tarvel::VideoFrameRef& group, int64_t number,
                                           int width = 0, int height = 0) {
    const quonmediatypes::Rect bounds = group->GetBounds();
    Tarvel::VideoFrameRef frame;
    const int32_t answer = decoder.Decode(group, frame, {}, number, 1, width ? width : bounds.right,
                                          height ? height : bounds.bottom,
                                          group->GetPixelAspectRatio(), group->GetFieldType(), {});
    if (answer != 0)
        throw std::runtime_error("the decoder answered " + std::to_string(answer));
    return frame;
}

inline void WaitForPicture(const Tarvel::VideoFrameRef& frame) {
    quoncore::classref::Query<Tarvel::ICompletionEventVideoFrame>(frame)->GetEvent()->Wait();
}

} // namespace Samples
