// What the runtime's encoders answer to callers who go beyond the usual order.
#include <AMF/ComponentNames.h>
#include <AMF/FactoryHelper.h>
#include <AMFRuntime/Installation.h>
#include <Calls/Calls.h>
#include <TestFilms/MovingPicture.h>

#include <gmock/gmock.h>

#include <chrono>
#include <thread>

using namespace amf;
using namespace std::chrono_literals;

namespace {

constexpr int kWidth = 320, kHeight = 180;

class EncoderComponent : public testing::TestWithParam<std::u16string_view> {
protected:
    EncoderComponent() {
        EXPECT_EQ(gAMFFactoryHelper.Init(), AMF_OK);
        AMFFactory* const factory = gAMFFactoryHelper.GetFactory();
        EXPECT_EQ(factory->CreateContext(context.Receive()), AMF_OK);
        EXPECT_EQ(factory->CreateComponent(context.Get(), GetParam(), encoder.Receive()), AMF_OK);
    }
    ~EncoderComponent() override {
        encoder = nullptr;
        context = nullptr;
        EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
        gAMFFactoryHelper.Terminate();
    }

    bool IsHEVC() const { return GetParam() == kHEVCEncoder; }
    std::u16string Name(std::u16string_view name) const {
        return (IsHEVC() ? u"Hevc" : u"") + std::u16string(name);
    }

    AMFResult Submit(int64_t stamp) {
        const auto picture = TestFilms::DrawMovingPicture(
            {.format = FFmpegBridge::kNV12, .width = kWidth, .height = kHeight}, int(stamp));
        AMFRef<AMFSurface> surface;
        context->CreateSurfaceFromHostNative(AMF_SURFACE_NV12, kWidth, kHeight, kWidth, kHeight,
                                             const_cast<uint8_t*>(picture.view.planes[0]),
                                             surface.Receive());
        surface->SetPts(stamp);
        surface->Convert(AMF_MEMORY_DX11);
        return encoder->SubmitInput(surface.Get());
    }

    // The stamps of what comes until something else is answered than data and "not yet".
    std::vector<int64_t> TakeAll(AMFResult expectedEnd) {
        std::vector<int64_t> stamps;
        while (true) {
            AMFRef<AMFData> data;
            const AMFResult result = encoder->QueryOutput(data.Receive());
            if (data)
                stamps.push_back(data->GetPts());
            else if (result == AMF_REPEAT)
                std::this_thread::sleep_for(1ms);
            else {
                EXPECT_EQ(result, expectedEnd);
                return stamps;
            }
        }
    }

    AMFResult Query() {
        AMFRef<AMFData> data;
        return encoder->QueryOutput(data.Receive());
    }

private:
    AMFRuntime::Installation mRuntime;

protected:
    AMFRef<AMFContext> context;
    AMFRef<AMFComponent> encoder;
};

} // namespace

INSTANTIATE_TEST_SUITE_P(Of, EncoderComponent, testing::Values(kH264Encoder, kHEVCEncoder),
                         [](const auto& name) {
                             return name.param == kHEVCEncoder ? "HEVC" : "H264";
                         });

TEST_P(EncoderComponent, TakesFramesWhileThereIsRoom) {
    EXPECT_EQ(Submit(0), AMF_WRONG_STATE);
    EXPECT_EQ(Query(), AMF_WRONG_STATE);
    ASSERT_EQ(encoder->Init(AMF_SURFACE_NV12, kWidth, kHeight), AMF_OK);
    EXPECT_EQ(encoder->Init(AMF_SURFACE_NV12, kWidth, kHeight), AMF_WRONG_STATE);

    // Nobody takes the output: the encoder stops, and the frames before it stay.
    constexpr int kQueues = 4 + 16;
    int64_t taken = 0;
    for (int i = 0; i < 10000 && taken < kQueues; ++i) {
        const AMFResult result = Submit(taken);
        ASSERT_THAT(result, testing::AnyOf(AMF_OK, AMF_INPUT_FULL));
        taken += result == AMF_OK;
    }
    ASSERT_EQ(taken, kQueues);
    std::this_thread::sleep_for(20ms);
    EXPECT_EQ(Submit(taken), AMF_INPUT_FULL);

    EXPECT_EQ(encoder->Drain(), AMF_OK);
    EXPECT_EQ(Submit(taken), AMF_WRONG_STATE);
    const auto stamps = TakeAll(AMF_END_OF_STREAM);
    ASSERT_EQ(stamps.size(), size_t(kQueues));
    for (size_t i = 0; i < stamps.size(); ++i)
        EXPECT_EQ(stamps[i], int64_t(i));

    EXPECT_EQ(Query(), AMF_REPEAT); // the end is told once
    EXPECT_EQ(Submit(100), AMF_OK);
    encoder->Drain();
    EXPECT_THAT(TakeAll(AMF_END_OF_STREAM), testing::ElementsAre(100));
}

TEST_P(EncoderComponent, AnEndDropsWhatIsInside) {
    ASSERT_EQ(encoder->Init(AMF_SURFACE_NV12, kWidth, kHeight), AMF_OK);
    Submit(1);
    ASSERT_EQ(encoder->ReInit(kWidth, kHeight), AMF_OK);
    Submit(2);
    encoder->Drain();
    EXPECT_THAT(TakeAll(AMF_END_OF_STREAM), testing::ElementsAre(2));
    Submit(3);
    ASSERT_EQ(encoder->Terminate(), AMF_OK);
    EXPECT_EQ(Calls::AliveCount("AMF surface"), 0);
    EXPECT_EQ(encoder->ReInit(kWidth, kHeight), AMF_WRONG_STATE);
    ASSERT_EQ(encoder->Init(AMF_SURFACE_NV12, kWidth, kHeight), AMF_OK);
    EXPECT_EQ(Query(), AMF_REPEAT);
}

TEST_P(EncoderComponent, PropertiesHaveTypesAndRanges) {
    const struct {
        std::u16string_view name;
        AMFVariant value;
        AMFResult expected;
    } cases[] = {
        {u"TargetBitrate", int64_t(5'000'000), AMF_OK},
        {u"TargetBitrate", int64_t(5'000'000'000), AMF_PROPERTY_RANGE},
        {u"TargetBitrate", true, AMF_PROPERTY_TYPE},
        {u"Bitrate", int64_t(5'000'000), AMF_PROPERTY_NOT_FOUND},
        {u"FrameRate", AMFRate{30000, 1001}, AMF_OK},
        {u"FrameRate", AMFRate{0, 1}, AMF_PROPERTY_RANGE},
        {u"FrameRate", AMFRate{1, 0}, AMF_PROPERTY_RANGE},
        {u"FrameRate", AMFRatio{30, 1}, AMF_PROPERTY_TYPE},
        {u"FrameSize", AMFSize{-1, 16}, AMF_PROPERTY_RANGE},
    };
    for (const auto& c : cases) {
        const std::u16string name = Name(c.name);
        AMFVariant before, after;
        encoder->GetProperty(name, before);
        EXPECT_EQ(encoder->SetProperty(name, c.value), c.expected);
        encoder->GetProperty(name, after);
        EXPECT_TRUE(after == (c.expected == AMF_OK ? c.value : before));
    }
    const AMFPropertyInfo* info = nullptr;
    ASSERT_EQ(encoder->GetPropertyInfo(Name(u"FillerDataEnable"), info), AMF_OK);
    EXPECT_TRUE(info->defaultValue == AMFVariant(false));
    EXPECT_EQ(encoder->GetPropertyInfo(u"Bitrate", info), AMF_PROPERTY_NOT_FOUND);
}

TEST_P(EncoderComponent, RefusesWhatItCantWrite) {
    EXPECT_EQ(encoder->Init(AMF_SURFACE_P010, kWidth, kHeight), AMF_NOT_SUPPORTED);
    EXPECT_EQ(encoder->Init(AMF_SURFACE_NV12, kWidth + 1, kHeight), AMF_NOT_SUPPORTED);
    EXPECT_EQ(encoder->Init(AMF_SURFACE_NV12, 8194, kHeight), AMF_INVALID_ARGUMENT);
    encoder->SetProperty(Name(u"FillerDataEnable"), true); // needs a constant rate
    EXPECT_EQ(encoder->Init(AMF_SURFACE_NV12, kWidth, kHeight), AMF_INVALID_ARGUMENT);
    encoder->SetProperty(Name(u"FillerDataEnable"), false);
    EXPECT_EQ(encoder->Init(AMF_SURFACE_NV12, kWidth, kHeight), AMF_OK);
    EXPECT_EQ(encoder->SubmitInput(nullptr), AMF_INVALID_ARGUMENT);
}
