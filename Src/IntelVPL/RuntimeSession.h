// The runtime of Intel's driver, as libvpl's dispatcher finds it.
#pragma once

#include "Wendrix/IntelD3D11Context.h"

#include <vpl/mfxdispatcher.h>
#include <vpl/mfxvideo.h>

#include <cstdint>
#include <memory>
#include <string_view>

namespace Wendrix::IntelVPL {

// Load, then Open. Whatever uses the session ends before it.
class RuntimeSession {
public:
    // The category is that of the traces, and a literal.
    explicit RuntimeSession(std::string_view category) : mCategory(category) {}

    // So many threads, and the device that surfaces lie on; without one only to see whether a
    // session opens.
    mfxStatus Load(uint32_t threads, IntelD3D11Context* device = nullptr);
    mfxStatus Open(); // MFX_ERR_UNSUPPORTED when there is no such runtime
    void Close();

    bool IsLoaded() const { return mLoader != nullptr; }
    mfxSession Get() const { return mSession.get(); } // null until Open succeeds

private:
    struct CloseLoader {
        void operator()(mfxLoader loader) const { MFXUnload(loader); }
    };
    struct CloseSession {
        void operator()(mfxSession session) const { MFXClose(session); }
    };

    std::string_view mCategory;
    std::unique_ptr<_mfxLoader, CloseLoader> mLoader;
    std::unique_ptr<_mfxSession, CloseSession> mSession;
};

} // namespace Wendrix::IntelVPL
