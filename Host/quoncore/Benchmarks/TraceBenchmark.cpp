// What a trace call costs that is off, beside the plain loads it can't do without.
#include "quoncore/debug.h"

#include <SpeedRatio.h>

#include <cstdlib>

int main() {
    constexpr int kCalls = 100000;
    PrintSpeedHeader("trace is off", "two loads");
    PrintSpeedRatio(
        "100000 calls",
        [] {
            for (int call = 0; call < kCalls; ++call) {
                QUON_TRACE(5, "Benchmark", "never composed " << call);
                KeepMemory();
            }
        },
        [] {
            static constinit std::atomic<uint64_t> first{2}, second{2};
            for (int call = 0; call < kCalls; ++call) {
                if (first.load(std::memory_order_acquire) != second.load(std::memory_order_relaxed))
                    std::abort();
                KeepMemory();
            }
        });
}
