#pragma once

#include "quoncore/Export.h"
#include "quoncore/threads.h"

// One at a time in a process: whoever turns finished streams into an MP4 file holds this lock.
QUON_API quoncore::threads::RecursiveMutex& GetSharedMP4MuxCriticalSection();
