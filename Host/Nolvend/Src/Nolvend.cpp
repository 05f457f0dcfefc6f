/*
 * Makes the named mutex on first use and returns it.
 */
#include "Nolvend/Nolvend.h"

quoncore::threads::RecursiveMutex& GetSharedMP4MuxCriticalSection() {
    static quoncore::threads::RecursiveMutex mutex("MP4Mux");
    return mutex;
}
