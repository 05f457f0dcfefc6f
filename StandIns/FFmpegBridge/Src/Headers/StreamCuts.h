#pragma once

#include "FFmpegBridge/StreamHeader.h"

namespace FFmpegBridge {

// Whether a key picture follows those before it in the stream, as far as their numbers show it.
// They are short: after some groups of pictures they may agree by chance.
class StreamCuts {
public:
    // `isNext`: so the references' numbers say.
    bool IsCut(const SampleHeader& header, bool isNext);

private:
    std::optional<int> mShown; // the highest so far
};

} // namespace FFmpegBridge
