#pragma once

#include <cstddef>
#include <functional>

namespace Wendrix::Framework {

// Calls work(0) to work(count - 1), each once, on the calling thread and on the host's processors
// that are free, and returns when all calls have. The work must not throw.
void ParallelFor(size_t count, const std::function<void(size_t)>& work);

} // namespace Wendrix::Framework
