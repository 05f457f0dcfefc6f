#include "quoncore/debug.h"
#include "quoncore/threads.h"

#include <gmock/gmock.h>

#include <atomic>
#include <mutex>
#include <thread>
#include <vector>

namespace {

using namespace quoncore::threads;
using namespace std::chrono_literals;
using std::chrono::steady_clock;

TEST(Locks, HeldPastItsLimitItReportsOnceAndStillExcludes) {
    std::vector<std::string> reports;
    Gate reported(true);
    quoncore::debug::SetAssertSink(
        [&](const char*, int, const char*, const char*, std::string_view message) {
            reports.emplace_back(message);
            reported.Open();
        });
    RecursiveMutex mutex("multiplexer");
    int shared = 0;
    mutex.Lock(nullptr, 10);
    mutex.Lock(nullptr, 10); // the holder may lock again
    std::jthread other([&] {
        mutex.Lock(nullptr, 10);
        shared *= 2;
        mutex.Unlock();
    });
    EXPECT_TRUE(reported.PassThroughUntil(steady_clock::now() + 60s));
    std::this_thread::sleep_for(30ms);
    mutex.Unlock();
    std::this_thread::sleep_for(5ms);
    shared = 21;
    mutex.Unlock();
    other.join();
    quoncore::debug::SetAssertSink({});
    EXPECT_EQ(shared, 42);
    EXPECT_THAT(reports, testing::ElementsAre(testing::AllOf(
                             testing::HasSubstr("multiplexer"),
                             testing::HasSubstr(std::to_string(GetCurrentThreadID())))));
}

TEST(Locks, ExcludesUnderLoad) {
    RecursiveMutex mutex;
    int count = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 5000; ++round) {
                const std::scoped_lock lock(mutex);
                const std::scoped_lock again(mutex);
                ++count;
            }
        });
    threads.clear();
    EXPECT_EQ(count, 40000);
}

TEST(Locks, GateLetsEverybodyThroughWhileOpen) {
    Gate gate;
    const auto soon = [] { return steady_clock::now() + 5ms; };
    EXPECT_TRUE(gate.PassThroughUntil(soon()));
    gate.Close();
    EXPECT_FALSE(gate.PassThroughUntil(soon()));
    std::atomic<int> passed{0};
    std::vector<std::jthread> waiting;
    for (int i = 0; i < 4; ++i)
        waiting.emplace_back([&] { passed += gate.PassThroughUntil(steady_clock::now() + 60s); });
    gate.Open();
    waiting.clear();
    EXPECT_EQ(passed, 4);
    EXPECT_TRUE(gate.PassThroughUntil(soon()));
    EXPECT_FALSE(Gate(true).PassThroughUntil(soon()));
}

} // namespace
