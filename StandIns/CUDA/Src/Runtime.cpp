#include "CUDA/Runtime.h"

#include <Calls/Calls.h>
#include <quoncore/neverdestroyed.h>

#include <condition_variable>
#include <cstring>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <thread>

namespace {

// One recording of an event. A later one has its own, so nobody waits for the wrong work.
class Mark {
public:
    void Reach() {
        const std::lock_guard guard(mLock);
        mIsReached = true;
        mReached.notify_all();
    }
    bool IsReached() {
        const std::lock_guard guard(mLock);
        return mIsReached;
    }
    void Wait() {
        std::unique_lock guard(mLock);
        mReached.wait(guard, [&] { return mIsReached; });
    }

private:
    std::mutex mLock;
    std::condition_variable mReached;
    bool mIsReached = false;
};

// Runs tasks in their order on a thread of its own, and ends after the last.
class Worker {
public:
    Worker() : mThread([this] { Run(); }) {}
    ~Worker() {
        Post(nullptr);
        mThread.join();
    }

    void Post(std::function<void()> task) {
        const std::lock_guard guard(mLock);
        mTasks.push_back(std::move(task));
        mPosted.notify_one();
    }

private:
    void Run() {
        while (const std::function<void()> task = Next())
            task();
    }
    std::function<void()> Next() {
        std::unique_lock guard(mLock);
        mPosted.wait(guard, [&] { return !mTasks.empty(); });
        std::function<void()> task = std::move(mTasks.front());
        mTasks.pop_front();
        return task;
    }

    std::mutex mLock;
    std::condition_variable mPosted;
    std::deque<std::function<void()>> mTasks; // an empty one is the last
    std::thread mThread;
};

struct PinnedMemory {
    std::unique_ptr<uint8_t[]> bytes;
    Calls::Alive alive{"CUDA host memory"};
};

struct PinnedMemories {
    std::mutex lock;
    std::map<void*, PinnedMemory> byAddress;
};

PinnedMemories& GetPinnedMemories() {
    static quoncore::NeverDestroyed<PinnedMemories> memories;
    return *memories;
}

} // namespace

struct CUstream_st {
    Worker worker;
    Calls::Alive alive{"CUDA stream"};
};

struct CUevent_st {
    std::mutex lock;
    std::shared_ptr<Mark> mark; // of the last recording
    Calls::Alive alive{"CUDA event"};

    std::shared_ptr<Mark> Last() {
        const std::lock_guard guard(lock);
        return mark;
    }
};

namespace {

Worker& WorkerOf(cudaStream_t stream) {
    if (stream)
        return stream->worker;
    static quoncore::NeverDestroyed<Worker> shared;
    return *shared;
}

template<typename Object>
cudaError_t MakeObject(Object** output) {
    if (!output)
        return cudaErrorInvalidValue;
    *output = new Object;
    return cudaSuccess;
}

} // namespace

#define ENTER(entry)                                                                               \
    if (const auto failure = Calls::Enter(entry, cudaErrorUnknown))                                \
    return cudaError_t(*failure)

cudaError_t cudaSetDevice(int device) {
    ENTER("cudaSetDevice");
    return device == 0 ? cudaSuccess : cudaErrorInvalidDevice;
}

cudaError_t cudaHostAlloc(void** memory, size_t bytes, uint32_t) {
    ENTER("cudaHostAlloc");
    if (!memory)
        return cudaErrorInvalidValue;
    *memory = nullptr;
    if (bytes == 0)
        return cudaSuccess;
    PinnedMemory pinned{std::unique_ptr<uint8_t[]>(new (std::nothrow) uint8_t[bytes])};
    if (!pinned.bytes)
        return cudaErrorMemoryAllocation;
    *memory = pinned.bytes.get();
    PinnedMemories& memories = GetPinnedMemories();
    const std::lock_guard guard(memories.lock);
    memories.byAddress.emplace(*memory, std::move(pinned));
    return cudaSuccess;
}

cudaError_t cudaFreeHost(void* memory) {
    ENTER("cudaFreeHost");
    if (!memory)
        return cudaSuccess;
    PinnedMemories& memories = GetPinnedMemories();
    const std::lock_guard guard(memories.lock);
    return memories.byAddress.erase(memory) > 0 ? cudaSuccess : cudaErrorInvalidValue;
}

cudaError_t cudaMemcpyAsync(void* target, const void* source, size_t bytes, cudaMemcpyKind,
                            cudaStream_t stream) {
    ENTER("cudaMemcpyAsync");
    if (bytes == 0)
        return cudaSuccess;
    if (!target || !source)
        return cudaErrorInvalidValue;
    WorkerOf(stream).Post([=] { std::memcpy(target, source, bytes); });
    return cudaSuccess;
}

cudaError_t cudaStreamCreate(cudaStream_t* stream) {
    ENTER("cudaStreamCreate");
    return MakeObject(stream);
}

cudaError_t cudaStreamDestroy(cudaStream_t stream) {
    ENTER("cudaStreamDestroy");
    if (!stream)
        return cudaErrorInvalidResourceHandle;
    delete stream;
    return cudaSuccess;
}

cudaError_t cudaStreamSynchronize(cudaStream_t stream) {
    ENTER("cudaStreamSynchronize");
    const auto end = std::make_shared<Mark>();
    WorkerOf(stream).Post([end] { end->Reach(); });
    end->Wait();
    return cudaSuccess;
}

cudaError_t cudaLaunchHostFunc(cudaStream_t stream, cudaHostFn_t function, void* userData) {
    ENTER("cudaLaunchHostFunc");
    if (!function)
        return cudaErrorInvalidValue;
    WorkerOf(stream).Post([=] { function(userData); });
    return cudaSuccess;
}

cudaError_t cudaEventCreate(cudaEvent_t* event) {
    ENTER("cudaEventCreate");
    return MakeObject(event);
}

// The flags save real cards some work.
cudaError_t cudaEventCreateWithFlags(cudaEvent_t* event, uint32_t) {
    ENTER("cudaEventCreateWithFlags");
    return MakeObject(event);
}

cudaError_t cudaEventRecord(cudaEvent_t event, cudaStream_t stream) {
    ENTER("cudaEventRecord");
    if (!event)
        return cudaErrorInvalidResourceHandle;
    auto mark = std::make_shared<Mark>();
    {
        const std::lock_guard guard(event->lock);
        event->mark = mark;
    }
    WorkerOf(stream).Post([mark] { mark->Reach(); });
    return cudaSuccess;
}

cudaError_t cudaEventQuery(cudaEvent_t event) {
    ENTER("cudaEventQuery");
    if (!event)
        return cudaErrorInvalidResourceHandle;
    const std::shared_ptr<Mark> mark = event->Last();
    return !mark || mark->IsReached() ? cudaSuccess : cudaErrorNotReady;
}

cudaError_t cudaEventSynchronize(cudaEvent_t event) {
    ENTER("cudaEventSynchronize");
    if (!event)
        return cudaErrorInvalidResourceHandle;
    if (const std::shared_ptr<Mark> mark = event->Last())
        mark->Wait();
    return cudaSuccess;
}

cudaError_t cudaEventDestroy(cudaEvent_t event) {
    ENTER("cudaEventDestroy");
    if (!event)
        return cudaErrorInvalidResourceHandle;
    delete event;
    return cudaSuccess;
}
