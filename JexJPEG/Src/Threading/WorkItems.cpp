#include "Threading/WorkItems.h"

#include "Core/Guard.h"

namespace JexJPEG::Impl {

uint32_t WorkItem::RunTask(void* context) noexcept {
    WorkItem& item = *static_cast<WorkItem*>(context);
    const int32_t result = Guard([&] { item.Run(); });
    item.mResult = result;
    // From here on the scheduling thread may use the item again.
    item.mIsIdle.store(result == eJexJPEGErrorNone, std::memory_order_release);
    return uint32_t(result);
}

TaskScheduler::TaskScheduler(const JexJPEGTaskScheduler& functions) : mFunctions(functions) {
    if (!functions.createWorker || !functions.schedule || !functions.wait ||
        !functions.releaseWorker)
        ThrowError(eJexJPEGErrorInvalidTaskScheduler);
    mWorker = functions.createWorker(nullptr, nullptr);
}

TaskScheduler::~TaskScheduler() {
    Finish();
    mFunctions.releaseWorker(mWorker);
}

void TaskScheduler::Schedule(WorkItem& item, const char* name) {
    Enlist(item);
    const JexThreading::Task task = {&item, &WorkItem::RunTask, name};
    if (mFunctions.schedule(mWorker, &task) != 0)
        Wait();
}

void TaskScheduler::RunHere(WorkItem& item) {
    Enlist(item);
    if (WorkItem::RunTask(&item) != 0)
        Wait();
}

void TaskScheduler::Enlist(WorkItem& item) {
    if (item.mTurn == 0)
        mScheduled.push_back(&item);
    item.mTurn = ++mTurns;
    // A worker that has seen a failure takes no more tasks: an item that never runs has failed.
    item.mResult = eJexJPEGErrorForeignException;
    item.mIsIdle.store(false, std::memory_order_relaxed);
}

void TaskScheduler::Wait() {
    if (const int32_t code = Finish())
        ThrowError(code);
}

int32_t TaskScheduler::Finish() noexcept {
    if (mScheduled.empty())
        return eJexJPEGErrorNone;
    int32_t code = eJexJPEGErrorForeignException;
    try {
        if (mFunctions.wait(mWorker) >> 32 == 0)
            code = eJexJPEGErrorNone;
    } catch (...) { // a scheduler that can't wait has failed
    }
    uint32_t firstFailure = UINT32_MAX;
    for (WorkItem* item : mScheduled) {
        if (item->mResult != eJexJPEGErrorNone && item->mTurn < firstFailure) {
            firstFailure = item->mTurn;
            code = item->mResult;
        }
        item->mTurn = 0;
        item->mIsIdle.store(true, std::memory_order_relaxed);
    }
    mScheduled.clear();
    mTurns = 0;
    return code;
}

} // namespace JexJPEG::Impl
