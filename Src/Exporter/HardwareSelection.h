#pragma once

#include <quoncore/threads.h>

namespace exporter {

// Held while somebody looks for a free hardware encoder and starts it, for an export or for a
// trial.
quoncore::threads::RecursiveMutex& HardwareSelectionMutex();

} // namespace exporter
