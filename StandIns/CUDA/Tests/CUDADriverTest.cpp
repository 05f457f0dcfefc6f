#include "CUDA/Driver.h"

#include <Calls/Calls.h>
#include <Dravik/SoftwareDevice.h>

#include <gtest/gtest.h>

#include <numeric>
#include <thread>
#include <vector>

namespace {

struct CUDADriver : testing::Test {
    ~CUDADriver() override { card->Unregister(); }

    std::shared_ptr<Dravik::SoftwareDevice> card = Dravik::SoftwareDevice::Register(
        {.vendor = Dravik::DeviceVendor::NVIDIA, .computeCapability = 8.9});
};

} // namespace

TEST_F(CUDADriver, OneCardWithTheDevicesCapability) {
    int count = 0, major = 0, minor = 0;
    CUdevice device = -1;
    EXPECT_EQ(cuInit(0), CUDA_SUCCESS);
    EXPECT_EQ(cuDeviceGetCount(&count), CUDA_SUCCESS);
    EXPECT_EQ(cuDeviceGet(&device, 1), CUDA_ERROR_INVALID_DEVICE);
    EXPECT_EQ(cuDeviceGet(&device, 0), CUDA_SUCCESS);
    EXPECT_EQ(cuDeviceComputeCapability(&major, &minor, device), CUDA_SUCCESS);
    EXPECT_EQ(std::tuple(count, major, minor), std::tuple(1, 8, 9));
    card->Unregister();
    EXPECT_EQ(cuInit(0), CUDA_ERROR_NO_DEVICE);
}

TEST_F(CUDADriver, MemoryBelongsToTheThreadsCurrentContext) {
    CUdeviceptr address = 0;
    size_t pitch = 0;
    EXPECT_EQ(cuMemAllocPitch_v2(&address, &pitch, 100, 3, 16), CUDA_ERROR_INVALID_CONTEXT);
    CUcontext outer = nullptr, inner = nullptr, popped = nullptr;
    ASSERT_EQ(cuCtxCreate_v2(&outer, 0, 0), CUDA_SUCCESS);
    ASSERT_EQ(cuCtxCreate_v2(&inner, 0, 0), CUDA_SUCCESS);
    ASSERT_EQ(cuMemAllocPitch_v2(&address, &pitch, 513, 3, 16), CUDA_SUCCESS);
    EXPECT_EQ(pitch, 1024u);
    std::thread([] { EXPECT_EQ(cuCtxSynchronize(), CUDA_ERROR_INVALID_CONTEXT); }).join();

    EXPECT_EQ(cuCtxDestroy_v2(inner), CUDA_SUCCESS);
    EXPECT_EQ(Calls::AliveCount("CUDA memory"), 0);
    EXPECT_EQ(cuCtxPushCurrent_v2(inner), CUDA_ERROR_INVALID_CONTEXT);
    EXPECT_EQ(cuCtxPopCurrent_v2(&popped), CUDA_SUCCESS);
    EXPECT_EQ(popped, outer);
    EXPECT_EQ(cuCtxPopCurrent_v2(nullptr), CUDA_ERROR_INVALID_CONTEXT);
    EXPECT_EQ(cuCtxDestroy_v2(outer), CUDA_SUCCESS);
    EXPECT_TRUE(Calls::AliveCounts().empty());
}

TEST_F(CUDADriver, AThreadsStackIsFullAtSomeTime) {
    CUcontext context = nullptr;
    ASSERT_EQ(cuCtxCreate_v2(&context, 0, 0), CUDA_SUCCESS);
    int count = 1;
    while (count < 1000 && cuCtxPushCurrent_v2(context) == CUDA_SUCCESS)
        ++count;
    EXPECT_EQ(count, 64);
    CUcontext another = nullptr;
    EXPECT_EQ(cuCtxCreate_v2(&another, 0, 0), CUDA_ERROR_OUT_OF_MEMORY);
    EXPECT_EQ(Calls::AliveCount("CUDA context"), 1);
    for (; count > 1; --count)
        EXPECT_EQ(cuCtxPopCurrent_v2(nullptr), CUDA_SUCCESS);
    EXPECT_EQ(cuCtxDestroy_v2(context), CUDA_SUCCESS);
}

TEST_F(CUDADriver, CopiesTheRowsAlone) {
    CUcontext context = nullptr;
    ASSERT_EQ(cuCtxCreate_v2(&context, 0, 0), CUDA_SUCCESS);
    CUdeviceptr address = 0;
    size_t pitch = 0;
    ASSERT_EQ(cuMemAllocPitch_v2(&address, &pitch, 5, 4, 16), CUDA_SUCCESS);
    std::vector<uint8_t> source(7 * 4), target(6 * 4, 99);
    std::iota(source.begin(), source.end(), uint8_t(0));
    CUDA_MEMCPY2D copy{.srcMemoryType = CU_MEMORYTYPE_HOST,
                       .srcHost = source.data(),
                       .srcPitch = 7,
                       .dstMemoryType = CU_MEMORYTYPE_DEVICE,
                       .dstDevice = address,
                       .dstPitch = pitch,
                       .WidthInBytes = 5,
                       .Height = 4};
    EXPECT_EQ(cuMemcpy2D_v2(&copy), CUDA_SUCCESS);
    copy = {.srcMemoryType = CU_MEMORYTYPE_DEVICE,
            .srcDevice = address,
            .srcPitch = pitch,
            .dstMemoryType = CU_MEMORYTYPE_HOST,
            .dstHost = target.data(),
            .dstPitch = 6,
            .WidthInBytes = 5,
            .Height = 4};
    EXPECT_EQ(cuMemcpy2D_v2(&copy), CUDA_SUCCESS);
    for (size_t i = 0; i < target.size(); ++i)
        EXPECT_EQ(target[i], i % 6 == 5 ? 99 : source[i / 6 * 7 + i % 6]);
    copy.dstPitch = 4;
    EXPECT_EQ(cuMemcpy2D_v2(&copy), CUDA_ERROR_INVALID_VALUE);
    cuCtxDestroy_v2(context);
}
