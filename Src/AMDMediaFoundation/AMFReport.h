// The named values of this folder's reports: support searches for them. Refusals that aren't the
// runtime's are traced alone.
#pragma once

#include "Framework/FailureReport.h"
#include "Framework/Trace.h"

#include <AMF/Result.h>

namespace Wendrix::AMDMediaFoundation {

constexpr Framework::NamedValue AMFError(amf::AMFResult result) {
    return {"AMFError", int64_t(result)};
}

inline constexpr Framework::NamedValue kFailedCheck{"Expression", false};

template<typename Answer, typename... Parts>
Answer Refuse(const Framework::ReportChannel& channel, Answer answer, const Parts&... parts) {
    Framework::TraceIn(channel.name, channel.level, parts...);
    return answer;
}

} // namespace Wendrix::AMDMediaFoundation
