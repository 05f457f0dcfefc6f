#pragma once

#include "Framework/Failure.h"
#include "Wendrix/H26xCodec.h"

#include <atomic>

namespace Wendrix::H26x {

// One trace line says which check failed.
template<typename... Parts>
int32_t Fail(ExportResult answer, const Parts&... parts) {
    Framework::Fail("H26xCodec", CodecErrorType::Failed, parts...);
    return answer;
}

// A session encodes nothing after a failure. What follows from the first one isn't traced.
template<typename... Parts>
void FailSession(std::atomic<bool>& hasFailed, const Parts&... parts) {
    if (!hasFailed.exchange(true))
        Fail(kExport_EncodeError, parts...);
}

// A session's operations end here: exceptions of the host's libraries become their answer.
template<typename Operation>
int32_t AnswerExceptions(const Operation& operation, ExportResult answer = kExport_Failed) {
    try {
        return operation();
    } catch (const std::exception& exception) {
        return Fail(answer, exception.what());
    }
}

} // namespace Wendrix::H26x
