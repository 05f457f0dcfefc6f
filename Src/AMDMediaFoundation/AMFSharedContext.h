#pragma once

#include "Framework/FailureReport.h"

#include <AMF/Context.h>

#include <atomic>
#include <memory>

namespace Wendrix::AMDMediaFoundation {

inline constexpr char kDecoderTrace[] = "AMFDecoder";
inline constexpr Framework::ReportChannel kDecoderReports{kDecoderTrace, 3, true};

// The runtime and its device, which all decoders share. It ends with the last one who holds it.
class AMFSharedContext {
public:
    // Makes it unless there is one. Empty, after a report, when this machine has none.
    static std::shared_ptr<AMFSharedContext> Acquire();

    ~AMFSharedContext();
    AMFSharedContext(const AMFSharedContext&) = delete;
    AMFSharedContext& operator=(const AMFSharedContext&) = delete;

    amf::AMFContext* Context() const { return mContext.Get(); }
    amf::AMFMemoryType MemoryType() const { return mMemoryType; }

    // The device has left. Even when it comes back this context is of no use: the next one who
    // acquires it gets a new one.
    void GiveUp() { mIsLost = true; }
    bool IsLost() const { return mIsLost; }

private:
    AMFSharedContext();
    bool Initialize();

    const bool mHasRuntime;
    amf::AMFRef<amf::AMFContext> mContext;
    amf::AMFMemoryType mMemoryType = amf::AMF_MEMORY_UNKNOWN;
    std::atomic<bool> mIsLost = false;
};

} // namespace Wendrix::AMDMediaFoundation
