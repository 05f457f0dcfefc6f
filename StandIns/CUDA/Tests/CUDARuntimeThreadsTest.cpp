#include "CUDA/Runtime.h"

#include <Calls/Calls.h>

#include <gtest/gtest.h>

#include <cstring>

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
