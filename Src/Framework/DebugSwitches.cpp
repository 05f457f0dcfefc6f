#include "Framework/DebugSwitches.h"

#include <charconv>

namespace Wendrix {

std::string BoolToString(bool value) {
    return value ? "true" : "false";
}

bool IsDebugSwitchEnabled(quoncore::debug::DebugDatabase& database, std::string_view key,
                          const bool& defaultValue) {
    return database.GetEntry(key, BoolToString(defaultValue)) == "true";
}

int GetDebugIntValue(quoncore::debug::DebugDatabase& database, std::string_view key,
                     const int& defaultValue) {
    const std::string text = database.GetEntry(key, std::to_string(defaultValue));
    int value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() ? value : 0;
}

} // namespace Wendrix
