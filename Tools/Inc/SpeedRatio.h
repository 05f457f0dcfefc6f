// How many times as fast one piece of work is as another. Both take turns, so that a busy machine
// slows both, and the best turn of each counts.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>

using BenchmarkWork = std::function<void()>;

// Keeps the compiler from leaving out what the work has written there.
inline void KeepMemory(const void* data = nullptr) {
    asm volatile("" : : "g"(data) : "memory");
}

class Turns {
public:
    explicit Turns(BenchmarkWork work) : mWork(std::move(work)) {
        // So many calls that the clock's own steps don't matter.
        while (Take() < kShortestTurn)
            mCalls *= 2;
    }

    void Run() { mBest = std::min(mBest, Take() / mCalls); }
    double Microseconds() const { return mBest; }

private:
    static constexpr double kShortestTurn = 5000; // microseconds

    double Take() const {
        const auto start = std::chrono::steady_clock::now();
        for (int call = 0; call < mCalls; ++call)
            mWork();
        const std::chrono::duration<double, std::micro> time =
            std::chrono::steady_clock::now() - start;
        return time.count();
    }

    BenchmarkWork mWork;
    int mCalls = 1;
    double mBest = 1e12;
};

inline void PrintSpeedHeader(const char* ours, const char* peer) {
    std::printf("%-36s %14s %14s   times as fast\n", "", ours, peer);
}

inline void PrintSpeedRatio(const char* name, const BenchmarkWork& ours,
                            const BenchmarkWork& peer) {
    constexpr int kTurns = 15;
    Turns first(ours), second(peer);
    for (int turn = 0; turn < kTurns; ++turn) {
        first.Run();
        second.Run();
    }
    std::printf("%-36s %11.3f us %11.3f us   x %.2f\n", name, first.Microseconds(),
                second.Microseconds(), second.Microseconds() / first.Microseconds());
    std::fflush(stdout);
}
