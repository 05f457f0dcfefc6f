#pragma once

#include <MediaFoundation/Platform.h>

namespace Wendrix::MFT {

// One start of COM and of Media Foundation, which end with it, on whatever thread that is.
class MediaFoundationUse {
public:
    MediaFoundationUse();
    ~MediaFoundationUse();
    MediaFoundationUse(const MediaFoundationUse&) = delete;
    MediaFoundationUse& operator=(const MediaFoundationUse&) = delete;

    HRESULT Result() const { return mResult; } // after a failure nothing is left running

private:
    bool mHasCOM = false;
    HRESULT mResult;
};

// One start for all H.264 and HEVC decoders, from the first success until the process exits. Any
// thread may call. Negative answers are failures; the next call tries again.
HRESULT StartupMediaFoundation();
// What the process's exit calls.
void ShutdownMediaFoundation();

} // namespace Wendrix::MFT
