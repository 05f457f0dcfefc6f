#include "Kakadu/ThreadGroup.h"

#include "Reports.h"

namespace kdu_core {

void kdu_thread_entity::create() {
    Enter("kdu_thread_entity::create");
    if (exists())
        ReportError("The thread group exists already");
    mAlive.emplace("Kakadu thread group");
    mOwner = std::this_thread::get_id();
    mThreads = 1;
}

bool kdu_thread_entity::add_thread() {
    Enter("kdu_thread_entity::add_thread");
    if (!exists())
        return false;
    ++mThreads;
    return true;
}

void kdu_thread_entity::change_group_owner_thread() {
    mOwner = std::this_thread::get_id();
}

void kdu_thread_entity::terminate() {
    if (exists())
        mThreads = 1;
}

void kdu_thread_entity::destroy() {
    mAlive.reset();
    mThreads = 0;
}

} // namespace kdu_core
