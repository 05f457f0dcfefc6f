// Compressed frames into GPU frames: the chain of transforms gives floats, and the device turns
// them into the target's pixels.
#pragma once

#include "Wendrix/ArriRaw.h"

#include <Dravik/Swizzle.h>
#include <Tarvel/Frames.h>

#include <memory>

namespace Wendrix::ArriRaw {

// Answers as Inc/Wendrix/ArriRaw.h says, before the device is done: the target's event tells when.
// Throws quoncore::config::NullPtrException for a target without the interfaces of a GPU frame, and
// what the SDK throws. The parameters may be null. The frame's renderer says where the chain works;
// colours and the last GUID are the host's, for the device.
int32_t ConvertToGPUFrame(const ArriRawDecodeParams* params,
                          const quoncore::utility::Guid& frameRenderer,
                          const quonmediatypes::Point& size, const Tarvel::VideoFrameRef& target,
                          const std::shared_ptr<Dravik::ColorConvertParams>& colors,
                          const quoncore::utility::Guid& renderer);

} // namespace Wendrix::ArriRaw
