// What the library did last, for the report of a crash.
#pragma once

#include "quoncore/dictionary.h"
#include "quoncore/Export.h"

#include <string_view>
#include <vector>

namespace quoncore::debug::drenna {

// The keys that every breadcrumb has, and a value of the first.
inline constexpr std::string_view kCheckpointLevel = "CheckpointLevel";
inline constexpr std::string_view kCheckpointCategory = "CheckpointCategory";
inline constexpr std::string_view kCheckpointLevel_Debug = "Debug";

struct Breadcrumb {
    utility::Dictionary values;
    std::vector<void*> stack; // may be empty
};

// Any thread may call. The last 64 are kept.
QUON_API void LeaveTrail(utility::Dictionary values, std::vector<void*> stack);

// For hosts and tests. The oldest comes first.
QUON_API std::vector<Breadcrumb> GetTrail();
QUON_API void ClearTrail();

} // namespace quoncore::debug::drenna
