#pragma once

#include "Kakadu/Export.h"

#include <Calls/Calls.h>

#include <optional>
#include <thread>

namespace kdu_core {

// The threads that may work for one caller: the group's owner, and workers. Operations that get a
// group fail on any other thread than the owner. The workers themselves come and go with each
// codestream.
class KAKADU_API kdu_thread_entity {
public:
    // Of a group that has none yet. The calling thread becomes its owner.
    void create();
    bool exists() const { return mAlive.has_value(); }
    bool add_thread(); // false without a group
    void change_group_owner_thread();
    void terminate(); // the workers leave
    void destroy();

    int get_num_threads() const { return mThreads; } // with the owner; 0 without a group
    bool is_owner() const { return std::this_thread::get_id() == mOwner; }

private:
    std::optional<Calls::Alive> mAlive;
    std::thread::id mOwner;
    int mThreads = 0;
};

class KAKADU_API kdu_thread_env : public kdu_thread_entity {};

} // namespace kdu_core
