/*
 * Finds out whether the Intel runtime can open a session on the hardware, and keeps the answer for
 * later calls. Callers share one record and hold its mutex during the probe too, so threads that
 * come together wait for a single probe. ForgetModeAvailability empties the record, and the next
 * call finds out anew.
 */
#include "IntelVPL/Encoder/EncodingPipeline.h"
#include "IntelVPL/Encoder/PipelineTrace.h"

#include <quoncore/threads.h>

#include <mutex>
#include <optional>

namespace Wendrix {

namespace {

struct ModeAvailability {
    quoncore::threads::RecursiveMutex mutex;
    // Empty means not settled yet; 0 is an answer too and is kept.
    std::optional<uint32_t> answer;

    static ModeAvailability& Instance() {
        static ModeAvailability availability;
        return availability;
    }
};

} // namespace

uint32_t CEncodingPipeline::GetModeAvailabilityOnCurrentDevice(uint32_t implementation, int32_t) {
    auto& [mutex, answer] = ModeAvailability::Instance();
    const std::scoped_lock lock(mutex);
    if (answer)
        return *answer;
    if (implementation != MFX_IMPL_HARDWARE) {
        answer = 0;
    } else {
        constexpr uint32_t kThreads = 4;
        IntelVPL::RuntimeSession session("IntelEncoder");
        if (session.Load(kThreads) != MFX_ERR_NONE)
            return 0; // the dispatcher failed, not the GPU: a later call may have more luck
        // A runtime that loads but doesn't open is remembered as 0.
        answer = session.Open() == MFX_ERR_NONE ? MFX_IMPL_HARDWARE : 0;
    }
    TracePipelineEncode("GetModeAvailabilityOnCurrentDevice(): End");
    return *answer;
}

void CEncodingPipeline::ForgetModeAvailability() {
    auto& [mutex, answer] = ModeAvailability::Instance();
    const std::scoped_lock lock(mutex);
    answer.reset();
}

} // namespace Wendrix
