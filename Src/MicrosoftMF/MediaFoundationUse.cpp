#include "MicrosoftMF/MediaFoundationUse.h"

#include "Framework/Trace.h"

#include <mutex>
#include <optional>
#include <thread>

namespace Wendrix::MFT {

namespace {

constexpr char kCategory[] = "MFTransform";

// A thread that has chosen the other mode since must not lose its own start.
void EndCOM() {
    const HRESULT mode = CoInitializeEx(nullptr, COINIT_MULTITHREADED);
    if (mode == MediaFoundation::kOtherMode) {
        std::jthread([] { CoUninitialize(); });
        return;
    }
    if (SUCCEEDED(mode))
        CoUninitialize();
    CoUninitialize();
}

class ProcessStart {
public:
    ~ProcessStart() { End(); }

    HRESULT Begin() {
        const std::scoped_lock lock(mMutex);
        if (mUse) {
            WENDRIX_TRACE(7, kCategory, "MF already initialized");
            return S_OK;
        }
        const HRESULT result = mUse.emplace().Result();
        if (SUCCEEDED(result)) {
            WENDRIX_TRACE(10, kCategory, "MF initialized successfully");
        } else {
            mUse.reset();
            WENDRIX_TRACE(6, kCategory, "MF initialization failed");
        }
        return result;
    }

    void End() {
        const std::scoped_lock lock(mMutex);
        if (!mUse)
            return;
        mUse.reset();
        WENDRIX_TRACE(7, kCategory, "MF uninitialized successfully");
    }

private:
    std::mutex mMutex;
    std::optional<MediaFoundationUse> mUse;
};

// No function's static: decompressors in a host's statics still use it when those are gone.
constinit ProcessStart gProcessStart;

} // namespace

// COM in another mode on this thread is the host's choice, and serves as well.
MediaFoundationUse::MediaFoundationUse() {
    const HRESULT com = CoInitializeEx(nullptr, COINIT_MULTITHREADED);
    mHasCOM = SUCCEEDED(com);
    mResult =
        mHasCOM || com == MediaFoundation::kOtherMode ? MFStartup(MF_VERSION, MFSTARTUP_LITE) : com;
    if (FAILED(mResult) && mHasCOM)
        EndCOM();
}

MediaFoundationUse::~MediaFoundationUse() {
    if (FAILED(mResult))
        return;
    MFShutdown();
    if (mHasCOM)
        EndCOM();
}

HRESULT StartupMediaFoundation() {
    return gProcessStart.Begin();
}

void ShutdownMediaFoundation() {
    gProcessStart.End();
}

} // namespace Wendrix::MFT
