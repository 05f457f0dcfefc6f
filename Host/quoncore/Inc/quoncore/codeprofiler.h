// Sums of the time spent in named steps.
#pragma once

#include "quoncore/Export.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

namespace quoncore::debug {

struct ProfileDataLog {
    ProfileDataLog(std::string_view logName, int logVolume) : name(logName), volume(logVolume) {}

    const std::string name;
    const int volume; // the log is written when the manager's volume reaches it
    std::atomic<uint64_t> count{0};
    std::atomic<int64_t> nanoseconds{0};
};

class QUON_API CodeProfilerManager {
public:
    static CodeProfilerManager& Instance();

    bool IsConditional() const { return mConditional.load(std::memory_order_relaxed); }
    int Volume() const { return mVolume.load(std::memory_order_relaxed); }
    void SetConditional(bool conditional, int volume);

    // One log a name; it lives until the process ends.
    ProfileDataLog& CreateNewProfileDataLog(std::string_view name, int volume);

private:
    CodeProfilerManager() = default;

    std::atomic<bool> mConditional{false};
    std::atomic<int> mVolume{0};
};

// Times its scope when the manager is in conditional mode and loud enough for the log.
class QUON_API CodeProfiler {
public:
    explicit CodeProfiler(ProfileDataLog& log);
    ~CodeProfiler();
    CodeProfiler(const CodeProfiler&) = delete;
    CodeProfiler& operator=(const CodeProfiler&) = delete;

private:
    ProfileDataLog* mLog; // null: not timed
    std::chrono::steady_clock::time_point mStart;
};

} // namespace quoncore::debug
