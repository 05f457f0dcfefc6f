#pragma once

#include "Framework/Trace.h"
#include "Wendrix/CodecTypes.h"

#include <exception>
#include <new>
#include <string_view>

namespace Wendrix::Framework {

// A codec's answer to a failed call. One trace line of the category says which check failed, and
// its values; they are written as text only when the trace is on.
//   return Fail("HapCodec", CodecErrorType::InvalidArgument, "unsupported format ", format);
template<typename... Parts>
CodecErrorType Fail(std::string_view category, CodecErrorType answer, const Parts&... parts) {
    // Asked anew each time: what WENDRIX_TRACE remembers is one category's answer.
    constexpr int kLevel = 5;
    if (quoncore::debug::TraceEnabled(category, kLevel, true)) {
        std::ostringstream text;
        (text << ... << parts) << EndLineCRLF;
        quoncore::debug::Trace(kLevel, category, text.str());
    }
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
