#include "Calls/Calls.h"

#include <gmock/gmock.h>
#include <thread>
#include <vector>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

namespace {

constexpr int64_t kBroken = -2, kBusy = 25, kDone = 0;

int64_t Submit() {
    return Calls::Enter("Submit", kBroken).value_or(kDone);
}

std::vector<int64_t> Submit(int times) {
    std::vector<int64_t> answers;
    for (int call = 0; call < times; ++call)
        answers.push_back(Submit());
    return answers;
}

class CallsTest : public testing::Test {
protected:
    void TearDown() override { Calls::Reset(); }
};

TEST_F(CallsTest, RunsFailCountedFromTheirPlan) {
    EXPECT_EQ(Submit(), kDone);
    Calls::Fail("Submit", {.call = 2});
    Calls::Fail("Submit", {.call = 4, .count = 2}, kBusy);
    Calls::Fail("Submit", {.call = 5, .count = Calls::kEvery}, 7);
    Calls::Fail("Other", {.count = Calls::kEvery});
    EXPECT_THAT(Submit(7), ElementsAre(kDone, kBroken, kDone, kBusy, kBusy, 7, 7));
    EXPECT_THAT(Calls::CallCounts(), ElementsAre(Pair("Submit", 8)));

    Calls::Reset();
    EXPECT_EQ(Calls::CallCount("Submit"), 0);
    EXPECT_EQ(Submit(), kDone);
}

TEST_F(CallsTest, DelayedCallsStillWork) {
    using namespace std::chrono_literals;
    Calls::Delay("Submit", {.call = 2}, 30ms);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_THAT(Submit(2), ElementsAre(kDone, kDone));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 30ms);
}

TEST_F(CallsTest, CopiesAndMovedObjectsAreAlive) {
    struct Surface {
        Calls::Alive alive{"surface"};
    };
    {
        std::vector<Surface> surfaces(3);
        surfaces.push_back(surfaces[0]);
        surfaces.erase(surfaces.begin());
        Calls::Reset();
        EXPECT_EQ(Calls::AliveCount("surface"), 3);
        EXPECT_THAT(Calls::AliveCounts(), ElementsAre(Pair("surface", 3)));
    }
    EXPECT_THAT(Calls::AliveCounts(), IsEmpty());
}

TEST_F(CallsTest, ThreadsShareOneCount) {
    constexpr int kThreads = 4, kCalls = 1000, kFailures = 300;
    Calls::Fail("Submit", {.call = 1000, .count = kFailures});
    std::atomic<int> failures = 0;
    {
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < kThreads; ++thread)
            threads.emplace_back([&] {
                for (int call = 0; call < kCalls; ++call) {
                    const Calls::Alive alive("call");
                    failures += Submit() == kBroken;
                }
            });
    }
    EXPECT_EQ(failures, kFailures);
    EXPECT_EQ(Calls::CallCount("Submit"), kThreads * kCalls);
    EXPECT_EQ(Calls::AliveCount("call"), 0);
}

} // namespace
