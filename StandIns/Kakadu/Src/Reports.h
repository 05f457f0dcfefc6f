// How operations fail and warn.
#pragma once

#include <string>

namespace kdu_core {

// Hands the text to the error handler and throws.
[[noreturn]] void ReportError(const std::string& text);
void ReportWarning(const char* text);

// The first statement of an entry that tests may count and make fail.
void Enter(const char* entry);

} // namespace kdu_core
