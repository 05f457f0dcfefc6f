#pragma once

#include "Wendrix/DecompressorBase.h"

#include <quoncore/threads.h>

#include <chrono>
#include <map>
#include <optional>
#include <vector>

namespace Wendrix::AMDMediaFoundation {

// Where the caller wants a picture, and how.
struct FrameRequest {
    DecompressorBase::Completion completion;
    KPixHand pixels = nullptr;
    int32_t width = 0;
    int32_t height = 0;
    quonmediatypes::PixelFormat format;
};

// Requests whose pictures are on their way, by the stamps of their samples. Any thread may call
// everything here.
class PendingFrames {
public:
    // Their stamps begin at 1: 0 is that of a sample whose picture nobody wants.
    int64_t Add(FrameRequest request);
    std::optional<FrameRequest> Take(int64_t stamp);
    std::vector<FrameRequest> TakeAll(); // in the order of their samples
    void WaitUntilNone(std::chrono::milliseconds limit);

private:
    quoncore::threads::RecursiveMutex mMutex;
    std::map<int64_t, FrameRequest> mRequests;
    int64_t mNextStamp = 1;
    quoncore::threads::Gate mGate; // open while there are none
};

} // namespace Wendrix::AMDMediaFoundation
