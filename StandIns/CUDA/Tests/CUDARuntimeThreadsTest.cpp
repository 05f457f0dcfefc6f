#include "CUDA/Runtime.h"

#include <Calls/Calls.h>

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <thread>

// Enough bytes that the host is faster than the stream.
constexpr size_t kBytes = size_t(1) << 26;

TEST(CUDARuntime, StreamsWorkBesideTheCaller) {
    void *source = nullptr, *target = nullptr;
    ASSERT_EQ(cudaHostAlloc(&source, kBytes, 0), cudaSuccess);
    ASSERT_EQ(cudaHostAlloc(&target, kBytes, 0), cudaSuccess);
    std::memset(source, 7, kBytes);
    cudaStream_t stream = nullptr;
    cudaEvent_t event = nullptr;
    ASSERT_EQ(cudaStreamCreate(&stream), cudaSuccess);
    ASSERT_EQ(cudaEventCreateWithFlags(&event, cudaEventDisableTiming), cudaSuccess);
    EXPECT_EQ(cudaEventQuery(event), cudaSuccess);

    EXPECT_EQ(cudaMemcpyAsync(target, source, kBytes, cudaMemcpyDeviceToHost, stream), cudaSuccess);
    EXPECT_EQ(cudaEventRecord(event, stream), cudaSuccess);
    EXPECT_EQ(cudaEventQuery(event), cudaErrorNotReady);
    EXPECT_EQ(cudaEventSynchronize(event), cudaSuccess);
    EXPECT_EQ(cudaEventQuery(event), cudaSuccess);
    EXPECT_EQ(std::memcmp(target, source, kBytes), 0);

    // Both may go while the stream still works.
    cudaMemcpyAsync(target, source, kBytes, cudaMemcpyDeviceToHost, stream);
    cudaEventRecord(event, stream);
    EXPECT_EQ(cudaEventDestroy(event), cudaSuccess);
    EXPECT_EQ(cudaStreamDestroy(stream), cudaSuccess);
    EXPECT_EQ(cudaFreeHost(source), cudaSuccess);
    EXPECT_EQ(cudaFreeHost(source), cudaErrorInvalidValue);
    EXPECT_EQ(cudaFreeHost(target), cudaSuccess);
    EXPECT_TRUE(Calls::AliveCounts().empty());
}

TEST(CUDARuntime, StreamsCallFunctionsInTheirTurn) {
    cudaStream_t stream = nullptr;
    ASSERT_EQ(cudaStreamCreate(&stream), cudaSuccess);
    struct Data {
        std::atomic<bool> mayGoOn{false};
        std::thread::id thread;
        uint32_t source = 5, target = 0;
        uint32_t seen = 0;
    } data;
    const auto hold = [](void* held) { static_cast<Data*>(held)->mayGoOn.wait(false); };
    EXPECT_EQ(cudaLaunchHostFunc(stream, hold, &data), cudaSuccess);
    EXPECT_EQ(cudaMemcpyAsync(&data.target, &data.source, 4, cudaMemcpyHostToDevice, stream),
              cudaSuccess);
    const auto look = [](void* at) {
        auto& looked = *static_cast<Data*>(at);
        looked.seen = looked.target;
        looked.thread = std::this_thread::get_id();
    };
    EXPECT_EQ(cudaLaunchHostFunc(stream, look, &data), cudaSuccess);
    EXPECT_EQ(cudaLaunchHostFunc(stream, nullptr, &data), cudaErrorInvalidValue);
    EXPECT_EQ(data.target, 0u);
    data.mayGoOn = true;
    data.mayGoOn.notify_one();
    EXPECT_EQ(cudaStreamSynchronize(stream), cudaSuccess);
    EXPECT_EQ(data.seen, 5u);
    EXPECT_NE(data.thread, std::this_thread::get_id());
    EXPECT_EQ(cudaStreamDestroy(stream), cudaSuccess);
}
