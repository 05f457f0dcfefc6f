#include "quoncore/allocator.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <fstream>
#include <limits>
#include <thread>
#include <vector>

namespace {

using quoncore::allocator::RecycledMemory;

TEST(RecycledMemory, IsAlignedAndOwned) {
    for (const size_t size : {size_t(1), size_t(65), size_t(100'000), size_t(1920 * 1080 * 8)}) {
        const auto memory = RecycledMemory::Create(size);
        ASSERT_NE(memory->Data(), nullptr);
        EXPECT_EQ(memory->Size(), size);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(memory->Data()) % RecycledMemory::kAlignment, 0u);
        std::memset(memory->Data(), 0xAB, size);
    }
    const auto empty = RecycledMemory::Create(0);
    EXPECT_EQ(empty->Data(), nullptr);
    EXPECT_TRUE(empty->Allocate(10));
    EXPECT_FALSE(empty->Allocate(std::numeric_limits<size_t>::max() - 3));
    EXPECT_EQ(empty->Data(), nullptr);
    EXPECT_EQ(empty->Size(), 0u);
}

TEST(RecycledMemory, LivingBuffersNeverShareABlock) {
    std::vector<std::jthread> threads;
    std::atomic<int> damaged{0};
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            for (int round = 0; round < 300; ++round) {
                const auto memory = RecycledMemory::Create(size_t(100'000 + round * 37));
                std::memset(memory->Data(), thread, memory->Size());
                std::this_thread::yield();
                for (size_t i = 0; i < memory->Size(); i += 4999)
                    damaged += memory->Data()[i] != std::byte(thread);
            }
        });
    threads.clear();
    EXPECT_EQ(damaged, 0);
}

TEST(RecycledMemory, KeepsTheLatestFreedBlocksWithinABound) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "nothing is kept under AddressSanitizer";
#endif
    constexpr size_t kMiB = 1 << 20;
    const auto measureAddressSpace = [] {
        size_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        return pages * 4096;
    };
    const size_t before = measureAddressSpace();
    {
        std::vector<std::shared_ptr<RecycledMemory>> pictures;
        for (int i = 0; i < 8; ++i)
            pictures.push_back(RecycledMemory::Create(40 * kMiB));
    }
    EXPECT_LE(measureAddressSpace(), before + 260 * kMiB);

    // Pictures of a new size are recycled too: a block from the system would be clear.
    auto picture = RecycledMemory::Create(48 * kMiB);
    picture->Data()[0] = std::byte(7);
    picture.reset();
    picture = RecycledMemory::Create(48 * kMiB);
    EXPECT_EQ(picture->Data()[0], std::byte(7));
}

TEST(RecycledMemory, AWindowKeepsItsOwnerAliveAndTravelsAsAContext) {
    auto whole = std::make_shared<std::vector<std::byte>>(100, std::byte(7));
    const std::weak_ptr<void> watched = whole;
    auto window = std::make_shared<RecycledMemory>();
    window->AttachToExternalBuffer(whole->data() + 90, 10, whole);
    whole.reset();
    EXPECT_EQ(window->Data()[9], std::byte(7));
    const std::shared_ptr<quoncore::utility::detail::SharedAsVirtualBase> context = window;
    EXPECT_EQ(std::dynamic_pointer_cast<RecycledMemory>(context), window);
    EXPECT_EQ(window->SharedAs<RecycledMemory>(), window);
    window->Allocate(5);
    EXPECT_TRUE(watched.expired());
    EXPECT_THROW(RecycledMemory().SharedAs<RecycledMemory>(), std::bad_weak_ptr);
}

} // namespace
