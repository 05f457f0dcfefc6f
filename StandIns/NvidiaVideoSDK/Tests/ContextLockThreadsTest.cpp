#include "NvidiaVideoSDK/Machine.h"
#include "NvidiaVideoSDK/nvcuvid.h"

#include <Calls/Calls.h>
#include <Dravik/Device.h>
#include <TestFilms/VideoSamples.h>

#include <gmock/gmock.h>

#include <thread>

namespace {

// What a decoder of these samples has to know.
constexpr CUVIDDECODECREATEINFO kDecoder{.ulWidth = 64,
                                         .ulHeight = 48,
                                         .ulNumDecodeSurfaces = 2,
                                         .CodecType = cudaVideoCodec_H264,
                                         .ChromaFormat = cudaVideoChromaFormat_420,
                                         .display_area = {0, 0, 64, 48},
                                         .ulTargetWidth = 64,
                                         .ulTargetHeight = 48,
                                         .ulNumOutputSurfaces = 1};

struct ContextLock : testing::Test {
    ContextLock() {
        const auto card = Dravik::Detail::GetPrimaryDevice(Dravik::DeviceFramework::CUDA);
        EXPECT_EQ(cuvidCtxLockCreate(&lock, card->GetHandles().cudaContext.get()), CUDA_SUCCESS);
    }
    ~ContextLock() override {
        cuvidCtxLockDestroy(lock);
        EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
    }

    NvidiaVideoSDK::Machine machine;
    CUvideoctxlock lock = nullptr;
};

} // namespace

TEST_F(ContextLock, GivesItsDecodersTheirContext) {
    CUVIDDECODECREATEINFO info = kDecoder;
    CUvideodecoder decoder = nullptr;
    EXPECT_EQ(cuvidCreateDecoder(&decoder, &info), CUDA_ERROR_INVALID_CONTEXT);
    info.vidLock = lock;
    ASSERT_EQ(cuvidCreateDecoder(&decoder, &info), CUDA_SUCCESS);

    const auto film = TestFilms::MakeVideoSamples({.width = 64, .height = 48}, 1);
    const std::vector<uint8_t>& sample = film.samples[0].data;
    CUVIDPICPARAMS picture{.pBitstreamData = sample.data(),
                           .nBitstreamDataLen = uint32_t(sample.size())};
    EXPECT_EQ(cuvidDecodePicture(decoder, &picture), CUDA_SUCCESS);

    CUVIDPROCPARAMS parameters{.progressive_frame = 1};
    uint64_t address = 0;
    uint32_t pitch = 0, shortAddress = 0;
    EXPECT_EQ(cuvidMapVideoFrame64(decoder, 0, &address, &pitch, &parameters), CUDA_SUCCESS);
    EXPECT_EQ(cuvidUnmapVideoFrame64(decoder, address), CUDA_SUCCESS);
    // This machine's memory lies beyond 32 bits. The one surface is free again afterwards.
    EXPECT_NE(cuvidMapVideoFrame(decoder, 0, &shortAddress, &pitch, &parameters), CUDA_SUCCESS);
    EXPECT_EQ(cuvidMapVideoFrame64(decoder, 0, &address, &pitch, &parameters), CUDA_SUCCESS);
    EXPECT_EQ(cuvidDestroyDecoder(decoder), CUDA_SUCCESS);
}

TEST_F(ContextLock, IsForOneThreadAtATime) {
    EXPECT_FALSE(CUDA::HasCurrentContext());
    EXPECT_EQ(cuvidCtxLock(lock, 0), CUDA_SUCCESS);
    EXPECT_TRUE(CUDA::HasCurrentContext());
    bool isOurs = true;
    std::jthread other([&] {
        EXPECT_EQ(cuvidCtxLock(lock, 0), CUDA_SUCCESS);
        EXPECT_FALSE(isOurs);
        EXPECT_EQ(cuvidCtxUnlock(lock, 0), CUDA_SUCCESS);
    });
    isOurs = false;
    EXPECT_EQ(cuvidCtxUnlock(lock, 0), CUDA_SUCCESS);
    EXPECT_FALSE(CUDA::HasCurrentContext());
}
