#include "heavyinit.h"

#include "quoncore/config.h"
#include "quoncore/logging.h"
#include "quoncore/neverdestroyed.h"
#include "quoncore/threads.h"

#include <condition_variable>
#include <deque>
#include <mutex>

namespace quoncore::config {

namespace {

struct Task {
    std::string name;
    OneTimeFunction first;
    OneTimeFunction second;
    std::function<void(std::exception_ptr)> onError;

    void Run() {
        try {
            first();
            second();
        } catch (...) {
            if (onError)
                ExecuteTopLevelFunction([&] { onError(std::current_exception()); });
            else
                logging::LogCurrentException(name);
        }
    }
};

class HeavyInitTasks {
public:
    static HeavyInitTasks& Instance() {
        static NeverDestroyed<HeavyInitTasks> tasks;
        return *tasks;
    }

    void Add(Task task) {
        const std::scoped_lock lock(mMutex);
        if (mStage == Stage::Ended)
            return;
        mWaiting.push_back(std::move(task));
        if (mStage == Stage::Released)
            StartOne();
    }

    void Hold() {
        const std::scoped_lock lock(mMutex);
        mStage = Stage::Held;
    }

    void Release() {
        const std::scoped_lock lock(mMutex);
        mStage = Stage::Released;
        for (size_t i = 0; i < mWaiting.size(); ++i)
            StartOne();
    }

    // Those held back are not waited for: nobody may ever release them. Nor is the task that calls.
    void Wait() {
        std::unique_lock lock(mMutex);
        mProgress.wait(lock, [&] {
            return mRunning == runningHere && (mStage != Stage::Released || mWaiting.empty());
        });
    }

    void End() {
        std::deque<Task> dropped;
        std::unique_lock lock(mMutex);
        mStage = Stage::Ended;
        dropped.swap(mWaiting);
        lock.unlock();
        dropped.clear();
        Wait();
    }

private:
    enum class Stage { Held, Released, Ended };

    void StartOne() {
        threads::GetIOBoundExecutor()->CallAsync([this] { RunOne(); });
    }

    void RunOne() {
        std::unique_lock lock(mMutex);
        if (mStage == Stage::Held || mWaiting.empty())
            return; // Release starts one for each again
        {
            Task task = std::move(mWaiting.front());
            mWaiting.pop_front();
            ++mRunning;
            lock.unlock();
            ++runningHere;
            task.Run();
            --runningHere;
        }
        lock.lock();
        --mRunning;
        mProgress.notify_all();
    }

    std::mutex mMutex;
    std::condition_variable mProgress;
    std::deque<Task> mWaiting;
    size_t mRunning = 0;
    static constinit inline thread_local size_t runningHere = 0; // of these, on this thread
    Stage mStage = Stage::Held;
};

} // namespace

void HoldHeavyInitTasks() {
    HeavyInitTasks::Instance().Hold();
}

void ReleaseHeavyInitTasks() {
    HeavyInitTasks::Instance().Release();
}

void CreateHeavyInitTask(std::string name, OneTimeFunction task, OneTimeFunction second,
                         std::function<void(std::exception_ptr)> onError) {
    HeavyInitTasks::Instance().Add(
        {std::move(name), std::move(task), std::move(second), std::move(onError)});
}

void WaitForHeavyInitTasks() {
    HeavyInitTasks::Instance().Wait();
}

void EndHeavyInitTasks() {
    HeavyInitTasks::Instance().End();
}

} // namespace quoncore::config
