// Locks, gates and executors of the host.
#pragma once

#include "quoncore/Export.h"
#include "quoncore/neverdestroyed.h"
#include "quoncore/onetimefunction.h"

#include <array>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>

namespace quoncore::threads {

// Lock never returns without the lock: when the time passes it reports a suspected deadlock and
// goes on waiting. Usable as a static until the very end of the process.
class QUON_API RecursiveMutex {
public:
    explicit RecursiveMutex(std::string_view name = {}); // reports show its first characters
    RecursiveMutex(const RecursiveMutex&) = delete;
    RecursiveMutex& operator=(const RecursiveMutex&) = delete;

    void Lock(const char* lockName, uint32_t milliseconds);
    void Unlock();

    // For std::scoped_lock.
    void lock() { Lock(nullptr, kDefaultTimeout); }
    void unlock() { Unlock(); }

    static constexpr uint32_t kDefaultTimeout = 60000;

private:
    struct State {
        std::mutex mutex;
        std::condition_variable released;
        uint64_t owner = 0; // a thread id, 0 when free
        uint32_t depth = 0;
        std::array<char, 32> name{};
    };
    NeverDestroyed<State> mState;
};

// Lets everybody through while it is open.
class QUON_API Gate {
public:
    explicit Gate(bool closed = false) : mIsOpen(!closed) {}
    Gate(const Gate&) = delete;
    Gate& operator=(const Gate&) = delete;

    void Open();
    void Close();
    // Whether it was open in time.
    bool PassThroughUntil(std::chrono::steady_clock::time_point deadline);

private:
    std::mutex mMutex;
    std::condition_variable mOpened;
    bool mIsOpen;
};

// Runs tasks on threads of its own. An exception that leaves a task is logged. Destroying an
// executor terminates it and waits for nothing.
class QUON_API AsyncExecutor {
public:
    virtual ~AsyncExecutor();

    // Whether the task was accepted. The priority has no effect.
    virtual bool CallAsync(OneTimeFunction task, int priority = 0) = 0;
    // Refuses new tasks; those accepted before still run, in order.
    virtual void Terminate() = 0;
    virtual bool IsStopping() const = 0;
    // Returns when the last accepted task has ended and its captures are destroyed. Called from one
    // of its own tasks, it runs the remaining ones itself.
    virtual void Flush() = 0;
};

using AsyncExecutorPtr = std::shared_ptr<AsyncExecutor>;

// Whether the executor accepted the task; an empty pointer accepts none. The flags have no effect.
QUON_API bool CallAsyncImpl(const AsyncExecutorPtr& executor, OneTimeFunction task, uint32_t flags);

// Runs at most `concurrency` tasks at a time on the parent's threads and owns the parent; with 1
// they run strictly in posting order.
class QUON_API AsyncThreadedSubExecutor : public AsyncExecutor {};
QUON_API std::shared_ptr<AsyncThreadedSubExecutor> CreateSubExecutor(AsyncExecutorPtr parent,
                                                                     uint32_t concurrency);

// New executors. Threads start with the first task and end when idle.
// CPU-bound: at most one thread a processor. IO-bound: grows while tasks block, up to 64; a task
// that has posted others there doesn't count, so that it may wait for them.
QUON_API AsyncExecutorPtr CreateIOBoundExecutor();
QUON_API AsyncExecutorPtr CreateCPUBoundExecutor();

// The process-wide ones.
QUON_API AsyncExecutorPtr GetIOBoundExecutor();
QUON_API AsyncExecutorPtr GetCPUBoundExecutor();

// The process-wide executor that is drained before the termination hooks run.
QUON_API AsyncExecutorPtr CreatePreTerminationExecutor();

QUON_API uint64_t GetCurrentThreadID(); // the system's
QUON_API bool CurrentThreadIsMainThread();

// For the host's session. Executors also work before the first one; from the end of a session to
// the start of the next they refuse every task.
QUON_API void OpenExecutors();
QUON_API void FinishPreTerminationExecutor();
QUON_API void CloseExecutors(); // every accepted task has run and no thread is left when it returns

} // namespace quoncore::threads
