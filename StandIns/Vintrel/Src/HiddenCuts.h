// Jumps in H.264 streams that the pictures' own numbers don't show.
#pragma once

#include <FFmpegBridge/StreamHeader.h>

#include <optional>
#include <span>
#include <vector>

namespace Vintrel {

using Headers = std::vector<std::optional<FFmpegBridge::SampleHeader>>;

// The numbers are so short that one group in thirty or so seems to follow any other. But then the
// pictures that are shown before its key picture leave a gap, or more of them than have room. A gap
// says nothing when the host leaves out pictures that no other needs: then groups have some, too.
class HiddenCuts {
public:
    // Marks the key pictures behind such a cut. All samples in their order, some at a time: it
    // needs those behind a key picture with it, up to the first that is shown later.
    void Mark(Headers& samples);

private:
    bool IsBehindOne(std::span<const std::optional<FFmpegBridge::SampleHeader>> group) const;
    void Note(const FFmpegBridge::SampleHeader& header);

    std::optional<int> mShown; // the highest display number so far
    int mStep = 0;             // from one to the next; 0: not known yet
    int mKey = 0;              // the last key picture's
    int64_t mPictures = 0;     // from it on
    bool mHasGaps = false;
};

} // namespace Vintrel
