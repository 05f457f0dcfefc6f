#include "quoncore/debug.h"

#include <gmock/gmock.h>

#include <atomic>
#include <barrier>
#include <thread>
#include <vector>

namespace {

using namespace quoncore::debug;

int composed = 0;

int Compose() {
    return ++composed;
}

TEST(Trace, TheTextIsComposedOnlyWhenOn) {
    std::vector<std::string> traced;
    SetTraceSink([&](int level, std::string_view category, std::string_view text) {
        traced.push_back(std::to_string(level) + std::string(category) + std::string(text));
    });
    const auto trace = [] { QUON_TRACE(5, "H26x Codec", " frame " << Compose()); };
    trace();
    SetTraceLevel("H26x Codec", 4);
    trace();
    EXPECT_EQ(composed, 0);
    SetTraceLevel("H26x Codec", 5);
    trace();
    SetTraceLevel("H26x Codec", 0);
    trace();
    SetTraceSink({});
    EXPECT_EQ(composed, 1);
    EXPECT_THAT(traced, testing::ElementsAre("5H26x Codec frame 1"));
}

TEST(Trace, AScopeEndsAsItBegan) {
    std::vector<std::string> traced;
    SetTraceSink([&](int, std::string_view, std::string_view text) { traced.emplace_back(text); });
    {
        const TraceAlwaysScoper off("Scopes", 6, "First");
        SetTraceLevel("Scopes", 6);
        const TraceAlwaysScoper on("Scopes", 6, "Second");
        SetTraceLevel("Scopes", 0);
    }
    SetTraceSink({});
    EXPECT_THAT(traced, testing::ElementsAre("Second: Start\r\n", "Second: End\r\n"));
}

TEST(Trace, EveryThreadSeesAChangeOnItsNextCall) {
    constexpr int kThreads = 4;
    constexpr int kRounds = 2000;
    static constinit TraceSite site;
    std::barrier step(kThreads + 1);
    std::atomic<int> wrong{0};
    std::vector<std::jthread> threads;
    for (int i = 0; i < kThreads; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < kRounds; ++round) {
                site.IsEnabled("Levels", 3); // may meet the change half-way
                step.arrive_and_wait();
                wrong += site.IsEnabled("Levels", 3) != (round % 2 == 0);
                step.arrive_and_wait();
            }
        });
    for (int round = 0; round < kRounds; ++round) {
        SetTraceLevel("Levels", round % 2 == 0 ? 3 : 2);
        step.arrive_and_wait();
        step.arrive_and_wait();
    }
    threads.clear();
    SetTraceLevel("Levels", 0);
    EXPECT_EQ(wrong, 0);
}

} // namespace
