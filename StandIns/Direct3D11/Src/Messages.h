#pragma once

#include <string_view>

namespace Direct3D {

// Tells what a caller did wrong where the interface has no answer for it.
void Report(std::string_view message);

} // namespace Direct3D
