#include "quoncore/timer.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

using namespace quoncore::utility;
using namespace std::chrono_literals;

TEST(Timer, AddsUpTheTimesBetweenStartAndStop) {
    Timer timer;
    std::this_thread::sleep_for(5ms);
    EXPECT_EQ(timer.ElapsedMilliseconds(), 0);
    const int64_t before =
        HighPrecisionTime::ConvertToNanos(HighPrecisionTime::GetCurrentTimeStamp());
    for (int round = 0; round < 2; ++round) {
        timer.Start();
        std::this_thread::sleep_for(5ms);
        timer.Start(); // goes on
        EXPECT_GE(timer.ElapsedMilliseconds(), 5 * (round + 1));
        timer.Stop();
    }
    const double elapsed = timer.ElapsedMilliseconds();
    const int64_t after =
        HighPrecisionTime::ConvertToNanos(HighPrecisionTime::GetCurrentTimeStamp());
    EXPECT_GE(elapsed, 10);
    EXPECT_LE(elapsed, double(after - before) / 1e6);
    std::this_thread::sleep_for(1ms);
    EXPECT_EQ(timer.ElapsedMilliseconds(), elapsed);
    timer.Reset();
    EXPECT_EQ(timer.ElapsedMilliseconds(), 0);
}

} // namespace
