// Finished streams into a file.
#pragma once

#include "H26x/MuxSettings.h"
#include "Wendrix/H26xCodec.h"

#include <optional>

namespace Wendrix::H26x {

struct FinishedStreams {
    std::optional<std::u16string> video;
    bool isFromHardware = false;
    std::optional<std::u16string> audio;
    int64_t soundStartTime = 0; // at 27 MHz
};

// 0, kExport_OutputNotOpened or kExport_MultiplexerFailed, after which `output` may hold a part.
int32_t MuxFinishedStreams(const MuxSettings& settings, const mp4mux_stream_settings& video,
                           const FinishedStreams& streams, const std::u16string& output);

// For what takes a hardware encoder's stream as it is: a copy with all headers. False when it isn't
// whole.
bool CopyCompleted(const mp4mux_stream_settings& video, const std::u16string& stream,
                   const std::u16string& output);

// Whether some players can't open such a 3GPP file.
bool ExceedsFileLimit(const std::u16string& path);

} // namespace Wendrix::H26x
