#include "Calls/Calls.h"

#include <mutex>
#include <thread>
#include <vector>

namespace Calls {

namespace {

struct Plan {
    Run run; // `call` as counted since the last reset
    bool fails;
    std::optional<int64_t> answer;
    std::chrono::milliseconds delay;

    bool Holds(uint64_t call) const { return call >= run.call && call - run.call < run.count; }
};

struct Entry {
    uint64_t count = 0;
    std::vector<Plan> plans;
};

struct State {
    std::mutex lock;
    std::map<std::string, Entry, std::less<>> entries;
    std::map<std::string, std::atomic<int64_t>, std::less<>> alive; // its nodes never move or go
};

// Never destroyed: objects that live until the process exits still count themselves out.
State& GetState() {
    static State* const state = new State;
    return *state;
}

template<typename Map>
auto& FindOrAdd(Map& map, std::string_view name) {
    const auto found = map.find(name);
    return found != map.end() ? found->second : map.try_emplace(std::string(name)).first->second;
}

void AddPlan(std::string_view name, Plan plan) {
    State& state = GetState();
    const std::lock_guard guard(state.lock);
    Entry& entry = FindOrAdd(state.entries, name);
    plan.run.call += entry.count;
    entry.plans.push_back(plan);
}

} // namespace

std::optional<int64_t> Enter(std::string_view name, int64_t failure) {
    std::optional<int64_t> answer;
    std::chrono::milliseconds delay{0};
    {
        State& state = GetState();
        const std::lock_guard guard(state.lock);
        Entry& entry = FindOrAdd(state.entries, name);
        const uint64_t call = ++entry.count;
        for (const Plan& plan : entry.plans) {
            if (!plan.Holds(call))
                continue;
            delay += plan.delay;
            if (plan.fails && !answer)
                answer = plan.answer.value_or(failure);
        }
    }
    if (delay.count() > 0)
        std::this_thread::sleep_for(delay);
    return answer;
}

void Fail(std::string_view name, const Run& run, std::optional<int64_t> answer) {
    AddPlan(name, {run, true, answer, {}});
}

void Delay(std::string_view name, const Run& run, std::chrono::milliseconds delay) {
    AddPlan(name, {run, false, {}, delay});
}

void Reset() {
    State& state = GetState();
    const std::lock_guard guard(state.lock);
    state.entries.clear();
}

uint64_t CallCount(std::string_view name) {
    State& state = GetState();
    const std::lock_guard guard(state.lock);
    const auto found = state.entries.find(name);
    return found == state.entries.end() ? 0 : found->second.count;
}

std::map<std::string, uint64_t> CallCounts() {
    State& state = GetState();
    const std::lock_guard guard(state.lock);
    std::map<std::string, uint64_t> counts;
    for (const auto& [name, entry] : state.entries)
        if (entry.count > 0)
            counts.emplace(name, entry.count);
    return counts;
}

Alive::Alive(std::string_view kind)
    : mCount([kind]() -> std::atomic<int64_t>& {
          State& state = GetState();
          const std::lock_guard guard(state.lock);
          return FindOrAdd(state.alive, kind);
      }()) {
    ++mCount;
}

int64_t AliveCount(std::string_view kind) {
    State& state = GetState();
    const std::lock_guard guard(state.lock);
    const auto found = state.alive.find(kind);
    return found == state.alive.end() ? 0 : found->second.load();
}

std::map<std::string, int64_t> AliveCounts() {
    State& state = GetState();
    const std::lock_guard guard(state.lock);
    std::map<std::string, int64_t> counts;
    for (const auto& [kind, count] : state.alive)
        if (count != 0)
            counts.emplace(kind, count);
    return counts;
}

} // namespace Calls
