// What every layer in StandIns/ tells its tests: which entries were called, and what is still
// alive. The other way round, a test plans that a call fails, is busy for a while, or takes long.
//
// A layer's side:
//
//     int32_t cuMemFree_v2(uint64_t address) {
//         if (const auto failure = Calls::Enter("cuMemFree_v2", kErrorUnknown))
//             return int32_t(*failure);
//         ...
//     }
//
//     struct Context {
//         Calls::Alive alive{"CUDA context"};
//     };
//
// A test's side:
//
//     Calls::Fail("nvEncLockBitstream", {.call = 3});          // with the layer's own failure
//     Calls::Fail("SubmitInput", {.count = 999}, kInputFull);  // busy for a while
//     Calls::Delay("SubmitInput", {.count = Calls::kEvery}, 20ms);
//
// The process has one such state for all layers. Any thread may call everything here.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#define CALLS_API __attribute__((visibility("default")))

namespace Calls {

// --- For layers --------------------------------------------------------------------------------

// The first statement of an entry: counts the call, and waits when a test wants it slow. An answer
// means that the entry does nothing but return it: `failure`, unless the test has named another.
[[nodiscard]] CALLS_API std::optional<int64_t> Enter(std::string_view entry, int64_t failure = -1);

// A member of what a test wants gone at the end: contexts, surfaces, open encoders. A copy counts
// as one more, and what was moved from counts until it is destroyed.
class Alive {
public:
    CALLS_API explicit Alive(std::string_view kind);
    Alive(const Alive& other) : mCount(other.mCount) { ++mCount; }
    Alive& operator=(const Alive&) { return *this; } // stays what it is
    ~Alive() { --mCount; }

private:
    std::atomic<int64_t>& mCount;
};

// --- For tests and host programs ---------------------------------------------------------------

constexpr uint64_t kEvery = UINT64_MAX;

struct Run {
    uint64_t call = 1;  // the first one that is meant, counted from now on
    uint64_t count = 1; // so many in a row
};

// The calls do nothing but answer: the failure that the layer gives there, or this one. Where
// several runs hold the same call, the one that was planned first counts.
CALLS_API void Fail(std::string_view entry, const Run& run = {},
                    std::optional<int64_t> answer = std::nullopt);
// The calls wait before they do their work, or fail. Delays of several runs add up.
CALLS_API void Delay(std::string_view entry, const Run& run, std::chrono::milliseconds delay);

// Forgets plans and counted calls. What is alive stays counted.
CALLS_API void Reset();

CALLS_API uint64_t CallCount(std::string_view entry);
// Every entry that was called since the last reset. A test runs its road once, then once more for
// each entry found here, which fails that time.
CALLS_API std::map<std::string, uint64_t> CallCounts();

CALLS_API int64_t AliveCount(std::string_view kind);
// The kinds of which something is alive: empty at the end of a clean test, which prints the rest.
CALLS_API std::map<std::string, int64_t> AliveCounts();

} // namespace Calls
