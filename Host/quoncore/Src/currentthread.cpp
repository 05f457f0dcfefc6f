#include "hostthreads.h"
#include "quoncore/threads.h"

#include <unistd.h>

#include <atomic>

namespace quoncore::threads {

namespace {

constinit std::atomic<uint64_t> mainThread{0}; // 0: no session yet

}

uint64_t GetCurrentThreadID() {
    static thread_local uint64_t id = 0;
    if (id == 0)
        id = uint64_t(gettid());
    return id;
}

bool CurrentThreadIsMainThread() {
    const uint64_t main = mainThread;
    return GetCurrentThreadID() == (main ? main : uint64_t(getpid()));
}

void SetMainThread() {
    mainThread = GetCurrentThreadID();
}

} // namespace quoncore::threads
