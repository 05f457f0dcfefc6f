// The named values of this folder's reports: support searches for them.
#pragma once

#include "Framework/FailureReport.h"

#include <AMF/Result.h>

namespace Wendrix::AMDMediaFoundation {

constexpr Framework::NamedValue AMFError(amf::AMFResult result) {
    return {"AMFError", int64_t(result)};
}

inline constexpr Framework::NamedValue kFailedCheck{"Expression", false};

} // namespace Wendrix::AMDMediaFoundation
