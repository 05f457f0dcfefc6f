#include "quoncore/codeprofiler.h"
#include "quoncore/neverdestroyed.h"

#include <deque>
#include <mutex>

namespace quoncore::debug {

namespace {

struct Logs {
    std::mutex mutex;
    std::deque<ProfileDataLog> logs; // their addresses stay

    static Logs& Instance() {
        static NeverDestroyed<Logs> logs;
        return *logs;
    }
};

} // namespace

CodeProfilerManager& CodeProfilerManager::Instance() {
    static CodeProfilerManager manager;
    return manager;
}

void CodeProfilerManager::SetConditional(bool conditional, int volume) {
    mVolume = volume;
    mConditional = conditional;
}

ProfileDataLog& CodeProfilerManager::CreateNewProfileDataLog(std::string_view name, int volume) {
    Logs& all = Logs::Instance();
    const std::scoped_lock lock(all.mutex);
    for (ProfileDataLog& log : all.logs)
        if (log.name == name)
            return log;
    return all.logs.emplace_back(name, volume);
}

CodeProfiler::CodeProfiler(ProfileDataLog& log) : mLog(nullptr) {
    const CodeProfilerManager& manager = CodeProfilerManager::Instance();
    if (!manager.IsConditional() || manager.Volume() < log.volume)
        return;
    mLog = &log;
    mStart = std::chrono::steady_clock::now();
}

CodeProfiler::~CodeProfiler() {
    if (!mLog)
        return;
    using std::chrono::nanoseconds;
    const auto elapsed = std::chrono::steady_clock::now() - mStart;
    mLog->nanoseconds += std::chrono::duration_cast<nanoseconds>(elapsed).count();
    ++mLog->count;
}

} // namespace quoncore::debug
