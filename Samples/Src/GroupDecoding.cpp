#include "Samples/GroupDecoding.h"

#include <Dravik/Event.h>
#include <Tarvel/CompressedFrame.h>
#include <Tarvel/Interfaces.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <string>

namespace Samples {

using Tarvel::VideoFrameRef;

VideoFrameRef MakeGroup(std::span<const uint8_t> stream, int width, int height,
                        Wendrix::DecodeSourceHeader header, quonmediatypes::FieldType fieldType) {
    header.payloadSize = stream.size();
    const auto memory = quoncore::allocator::RecycledMemory::Create(sizeof(header) + stream.size());
    std::memcpy(memory->Data(), &header, sizeof(header));
    std::ranges::copy(std::as_bytes(stream), memory->Data() + sizeof(header));
    VideoFrameRef group;
    if (Tarvel::CreateCompressedVideoFrame(group, memory, width, height, {1, 1}, fieldType, {}) < 0)
        throw std::bad_alloc();
    return group;
}

VideoFrameRef AskForPicture(Wendrix::Decoder& decoder, const VideoFrameRef& group, int64_t number,
                            int width, int height) {
    const quonmediatypes::Rect bounds = group->GetBounds();
    VideoFrameRef frame;
    const int32_t answer = decoder.Decode(group, frame, {}, number, 1, width ? width : bounds.right,
                                          height ? height : bounds.bottom,
                                          group->GetPixelAspectRatio(), group->GetFieldType(), {});
    if (answer != 0)
        throw std::runtime_error("the decoder answered " + std::to_string(answer));
    return frame;
}

void WaitForPicture(const VideoFrameRef& frame) {
    quoncore::classref::Query<Tarvel::ICompletionEventVideoFrame>(frame)->GetEvent()->Wait();
}

} // namespace Samples
