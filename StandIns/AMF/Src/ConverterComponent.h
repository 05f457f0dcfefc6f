#pragma once

#include "ComponentBase.h"

namespace AMFRuntime {

// Surfaces into another size and format. The output is there as soon as it is asked for.
AMFRef<AMFComponent> MakeConverterComponent(AMFRef<AMFContext> context);

} // namespace AMFRuntime
