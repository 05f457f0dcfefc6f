#pragma once

#include "quoncore/neverdestroyed.h"
#include "taskqueue.h"

#include <list>
#include <thread>
#include <vector>

namespace quoncore::threads {

// Every thread and every queue of the process, so that a session can end with none left.
class HostThreads {
public:
    static HostThreads& Instance();

    // False when the system has no thread to give.
    bool Start(OneTimeFunction function);

    // Queues added while closed are terminated at once.
    void Add(const std::shared_ptr<TaskQueue>& queue);
    void Open();
    void Close(); // waits for every accepted task and every other thread

private:
    friend class NeverDestroyed<HostThreads>;

    struct Thread {
        std::thread thread;
        bool isAwaited = false; // by Close; others leave by themselves
    };

    HostThreads() = default;

    std::mutex mMutex;
    std::list<Thread> mThreads;
    std::vector<std::weak_ptr<TaskQueue>> mQueues;
    size_t mForgetQueuesAt = 64;
    bool mIsClosed = false;
};

} // namespace quoncore::threads
