#include "hostthreads.h"
#include "quoncore/neverdestroyed.h"
#include "quoncore/threads.h"
#include "quoncore/utility.h"

#include <algorithm>
#include <limits>

namespace quoncore::threads {

namespace {

constexpr auto kIdleTime = std::chrono::seconds(1);
constexpr uint32_t kMostBlockingThreads = 64;

// Threads of its own, started when a task finds none idle.
class ThreadPool final : public TaskQueue {
public:
    enum class Tasks { Compute, MayWaitForEachOther };

    ThreadPool(uint32_t mostThreads, Tasks kind)
        : TaskQueue(std::numeric_limits<uint32_t>::max()), mMostThreads(mostThreads), mKind(kind) {}

private:
    bool ProvideThread() override {
        if (mTasks.size() <= mIdle)
            return true;
        const uint32_t waiting = mKind == Tasks::MayWaitForEachOther ? mPosters : 0;
        if (mThreads < mMostThreads + waiting) {
            const auto self = std::static_pointer_cast<ThreadPool>(shared_from_this());
            if (HostThreads::Instance().Start([self] { self->Work(); })) {
                ++mThreads;
                ++mIdle;
                return true;
            }
        }
        return mThreads > 0;
    }

    void Work() {
        std::unique_lock lock(mMutex);
        const auto isWoken = [this] { return !mTasks.empty() || mStopping; };
        while (mWork.wait_for(lock, kIdleTime, isWoken) && !mTasks.empty()) {
            --mIdle;
            while (RunNext(lock)) {
            }
            ++mIdle;
        }
        --mIdle;
        --mThreads;
    }

    const uint32_t mMostThreads;
    const Tasks mKind;
    uint32_t mThreads = 0;
    size_t mIdle = 0; // threads without a task, those just starting included
};

// Borrows its parent's threads, at most `concurrency` at a time.
class SubQueue final : public TaskQueue {
public:
    SubQueue(AsyncExecutorPtr parent, uint32_t concurrency)
        : TaskQueue(std::max(1u, concurrency)), mParent(std::move(parent)) {}

private:
    bool ProvideThread() override {
        if (mBorrowed < mConcurrency && Borrow())
            ++mBorrowed;
        return mBorrowed > 0;
    }

    bool Borrow() {
        return mParent->CallAsync(
            [self = std::static_pointer_cast<SubQueue>(shared_from_this())] { self->Work(); });
    }

    // After a while the thread goes back behind the parent's other tasks, so that a busy queue
    // doesn't keep its neighbours waiting.
    void Work() {
        constexpr auto kTurn = std::chrono::milliseconds(20);
        const auto end = std::chrono::steady_clock::now() + kTurn;
        std::unique_lock lock(mMutex);
        while (RunNext(lock))
            if (!mTasks.empty() && std::chrono::steady_clock::now() >= end && Borrow())
                return;
        --mBorrowed;
    }

    const AsyncExecutorPtr mParent;
    uint32_t mBorrowed = 0;
};

// What callers hold. The queue outlives it until the accepted tasks have run.
template<typename Interface>
class Executor final : public Interface {
public:
    explicit Executor(std::shared_ptr<TaskQueue> queue) : mQueue(std::move(queue)) {
        HostThreads::Instance().Add(mQueue);
    }
    ~Executor() override { mQueue->Terminate(); }

    bool CallAsync(OneTimeFunction task, int) override { return mQueue->Add(std::move(task)); }
    void Terminate() override { mQueue->Terminate(); }
    bool IsStopping() const override { return mQueue->IsStopping(); }
    void Flush() override {
        const std::shared_ptr<TaskQueue> queue = mQueue; // a task may destroy this object
        queue->Flush();
    }

private:
    const std::shared_ptr<TaskQueue> mQueue;
};

AsyncExecutorPtr CreatePool(uint32_t mostThreads, ThreadPool::Tasks kind) {
    return std::make_shared<Executor<AsyncExecutor>>(
        std::make_shared<ThreadPool>(mostThreads, kind));
}

AsyncExecutorPtr CreateForPreTermination() {
    return CreatePool(std::max(4u, utility::CPUCount()), ThreadPool::Tasks::Compute);
}

// Executors that everybody shares, made on first use.
struct SharedExecutors {
    std::mutex mutex;
    AsyncExecutorPtr ioBound;
    AsyncExecutorPtr cpuBound;
    AsyncExecutorPtr preTermination;

    static SharedExecutors& Instance() {
        static NeverDestroyed<SharedExecutors> executors;
        return *executors;
    }

    AsyncExecutorPtr Get(AsyncExecutorPtr SharedExecutors::*which, AsyncExecutorPtr (*create)()) {
        const std::scoped_lock lock(mutex);
        AsyncExecutorPtr& executor = this->*which;
        if (!executor)
            executor = create();
        return executor;
    }
};

} // namespace

AsyncExecutor::~AsyncExecutor() = default;

bool CallAsyncImpl(const AsyncExecutorPtr& executor, OneTimeFunction task, uint32_t) {
    return executor && executor->CallAsync(std::move(task));
}

std::shared_ptr<AsyncThreadedSubExecutor> CreateSubExecutor(AsyncExecutorPtr parent,
                                                            uint32_t concurrency) {
    return std::make_shared<Executor<AsyncThreadedSubExecutor>>(
        std::make_shared<SubQueue>(std::move(parent), concurrency));
}

AsyncExecutorPtr CreateIOBoundExecutor() {
    return CreatePool(kMostBlockingThreads, ThreadPool::Tasks::MayWaitForEachOther);
}

AsyncExecutorPtr CreateCPUBoundExecutor() {
    return CreatePool(utility::CPUCount(), ThreadPool::Tasks::Compute);
}

AsyncExecutorPtr GetIOBoundExecutor() {
    return SharedExecutors::Instance().Get(&SharedExecutors::ioBound, CreateIOBoundExecutor);
}

AsyncExecutorPtr GetCPUBoundExecutor() {
    return SharedExecutors::Instance().Get(&SharedExecutors::cpuBound, CreateCPUBoundExecutor);
}

AsyncExecutorPtr CreatePreTerminationExecutor() {
    return SharedExecutors::Instance().Get(&SharedExecutors::preTermination,
                                           CreateForPreTermination);
}

void FinishPreTerminationExecutor() {
    const AsyncExecutorPtr executor = CreatePreTerminationExecutor();
    executor->Terminate();
    executor->Flush();
}

void OpenExecutors() {
    HostThreads::Instance().Open();
    SharedExecutors& shared = SharedExecutors::Instance();
    const std::scoped_lock lock(shared.mutex);
    shared.ioBound.reset();
    shared.cpuBound.reset();
    shared.preTermination.reset();
}

void CloseExecutors() {
    HostThreads::Instance().Close();
}

} // namespace quoncore::threads
