// The border of the SDK's functions: tests may make them fail, and nothing is thrown to callers
// that may be written in another language.
#pragma once

#include <Calls/Calls.h>

#include <exception>

namespace MainConceptSDK {

inline constexpr int32_t kEntryFailed = 1;

// 0 when `work` answers true.
template<class Work>
int32_t Enter(const char* entry, Work work) try {
    if (const auto failure = Calls::Enter(entry, kEntryFailed))
        return int32_t(*failure);
    return work() ? 0 : kEntryFailed;
} catch (const std::exception&) { // no memory
    return kEntryFailed;
}

} // namespace MainConceptSDK
