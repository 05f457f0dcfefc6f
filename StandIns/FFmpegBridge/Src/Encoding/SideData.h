// What libavformat writes into boxes of its own where a container has them.
#pragma once

#include "FFmpegBridge/VideoSettings.h"

extern "C" {
#include <libavformat/avformat.h>
}

namespace FFmpegBridge {

void AddSideData(AVStream& stream, const MasteringDisplay& display);
void AddSideData(AVStream& stream, const ContentLight& light);

} // namespace FFmpegBridge
