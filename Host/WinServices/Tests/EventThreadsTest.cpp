/*
 * Exercises Event alone and between threads: timeouts, one waiter for each signal, release of
 * everybody, and destruction right after a wait. The threads are std::jthread objects, which join
 * when destroyed, so a test can't end before its waiters do.
 */
#include "WinServices/Event.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

namespace {

using WinServices::Event;
using enum Event::ResetMode;
using namespace std::chrono_literals;

constexpr auto kForEver = std::chrono::milliseconds::max();

TEST(Event, TimesOutWithoutASignal) {
    Event event;
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(event.WaitFor(20ms));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 20ms);
    event.Set();
    event.Reset();
    EXPECT_FALSE(event.WaitFor(0ms));
}

TEST(Event, AnAutomaticOneIsTakenByOneWaiter) {
    Event event(Automatic, true);
    EXPECT_TRUE(event.WaitFor(0ms));
    EXPECT_FALSE(event.WaitFor(0ms));
    event.Set();
    event.Set(); // adds nothing
    EXPECT_TRUE(event.WaitFor(0ms));
    EXPECT_FALSE(event.WaitFor(0ms));

    constexpr int kWaiters = 4;
    std::atomic<int> passed{0};
    std::vector<std::jthread> waiters;
    for (int i = 0; i < kWaiters; ++i)
        waiters.emplace_back([&] {
            EXPECT_TRUE(event.WaitFor(kForEver));
            ++passed;
        });
    for (int signals = 1; signals <= kWaiters; ++signals) {
        event.Set();
        // The next signal has to wait until this one is taken: two pending signals count as one,
        // and a waiter would be left over.
        while (passed < signals)
            std::this_thread::yield();
        // Gives a second waiter time to slip through on the same signal, which the next check
        // would notice.
        std::this_thread::sleep_for(1ms);
        EXPECT_EQ(passed, signals);
    }
}

TEST(Event, AManualOneLetsEverybodyThroughUntilItIsReset) {
    Event event(Manual);
    std::vector<std::jthread> waiters;
    for (int i = 0; i < 4; ++i)
        waiters.emplace_back([&] { EXPECT_TRUE(event.WaitFor(60s)); });
    event.Set();
    // Joins the four threads, including any that began to wait only after Set().
    waiters.clear();
    EXPECT_TRUE(event.WaitFor(0ms));
    event.Reset();
    EXPECT_FALSE(event.WaitFor(0ms));
}

// An encoder's ring ends as soon as its last picture is there.
TEST(Event, MayBeDestroyedByWhoeverWaitedForIt) {
    for (int round = 0; round < 500; ++round) {
        auto event = std::make_unique<Event>();
        const std::jthread worker([signal = event.get()] { signal->Set(); });
        ASSERT_TRUE(event->WaitFor(60s));
        // The worker may not have returned from Set() yet, as it is joined only at the end of the
        // round; many rounds make such a meeting likelier.
        event.reset();
    }
}

} // namespace
