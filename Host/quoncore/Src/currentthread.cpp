#include "quoncore/threads.h"

#include <unistd.h>

namespace quoncore::threads {

uint64_t GetCurrentThreadID() {
    static thread_local uint64_t id = 0;
    if (id == 0)
        id = uint64_t(gettid());
    return id;
}

bool CurrentThreadIsMainThread() {
    return gettid() == getpid(); // a child of fork has a cached id that isn't its own
}

} // namespace quoncore::threads
