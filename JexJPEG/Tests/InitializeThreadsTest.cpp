#include "Core/Allocation.h"
#include "MallocHooks.h"

#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace JexJPEG::Impl {
namespace {

// Hosts initialise and terminate around every frame, while others decode.
TEST(Initialize, GoesOnBesideAllocations) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 500; ++round) {
                InitializeLibrary(kMallocHooks);
                const DataArray<uint8_t> block(100);
                EXPECT_EQ(block[99], 0);
                TerminateLibrary();
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
}

} // namespace
} // namespace JexJPEG::Impl
