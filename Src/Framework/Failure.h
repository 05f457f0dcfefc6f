#pragma once

#include "Framework/Trace.h"
#include "Wendrix/CodecTypes.h"

#include <exception>
#include <new>
#include <string_view>

namespace Wendrix::Framework {

// A codec's answer to a failed call. One trace line of the category says which check failed, and
// its values.
//   return Fail("HapCodec", CodecErrorType::InvalidArgument, "unsupported format ", format);
template<typename... Parts>
CodecErrorType Fail(std::string_view category, CodecErrorType answer, const Parts&... parts) {
    constexpr int kLevel = 5;
    TraceIn(category, kLevel, parts...);
    return answer;
}

// For codecs over an SDK that throws: no exception reaches the host but std::bad_alloc.
template<typename Operation>
CodecErrorType AnswerExceptions(std::string_view category, const Operation& operation) {
    try {
        return operation();
    } catch (const std::bad_alloc&) {
        throw;
    } catch (const std::exception& exception) {
        return Fail(category, CodecErrorType::Exception, exception.what());
    }
}

} // namespace Wendrix::Framework
