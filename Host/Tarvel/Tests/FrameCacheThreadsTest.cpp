/*
 * Checks the frame cache that belongs to a device: which frames leave when the limit is reached,
 * what happens when the device is unregistered, and whether several threads can use it at once.
 * The fixture sets a limit of three small frames, so a fourth forces one out.
 */
#include "Tarvel/FrameCache.h"

#include "Dravik/SoftwareDevice.h"
#include "Tarvel/GPUFrames.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

using namespace quonmediatypes;
using namespace Tarvel;
using quoncore::utility::Guid;

namespace {

// 4 by 4 pixels of four 4-byte floats, 256 bytes in all.
constexpr size_t kFrameBytes = 16 * 4 * 4;

struct FrameCaches : testing::Test {
    FrameCaches() { cache->SetLimit(3 * kFrameBytes); }
    // Some tests have unregistered the device by then, so a second call has to do no harm.
    ~FrameCaches() override { device->Unregister(); }

    // One frame with one of the names.
    VideoFrameRef Add(size_t name) {
        VideoFrameRef frame;
        CreateGPUVideoFrame(frame, device, kPixelFormat_GPU32f, 4, 4, {}, FieldType::Progressive,
                            {}, {}, 0, 0, 0, nullptr, {}, false);
        cache->CacheFrame(names[name], frame, {});
        return frame;
    }
    // Looking a frame up counts as a use and makes it the newest, so the order of these checks
    // matters.
    bool Holds(size_t name) { return bool(cache->FindFrame(names[name])); }

    std::shared_ptr<Dravik::SoftwareDevice> device =
        Dravik::SoftwareDevice::Register({.memorySize = uint64_t(8) << 30});
    // Has to be declared after the device, from which it is initialised.
    std::shared_ptr<FrameCache> cache = GetDeviceFrameCache(device);
    std::array<Guid, 5> names{Guid::CreateUnique(), Guid::CreateUnique(), Guid::CreateUnique(),
                              Guid::CreateUnique(), Guid::CreateUnique()};
};

TEST_F(FrameCaches, LetTheOldestUseGo) {
    EXPECT_EQ(GetDeviceFrameCache(device), cache);
    EXPECT_EQ(GetDeviceFrameCache(nullptr), nullptr);
    EXPECT_EQ(FrameCache(device).GetLimit(), uint64_t(2) << 30);
    const VideoFrameRef first = Add(0);
    Add(1);
    Add(2);
    // This lookup makes frame 1 the oldest, so adding frame 3 drops it and not frame 0.
    EXPECT_EQ(cache->FindFrame(names[0]), first);
    Add(3);
    EXPECT_TRUE(Holds(0));
    EXPECT_FALSE(Holds(1));
    EXPECT_EQ(cache->GetUsedBytes(), 3 * kFrameBytes);

    EXPECT_NE(Add(0), first); // in place of the one before
    EXPECT_EQ(cache->GetUsedBytes(), 3 * kFrameBytes);
    // A lower limit takes effect at once: frames 2 and 3 leave, and frame 0 stays as the newest.
    cache->SetLimit(kFrameBytes);
    EXPECT_TRUE(Holds(0));
    EXPECT_EQ(cache->GetUsedBytes(), kFrameBytes);
    // One byte too little for a single frame, so the one added next is not kept either.
    cache->SetLimit(kFrameBytes - 1);
    Add(1);
    EXPECT_EQ(cache->GetUsedBytes(), 0u);
}

TEST_F(FrameCaches, LetTheirDeviceGo) {
    Add(0);
    const std::weak_ptr<Dravik::Device> watch = device;
    device->Unregister();
    EXPECT_EQ(cache->GetUsedBytes(), 0u);
    Add(1); // it is shutting down
    EXPECT_EQ(cache->GetUsedBytes(), 0u);
    // Replacing the pointer drops the test's last reference to the old device. The cache is still
    // held here and must not keep that device alive.
    device = Dravik::SoftwareDevice::Register({});
    EXPECT_TRUE(watch.expired());
    EXPECT_NE(GetDeviceFrameCache(device), cache);
    EXPECT_EQ(GetDeviceFrameCache(device)->GetLimit(), uint64_t(256) << 20);
}

TEST_F(FrameCaches, ServeSeveralThreads) {
    std::vector<std::jthread> threads;
    // Four names compete for room for three frames, so the threads keep pushing out each other's
    // frames while they look them up.
    for (size_t i = 0; i < 4; ++i)
        threads.emplace_back([&, i] {
            for (int turn = 0; turn < 300; ++turn) {
                Add(i);
                Holds((i + 1) % 4);
            }
        });
    // The threads may still be adding frames at this point, and those must not stay in the cache.
    device->Unregister();
    // Destroying the threads joins them, and only then is the count final.
    threads.clear();
    EXPECT_EQ(cache->GetUsedBytes(), 0u);
}

} // namespace
