#include "AMDMediaFoundation/AMFSharedContext.h"

#include "AMDMediaFoundation/AMFReport.h"

#include <AMF/FactoryHelper.h>
#include <quoncore/neverdestroyed.h>
#include <quoncore/threads.h>

#include <mutex>

namespace Wendrix::AMDMediaFoundation {

using namespace amf;
using Framework::ReportFailure;

AMFSharedContext::AMFSharedContext() : mHasRuntime(gAMFFactoryHelper.Init() == AMF_OK) {}

AMFSharedContext::~AMFSharedContext() {
    mContext = nullptr; // its code goes with the runtime
    if (mHasRuntime)
        gAMFFactoryHelper.Terminate();
}

std::shared_ptr<AMFSharedContext> AMFSharedContext::Acquire() {
    static quoncore::threads::RecursiveMutex sMutex;
    static quoncore::NeverDestroyed<std::weak_ptr<AMFSharedContext>> sShared;

    const std::scoped_lock lock(sMutex);
    std::shared_ptr<AMFSharedContext> shared = sShared->lock();
    if (!shared || shared->IsLost()) {
        shared.reset(new AMFSharedContext);
        if (!shared->Initialize())
            return nullptr;
        *sShared = shared;
    }
    return shared;
}

bool AMFSharedContext::Initialize() {
    if (!mHasRuntime) {
        ReportFailure(kDecoderReports, "AMF runtime failed to initialize", {kFailedCheck});
        return false;
    }
    gAMFFactoryHelper.GetDebug()->AssertsEnable(true);
    gAMFFactoryHelper.GetTrace()->SetGlobalLevel(3);
    gAMFFactoryHelper.GetTrace()->EnableWriter(u"DebugOutput", true);

    AMFResult result = gAMFFactoryHelper.GetFactory()->CreateContext(mContext.Receive());
    if (result != AMF_OK) {
        ReportFailure(kDecoderReports, "AMF runtime failed to create Context", {AMFError(result)});
        return false;
    }
    result = mContext->InitDX11(nullptr, kDirectX11_1);
    if (result == AMF_OK)
        mMemoryType = AMF_MEMORY_DX11;
    else if (mContext->InitDX9(nullptr) == AMF_OK)
        mMemoryType = AMF_MEMORY_DX9;
    else
        ReportFailure(kDecoderReports, "AMF runtime failed to Initialize DX11", {AMFError(result)});
    return mMemoryType != AMF_MEMORY_UNKNOWN;
}

} // namespace Wendrix::AMDMediaFoundation
