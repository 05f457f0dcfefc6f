/*
 * Runs one encode through a pipeline and turns its statuses and exceptions into error codes.
 * Initialize translates the request and builds the pipeline in a local, which becomes the member
 * only when every step of the start has succeeded. ProcessSample and EndEncoding work on that
 * member, and its absence is how they know that nothing is running. Calls into the pipeline go
 * through RunsThrough or Succeeds, which log an exception and answer false.
 */
#include "IntelVPL/Encoder/IntelEncoder.h"

#include "Framework/DebugSwitches.h"
#include "Framework/Trace.h"
#include "Hardware/BackendProperties.h"
#include "IntelVPL/ConsolePrint.h"
#include "IntelVPL/Encoder/EncodingPipeline.h"
#include "Wendrix/IntelD3D11Context.h"

#include <quoncore/guard.h>
#include <Selkor/Selkor.h>

namespace Wendrix::ISW {

using quoncore::debug::DebugDatabase;

namespace {

constexpr char kCategory[] = "IntelEncoder";

// Logs what was thrown.
template<typename Operation>
bool RunsThrough(const Operation& operation, const char* file = __builtin_FILE(),
                 int line = __builtin_LINE()) {
    // The file and line are default arguments, so they name the place that called the helper
    // rather than this one.
    const bool runsThrough =
        quoncore::utility::exceptions::RunGuarded(operation, file, line, "ISW::IntelEncoder");
    if (!runsThrough)
        IntelEncoder::LogException();
    return runsThrough;
}

template<typename Operation>
bool Succeeds(const Operation& operation, const char* file = __builtin_FILE(),
              int line = __builtin_LINE()) {
    mfxStatus status = MFX_ERR_UNKNOWN;
    // Succeeds hands on its own caller's position. Only MFX_ERR_NONE counts, so even a warning,
    // which is positive, is treated as a failure here.
    return RunsThrough([&] { status = operation(); }, file, line) && status == MFX_ERR_NONE;
}

bool IsAllowedByPreference() {
    // Other applications don't have the preference and are never held back by it.
    constexpr int32_t kApplicationWithPreference = 4;
    if (Selkor::GetApplicationType() != kApplicationWithPreference)
        return true;
    Morlund::SerializeableValue<bool> allowed(true);
    const bool isFound = GetBackendProperties(Morlund::GetBackend())
                             ->ReadValue(Morlund::kPrefsEnableh264Acceleration, allowed);
    // Only a preference that exists and says no forbids the hardware; a missing one allows it.
    return !isFound || allowed.Get();
}

} // namespace

IntelEncoder::IntelEncoder() = default;
IntelEncoder::~IntelEncoder() = default;

IntelEncoderMode IntelEncoder::GetPreferredIntelEncoderMode() {
    DebugDatabase& database = DebugDatabase::Instance();
    // Both are asked before the device, so a user who has switched the encoder off doesn't pay for
    // the probe.
    if (!IsDebugSwitchEnabled(database, "IntelEncoder.UseHwAccEncoding", true) ||
        !IsAllowedByPreference())
        return IntelEncoderMode::None;
    WENDRIX_TRACE(6, kCategory, "GetPreferredIntelEncoderMode : App mode HW only");

    constexpr uint32_t kHardware = 2, kOther = 1;
    // Stays 0 when the probe throws, which ends as None below.
    uint32_t available = 0;
    RunsThrough([&] {
        available = CEncodingPipeline::GetModeAvailabilityOnCurrentDevice(
            kHardware, GetDebugIntValue(database, "IntelEncoder.memType", D3D11_MEMORY));
    });
    // The pipeline's numbers are not those of the enum: 2 means Hardware, which is 1 there, and 1
    // means Other, which is 2.
    if (available == kHardware)
        return IntelEncoderMode::Hardware;
    WENDRIX_TRACE(6, "Intel Encoder", "Intel Hardware Encoding not available");
    return available == kOther ? IntelEncoderMode::Other : IntelEncoderMode::None;
}

IEError IntelEncoder::Initialize(const EncodeRequest& request) {
    WENDRIX_TRACE(6, kCategory, "Initialize API start");
    EncodeParams params;
    // An error in the request comes back unchanged, and no pipeline is created for it.
    IEError error = MakeEncodeParams(request, params);
    if (error == eIEError_None)
        error = StartPipeline(params);
    if (error == eIEError_None)
        WENDRIX_TRACE(6, kCategory, "Intialize API end : Initialize succesfull"); // support's text
    return error;
}

IEError IntelEncoder::StartPipeline(const EncodeParams& params) {
    WENDRIX_TRACE(7, kCategory, "Creating CEncodingPipeline, size = " << sizeof(CEncodingPipeline));
    std::shared_ptr<CEncodingPipeline> pipeline;
    const auto create = [&] {
        // The number of views has to be set before Init is called, and only for an encode of
        // several views; otherwise the pipeline keeps its own value.
        pipeline = std::make_shared<CEncodingPipeline>();
        if (params.MvcFlags & EncodeParams::kMultiView) {
            WENDRIX_TRACE(6, kCategory, "MVC is ENABLED");
            pipeline->NoOp();
            pipeline->m_NumViews = params.NumViews;
        }
    };
    if (!RunsThrough(create))
        return eIEError_InvalidParams;

    WENDRIX_TRACE(6, kCategory, "VPL Encode Speed/TU = " << params.TargetUsage);
    const auto announce = [&] {
        pipeline->PrintInfo();
        SamplePrintW(L"Processing started\n");
    };
    // The first step that fails skips the ones after it and falls through to Close. Init must come
    // before InitializePushEncoding, which resets the view and the time for the first frame.
    if (!Succeeds([&] { return pipeline->Init(&params); }))
        WENDRIX_TRACE(6, kCategory, "Error while mImpl->mPipeline->Init()");
    else if (!Succeeds([&] { return pipeline->InitializePushEncoding(); }))
        WENDRIX_TRACE(5, kCategory, "Error while mImpl->mPipeline->InitializePushEncoding()");
    else if (!RunsThrough(announce))
        WENDRIX_TRACE(5, kCategory, "Error while mImpl->mPipeline->PrintInfo()");
    else {
        mPipeline = std::move(pipeline);
        return eIEError_None;
    }
    // Clears up what a half-finished start may have acquired. It is guarded too, so an exception
    // in it doesn't hide the error that is returned.
    RunsThrough([&] { pipeline->Close(); });
    return eIEError_PipelineInit;
}

IEError IntelEncoder::StartEncoding() {
    WENDRIX_TRACE(6, kCategory, "StartEncoding API start");
    // The count only serves the trace; no decision depends on it.
    mProcessSampleCount = 0;
    WENDRIX_TRACE(6, kCategory, "StartEncoding API end");
    return eIEError_None;
}

IEError IntelEncoder::ProcessSample(const EncodeFrameRef& frame) {
    // Counts attempts, including those that fail below.
    ++mProcessSampleCount;
    WENDRIX_TRACE(7, kCategory,
                  "ProcessSample API start:ProcessSample Called for " << mProcessSampleCount
                                                                      << " times");
    // Reached before Initialize has succeeded and again after EndEncoding has finished.
    if (!mPipeline) {
        LogException();
        WENDRIX_TRACE(5, kCategory, "ProcessSample eIEError_MemoryAllocation");
        return eIEError_MemoryAllocation;
    }
    if (!Succeeds([&] { return mPipeline->PushFrame(frame); })) {
        LogException();
        WENDRIX_TRACE(5, kCategory, "ProcessSample API end : Generic error");
        return eIEError_Generic;
    }
    WENDRIX_TRACE(7, kCategory, "ProcessSample API end : No error");
    return eIEError_None;
}

IEError IntelEncoder::EndEncoding() {
    WENDRIX_TRACE(6, kCategory, "EndEncoding API start");
    // Nothing to finish is a success, so a second EndEncoding after a successful one does no harm.
    if (!mPipeline)
        return eIEError_None;
    if (!Succeeds([&] { return mPipeline->EndEncoding(); })) {
        LogException();
        return eIEError_Generic;
    }
    // Only after the pipeline's own EndEncoding, which still needs the encoder, the tasks and the
    // writers.
    if (!RunsThrough([&] { mPipeline->Close(); })) {
        LogException();
        WENDRIX_TRACE(5, kCategory, "EndEncoding eIEError_Generic");
        return eIEError_Generic;
    }
    WENDRIX_TRACE(6, kCategory, "EndEncoding : Processing Finished");
    mPipeline.reset();
    WENDRIX_TRACE(6, kCategory, "EndEncoding API end");
    return eIEError_None;
}

// Writes a fixed text and doesn't look at the exception, so it may also be called where none was
// thrown, as ProcessSample does without a pipeline.
void IntelEncoder::LogException() {
    WENDRIX_TRACE(5, kCategory, "Exception Occurred");
}

} // namespace Wendrix::ISW
