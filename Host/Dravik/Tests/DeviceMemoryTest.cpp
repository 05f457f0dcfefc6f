#include "Dravik/DeviceMemory.h"
#include "Dravik/KernelArguments.h"
#include "Dravik/SoftwareDevice.h"
#include "Dravik/Texture.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace Dravik;
using quoncore::utility::Guid;

namespace {

constexpr int32_t kTableType = 2;

struct DeviceMemory : testing::Test {
    ~DeviceMemory() override { device->Unregister(); }

    std::shared_ptr<void> LoadTable(const Guid& guid, size_t size = 16) {
        std::shared_ptr<void> memory;
        const auto fill = [&](void* address, size_t bytes) {
            std::memset(address, ++fills, bytes);
        };
        const auto allocate = [](const std::shared_ptr<Device>& on, size_t bytes) {
            return AllocateDeviceMemory(on, bytes);
        };
        answer = LoadDeviceMemory(device, fill, memory, size, kTableType, guid, allocate);
        return memory;
    }

    std::shared_ptr<SoftwareDevice> device = SoftwareDevice::Register({});
    int fills = 0;
    int32_t answer = 0;
};

TEST_F(DeviceMemory, IsCountedAndMayBeRefused) {
    auto memory = AllocateDeviceMemory(device, 100);
    EXPECT_TRUE(memory);
    EXPECT_EQ(device->GetAllocatedMemory(), 100u);
    memory = nullptr;
    EXPECT_EQ(device->GetAllocatedMemory(), 0u);
    EXPECT_FALSE(AllocateDeviceMemory(device, 0));
    EXPECT_FALSE(AllocateDeviceMemory(nullptr, 100));
    device->Fail(DeviceCall::Allocate);
    EXPECT_FALSE(AllocateDeviceMemory(device, 100));
    EXPECT_TRUE(AllocateDeviceMemory(device, 100));
}

TEST_F(DeviceMemory, KeepsTheLastTable) {
    const Guid first = Guid::CreateUnique(), second = Guid::CreateUnique();
    const auto memory = LoadTable(first);
    EXPECT_EQ(LoadTable(first), memory);
    EXPECT_EQ(fills, 1);
    EXPECT_NE(LoadTable(first, 32), memory); // of another size
    EXPECT_NE(LoadTable(second), memory);
    EXPECT_EQ(device->GetAllocatedMemory(), 32u); // the last one, and the one held here
    EXPECT_EQ(*static_cast<const char*>(memory.get()), 1);

    LoadTable({});
    LoadTable({});
    EXPECT_EQ(fills, 5);
    LoadTable(second);
    EXPECT_EQ(fills, 5);

    device->Fail(DeviceCall::Allocate);
    EXPECT_FALSE(LoadTable(first));
    EXPECT_EQ(answer, int32_t(0xa00f0006));
    EXPECT_EQ(fills, 5);
}

TEST_F(DeviceMemory, IsMappedForTheProcessor) {
    ScopedRecordedHostMemory memory(device, 64);
    EXPECT_TRUE(memory.GetDeviceAddress());
    EXPECT_FALSE(memory.GetHostAddress());
    EXPECT_LT(memory.Unmap(), 0);
    EXPECT_EQ(memory.Map(), 0);
    EXPECT_TRUE(memory.GetHostAddress());
    EXPECT_EQ(memory.Unmap(), 0);
    device->Fail(DeviceCall::Map);
    EXPECT_EQ(memory.Map(), int32_t(0xa00f0006));
    device->Fail(DeviceCall::Allocate);
    EXPECT_EQ(ScopedRecordedHostMemory(device, 64).Map(), int32_t(0xa00f0006));
}

TEST_F(DeviceMemory, TexturesAreBoundToWholeRows) {
    const Texture texture = LoadTexture(device, "SonyRaw", "inLUT", 1, 1, 0);
    ASSERT_TRUE(texture);
    EXPECT_FALSE(LoadTexture(device, "SonyRaw", "other", 1, 1, 0));
    const auto memory = AllocateDeviceMemory(device, 16 * 6);
    const auto bind = [&](const Texture& to, size_t rowBytes) {
        return BindTexture(device, to, memory, 0, rowBytes, 3, 2, quonmediatypes::kPixelFormat_BGrx,
                           0);
    };
    EXPECT_LT(KernelArguments().PushTexture(texture), 0); // not yet
    EXPECT_LT(bind(texture, 64), 0);
    EXPECT_LT(bind({}, 48), 0);
    EXPECT_EQ(bind(texture, 48), 0);
    EXPECT_EQ(texture.GetBinding().texelCount, 6u);
    EXPECT_EQ(KernelArguments().PushTexture(texture), 0);
    device->Fail(DeviceCall::BindTexture);
    EXPECT_LT(bind(texture, 48), 0);
}

} // namespace
