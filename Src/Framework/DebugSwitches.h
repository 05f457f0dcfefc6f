// Values that developers and support set in the host's debug database.
#pragma once

#include <quoncore/debug.h>

#include <string>
#include <string_view>

namespace Wendrix {

std::string BoolToString(bool value);

// On exactly when the entry, or the default where there is none, is the text "true".
bool IsDebugSwitchEnabled(quoncore::debug::DebugDatabase& database, std::string_view key,
                          const bool& defaultValue);

// An optional "-" and decimal digits up to the first other character; 0 when the text has none or
// the number doesn't fit.
int GetDebugIntValue(quoncore::debug::DebugDatabase& database, std::string_view key,
                     const int& defaultValue);

} // namespace Wendrix
