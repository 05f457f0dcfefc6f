#include "AMDMediaFoundation/RunningCompletions.h"

#include <quoncore/neverdestroyed.h>

#include <algorithm>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <set>

namespace Wendrix::AMDMediaFoundation {
namespace {

struct Running {
    std::mutex mutex;
    std::condition_variable hasLeft;
    std::set<int64_t> numbers; // in the order in which they have entered
    int64_t last = 0;
};

Running& AllRunning() {
    static quoncore::NeverDestroyed<Running> running;
    return *running;
}

constinit thread_local int64_t ownNumber = 0; // 0: none

struct LeavesAtExit {
    ~LeavesAtExit() { LeaveCompletion(); }
};

} // namespace

void EnterCompletion() {
    thread_local const LeavesAtExit last; // made first: goes behind what the host keeps for threads
    Running& running = AllRunning();
    const std::scoped_lock lock(running.mutex);
    if (ownNumber == 0)
        running.numbers.insert(ownNumber = ++running.last);
}

void LeaveCompletion() {
    Running& running = AllRunning();
    const std::scoped_lock lock(running.mutex);
    running.numbers.erase(ownNumber);
    ownNumber = 0;
    running.hasLeft.notify_all();
}

void WaitForRunningCompletions() {
    Running& running = AllRunning();
    std::unique_lock lock(running.mutex);
    running.hasLeft.wait(lock, [&running, last = running.last] {
        return std::ranges::none_of(
            running.numbers, [=](int64_t number) { return number <= last && number != ownNumber; });
    });
}

} // namespace Wendrix::AMDMediaFoundation
