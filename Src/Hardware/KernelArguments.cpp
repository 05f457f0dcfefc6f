#include "Hardware/KernelArguments.h"

#include <Dravik/KernelArguments.h>

namespace Wendrix {

void SetGPUKernelArgument(std::shared_ptr<Dravik::KernelArguments> arguments, int32_t& status,
                          uint32_t value) {
    if (status >= 0 && arguments)
        status = arguments->Push(&value, sizeof(value), alignof(uint32_t));
}

} // namespace Wendrix
