#include "Exporter/HardwareSelection.h"

namespace exporter {

quoncore::threads::RecursiveMutex& HardwareSelectionMutex() {
    static quoncore::threads::RecursiveMutex mutex("HardwareEncoders");
    return mutex;
}

} // namespace exporter
