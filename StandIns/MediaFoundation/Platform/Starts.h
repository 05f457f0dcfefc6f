// Whether COM and Media Foundation run.
#pragma once

#include <COM/Unknown.h>

#include <string_view>

namespace MediaFoundation {

bool IsCOMRunning(); // on this thread

// For entries that make something: kNotStarted without Media Foundation, or what a test has
// planned.
HRESULT EnterStarted(std::string_view entry);

} // namespace MediaFoundation
