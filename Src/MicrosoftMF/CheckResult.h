#pragma once

#include "Framework/Trace.h"

#include <COM/Unknown.h>

namespace Wendrix::MFT {

inline constexpr char kTransformTrace[] = "MFTransform";

// Whether the platform's call has succeeded. A failure is traced as support knows it: the result
// alone, as a signed number.
inline bool CheckResult(HRESULT result, int traceLevel = 6) {
    if (FAILED(result))
        Framework::TraceIn(kTransformTrace, traceLevel, result);
    return SUCCEEDED(result);
}

} // namespace Wendrix::MFT
