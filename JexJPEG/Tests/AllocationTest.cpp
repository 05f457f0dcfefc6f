#include "Core/Allocation.h"
#include "Core/Exceptions.h"
#include "Core/Initialize.h"
#include "MallocHooks.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <map>

namespace JexJPEG::Impl {
namespace {

// Notes every block with its kind.
struct Ledger {
    std::map<void*, uint32_t> blocks;
    bool isEmptyHanded = false;

    JexJPEGAllocatorHooks Hooks() { return {this, Allocate, Free}; }

    static void* Allocate(void* context, uint64_t size, uint32_t kind) {
        Ledger& self = *static_cast<Ledger*>(context);
        if (self.isEmptyHanded)
            return nullptr;
        void* block = malloc(size);
        self.blocks[block] = kind;
        return block;
    }
    static void Free(void* context, void* block, uint32_t kind) {
        Ledger& self = *static_cast<Ledger*>(context);
        ASSERT_TRUE(self.blocks.contains(block));
        EXPECT_EQ(self.blocks[block], kind);
        self.blocks.erase(block);
        free(block);
    }
};

class Allocation : public testing::Test {
protected:
    Allocation() {
        TerminateLibrary();
        InitializeLibrary(mLedger.Hooks());
    }
    ~Allocation() override {
        EXPECT_TRUE(mLedger.blocks.empty());
        TerminateLibrary();
        InitializeLibrary(kMallocHooks);
    }

    Ledger mLedger;
};

template<class Action>
void ExpectNoMemory(Action action) {
    try {
        action();
        ADD_FAILURE() << "nothing thrown";
    } catch (const Exception& exception) {
        EXPECT_EQ(exception.Code(), eJexJPEGErrorInsufficientMemory);
        EXPECT_STREQ(exception.what(), "eJexJPEGErrorInsufficientMemory");
    }
}

TEST_F(Allocation, FirstHooksStayUntilTermination) {
    Ledger other;
    InitializeLibrary(other.Hooks());
    FreeMemory(AllocateMemory(10, kDataMemory));
    void* block = AllocateMemory(10, kDataMemory);
    EXPECT_EQ(mLedger.blocks.size(), 1u);
    FreeMemory(block);

    TerminateLibrary();
    block = AllocateMemory(10, kDataMemory); // what exists goes on working
    FreeMemory(block);
    InitializeLibrary(other.Hooks());
    block = AllocateMemory(10, kDataMemory);
    EXPECT_EQ(other.blocks.size(), 1u);
    FreeMemory(block);
    TerminateLibrary();
    InitializeLibrary(mLedger.Hooks());
}

TEST_F(Allocation, ReallocationKeepsTheSmallerSize) {
    char* block = static_cast<char*>(ReallocateMemory(nullptr, 0, 100));
    std::fill_n(block, 100, 'x');
    block = static_cast<char*>(ReallocateMemory(block, 100, 40));
    EXPECT_EQ(std::string(block, 40), std::string(40, 'x'));
    EXPECT_EQ(mLedger.blocks.size(), 1u);

    mLedger.isEmptyHanded = true;
    ExpectNoMemory([&] { ReallocateMemory(block, 40, 80); });
    EXPECT_EQ(block[39], 'x');
    FreeMemory(block);
}

struct PlainObject : JPEGAllocator {
    int value = 1;
};
struct alignas(64) AlignedObject : JPEGAllocator {
    int value = 1;
};
struct FailingObject : JPEGAllocator {
    FailingObject() { ThrowInvalidArgument(); }
};

TEST_F(Allocation, ObjectsLiveInObjectMemory) {
    const std::unique_ptr<JPEGAllocator> plain = std::make_unique<PlainObject>();
    const std::unique_ptr<JPEGAllocator> aligned = std::make_unique<AlignedObject>();
    EXPECT_EQ(reinterpret_cast<uintptr_t>(aligned.get()) % 64, 0u);
    ASSERT_EQ(mLedger.blocks.size(), 2u);
    EXPECT_EQ(mLedger.blocks.begin()->second, kObjectMemory);

    EXPECT_THROW(std::make_unique<FailingObject>(), Exception);
    EXPECT_EQ(mLedger.blocks.size(), 2u);
    mLedger.isEmptyHanded = true;
    ExpectNoMemory([] { std::make_unique<PlainObject>(); });
    ExpectNoMemory([] { std::make_unique<AlignedObject>(); });
}

TEST_F(Allocation, ArraysAreZeroedAndAligned) {
    for (const size_t size : {0u, 1u, 1000u}) {
        const DataArray<int16_t> array(size);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(array.data()) % 64, 0u);
        EXPECT_EQ(std::count(array.data(), array.data() + size, 0), int64_t(size));
    }
    ExpectNoMemory([] { DataArray<int64_t>(UINT64_MAX / 8); });
}

} // namespace
} // namespace JexJPEG::Impl
