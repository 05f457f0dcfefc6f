#pragma once

#include <cstdint>
#include <memory>

namespace Dravik {
class KernelArguments;
}

namespace Wendrix {

// The last of a kernel's arguments; after a failure the status stays and nothing is set.
void SetGPUKernelArgument(std::shared_ptr<Dravik::KernelArguments> arguments, int32_t& status,
                          uint32_t value);

} // namespace Wendrix
