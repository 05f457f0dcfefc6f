// What the decoder's queues answer, from outside the library as a codec sees it.
#include "AMF/ComponentNames.h"
#include "AMF/FactoryHelper.h"
#include "AMFRuntime/Installation.h"

#include <Calls/Calls.h>
#include <TestFilms/VideoSamples.h>

#include <gmock/gmock.h>

#include <chrono>
#include <thread>

using namespace amf;
using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

constexpr int kWidth = 96, kHeight = 64;

VideoSamples Film(int bits = 8, int width = kWidth) {
    return MakeVideoSamples({.codec = VideoCodec::HEVC,
                             .width = width,
                             .height = kHeight,
                             .bits = bits,
                             .speed = EncoderSpeed::Ultrafast},
                            30);
}

class DecoderComponent : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(gAMFFactoryHelper.Init(), AMF_OK);
        AMFFactory* const factory = gAMFFactoryHelper.GetFactory();
        ASSERT_EQ(factory->CreateContext(mContext.Receive()), AMF_OK);
        ASSERT_EQ(factory->CreateComponent(mContext.Get(), kHEVCDecoder, mDecoder.Receive()),
                  AMF_OK);
        ASSERT_EQ(mDecoder->Init(AMF_SURFACE_NV12, kWidth, kHeight), AMF_OK);
    }
    void TearDown() override {
        mDecoder = nullptr;
        mContext = nullptr;
        gAMFFactoryHelper.Terminate();
        EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
    }

    AMFResult Submit(const VideoSample& sample, int64_t stamp = 0) {
        AMFRef<AMFBuffer> buffer;
        EXPECT_EQ(mContext->CreateBufferFromHostNative(const_cast<uint8_t*>(sample.data.data()),
                                                       sample.data.size(), buffer.Receive()),
                  AMF_OK);
        buffer->SetPts(stamp);
        return mDecoder->SubmitInput(buffer.Get());
    }

    // Waits while there is nothing yet.
    AMFResult Query(AMFRef<AMFData>& data) {
        AMFResult result = AMF_REPEAT;
        for (int i = 0; i < 10000 && result == AMF_REPEAT; ++i) {
            result = mDecoder->QueryOutput(data.Receive());
            if (result == AMF_REPEAT)
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return result;
    }

    // Until all surfaces are out. How many samples it took.
    size_t Fill(const VideoSamples& film) {
        size_t taken = 0;
        AMFResult result = AMF_OK;
        while (result != AMF_DECODER_NO_FREE_SURFACES) {
            result = Submit(film.samples.at(taken), int64_t(taken) + 1);
            taken += result == AMF_OK;
            if (result == AMF_INPUT_FULL)
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return taken;
    }

    const AMFRuntime::Installation mRuntime;
    AMFRef<AMFContext> mContext;
    AMFRef<AMFComponent> mDecoder;
};

} // namespace

TEST_F(DecoderComponent, QueuesFillUpAndDrain) {
    const VideoSamples film = Film();
    const size_t taken = Fill(film);
    EXPECT_GE(taken, 8u);
    EXPECT_LE(taken, 12u);
    EXPECT_EQ(Calls::AliveCount("AMF surface"), 8);

    EXPECT_EQ(mDecoder->Drain(), AMF_OK);
    EXPECT_EQ(Submit(film.samples[taken]), AMF_INPUT_FULL);
    AMFRef<AMFData> data;
    for (size_t i = 0; i < taken; ++i) {
        ASSERT_EQ(Query(data), AMF_OK) << i;
        EXPECT_EQ(data->GetPts(), int64_t(i) + 1);
    }
    EXPECT_EQ(Query(data), AMF_END_OF_STREAM);
    EXPECT_EQ(mDecoder->QueryOutput(data.Receive()), AMF_REPEAT);
    EXPECT_EQ(Submit(film.samples[taken]), AMF_OK); // which refers to those before the drain
    EXPECT_EQ(Query(data), AMF_OK);
}

TEST_F(DecoderComponent, StreamsThatItWasNotStartedFor) {
    EXPECT_EQ(Submit(Film(10).samples[0]), AMF_NOT_SUPPORTED);
    const VideoSamples larger = Film(8, 2 * kWidth);
    EXPECT_EQ(Submit(larger.samples[0]), AMF_RESOLUTION_CHANGED);
    AMFVariant size;
    EXPECT_EQ(mDecoder->GetProperty(u"CurrentSize", size), AMF_OK);
    EXPECT_EQ(std::get<AMFSize>(size), (AMFSize{2 * kWidth, kHeight}));
    EXPECT_EQ(mDecoder->ReInit(2 * kWidth, kHeight), AMF_OK);
    EXPECT_EQ(Submit(larger.samples[0]), AMF_OK);
    AMFRef<AMFData> data;
    EXPECT_EQ(Query(data), AMF_OK);
}

TEST_F(DecoderComponent, SampleWithoutAPictureIsNamed) {
    const VideoSamples film = Film();
    EXPECT_EQ(Submit(film.samples[5], 7), AMF_OK); // refers to pictures that never came
    AMFRef<AMFData> data;
    EXPECT_EQ(Query(data), AMF_FAILED);
    ASSERT_TRUE(data);
    EXPECT_EQ(data->GetPts(), 7);
    EXPECT_FALSE(data.As<AMFSurface>());
}

TEST_F(DecoderComponent, NewStartDropsWhatIsInside) {
    const VideoSamples film = Film();
    AMFRef<AMFData> held, data;
    ASSERT_EQ(Submit(film.samples[0]), AMF_OK);
    ASSERT_EQ(Query(held), AMF_OK);
    Fill(film);
    EXPECT_EQ(mDecoder->ReInit(kWidth, kHeight), AMF_OK);
    EXPECT_EQ(mDecoder->QueryOutput(data.Receive()), AMF_REPEAT);
    EXPECT_EQ(Calls::AliveCount("AMF surface"), 1);
    EXPECT_EQ(mDecoder->Terminate(), AMF_OK);
    EXPECT_EQ(Submit(film.samples[0]), AMF_WRONG_STATE);

    // A surface outlives its decoder.
    const auto surface = held.As<AMFSurface>();
    mDecoder = nullptr;
    EXPECT_EQ(surface->GetPlaneAt(0)->GetNative(), nullptr); // still the device's
    ASSERT_EQ(surface->Convert(AMF_MEMORY_HOST), AMF_OK);
    EXPECT_NE(surface->GetPlaneAt(1)->GetNative(), nullptr);
    EXPECT_GT(surface->GetPlaneAt(0)->GetHPitch(), kWidth);
    EXPECT_EQ(surface->GetPlaneAt(2), nullptr);
}

TEST_F(DecoderComponent, ACardThatWasAwayNeedsANewContext) {
    const VideoSamples film = Film();
    AMFRef<AMFContext> another;
    AMFRef<AMFData> data;
    AMFFactory* const factory = gAMFFactoryHelper.GetFactory();
    ASSERT_EQ(factory->CreateContext(another.Receive()), AMF_OK);
    {
        const AMFRuntime::DeviceRemoval removal;
        EXPECT_EQ(another->InitDX11(nullptr, kDirectX11_1), AMF_NO_DEVICE);
        EXPECT_EQ(Submit(film.samples[0]), AMF_NO_DEVICE);
    }
    EXPECT_EQ(mDecoder->QueryOutput(data.Receive()), AMF_NO_DEVICE);
    EXPECT_EQ(factory->CreateComponent(mContext.Get(), kHEVCDecoder, mDecoder.Receive()),
              AMF_NO_DEVICE);
    ASSERT_EQ(factory->CreateContext(mContext.Receive()), AMF_OK);
    EXPECT_EQ(mContext->InitDX11(nullptr, kDirectX11_1), AMF_OK);
    ASSERT_EQ(factory->CreateComponent(mContext.Get(), kHEVCDecoder, mDecoder.Receive()), AMF_OK);
    EXPECT_EQ(mDecoder->Init(AMF_SURFACE_NV12, kWidth, kHeight), AMF_OK);
    EXPECT_EQ(Submit(film.samples[0]), AMF_OK);
}

TEST_F(DecoderComponent, HostMemoryThatCannotBeAPicture) {
    uint8_t pixels[48] = {};
    AMFRef<AMFSurface> surface;
    AMFRef<AMFBuffer> buffer;
    const auto create = [&](AMFSurfaceFormat format, int32_t width, int32_t pitch, void* memory) {
        return mContext->CreateSurfaceFromHostNative(format, width, 2, pitch, 2, memory,
                                                     surface.Receive());
    };
    EXPECT_EQ(create(AMF_SURFACE_NV12, 8, 8, pixels), AMF_OK);
    EXPECT_EQ(create(AMF_SURFACE_NV12, 8, 7, pixels), AMF_INVALID_ARGUMENT);
    EXPECT_EQ(create(AMF_SURFACE_P010, 8, 8, pixels), AMF_INVALID_ARGUMENT);
    EXPECT_EQ(create(AMF_SURFACE_NV12, 0, 8, pixels), AMF_INVALID_ARGUMENT);
    EXPECT_EQ(create(AMF_SURFACE_NV12, 8, 8, nullptr), AMF_INVALID_ARGUMENT);
    EXPECT_EQ(create(AMFSurfaceFormat(5), 8, 8, pixels), AMF_INVALID_ARGUMENT);
    EXPECT_FALSE(surface);
    EXPECT_EQ(mContext->CreateBufferFromHostNative(nullptr, 4, buffer.Receive()),
              AMF_INVALID_ARGUMENT);
}

TEST_F(DecoderComponent, LastDiagnosticsCount) {
    gAMFFactoryHelper.GetTrace()->SetGlobalLevel(3);
    gAMFFactoryHelper.GetTrace()->SetGlobalLevel(0);
    gAMFFactoryHelper.GetDebug()->AssertsEnable(true);
    gAMFFactoryHelper.GetTrace()->EnableWriter(u"DebugOutput", true);
    const AMFRuntime::Diagnostics diagnostics = AMFRuntime::GetDiagnostics();
    EXPECT_EQ(diagnostics.traceLevel, 0);
    EXPECT_TRUE(diagnostics.asserts);
    EXPECT_TRUE(diagnostics.writers.at(u"DebugOutput"));
}
