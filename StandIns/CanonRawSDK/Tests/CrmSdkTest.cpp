#include "CanonRawSDK/Camera.h"

#include <Calls/Calls.h>
#include <CUDA/Runtime.h>
#include <Dravik/SoftwareDevice.h>
#include <RawCamera/CameraColor.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <future>
#include <gtest/gtest.h>

using namespace CanonRawSDK;

namespace {

constexpr int kWidth = 134, kHeight = 90;

// The camera's own codes have a slope for each colour and direction, since debayering restores
// those.
std::array<float, 3> CodesAt(double x, double y) {
    const double code = 0.2 + 0.2 * x + 0.1 * y;
    return {float(code + 0.02 * x), float(code + 0.01 - 0.02 * y), float(code - 0.01 * x)};
}

std::vector<uint8_t> RecordRamp() {
    const RawCamera::ColorConversion toRec709(RawCamera::kCanonLog2, RawCamera::kRec709);
    std::vector<float> picture;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const auto rgb = CodesAt((x + 0.5) / kWidth, (y + 0.5) / kHeight);
            picture.insert(picture.end(), rgb.begin(), rgb.end());
        }
    toRec709.Convert(picture.data(), picture.size() / 3);
    return RecordFrame(picture.data(), kWidth, kHeight);
}

class CrmSdk : public testing::Test {
protected:
    CrmSdk() {
        Calls::Reset();
        mFrame = RecordRamp();
        MakePack({});
    }
    ~CrmSdk() override {
        for (const CrmProcessRef reference : {mDecoder, mDeveloper})
            CrmReleaseProcessRef(reference);
        CrmTerminateSDK();
        EXPECT_EQ(Calls::AliveCount("Canon RAW process reference"), 0);
    }

    void MakePack(const CameraSettings& camera) {
        const Clip clip = DescribeClip(kWidth, kHeight, camera);
        const CrmHeaderPart parts[] = {
            {CRM_HEADER_CLIP1, clip.header1.data(), uint32_t(clip.header1.size())},
            {CRM_HEADER_CLIP2, clip.header2.data(), uint32_t(clip.header2.size())},
            {CRM_HEADER_FRAME, clip.frameHeader.data(), uint32_t(clip.frameHeader.size())}};
        uint32_t size = 0;
        EXPECT_EQ(CrmCreateHeaderPack(parts, 3, nullptr, 0, &size), CRM_ERROR_BUFFER_TOO_SMALL);
        mPack.resize(size);
        EXPECT_EQ(CrmCreateHeaderPack(parts, 3, mPack.data(), size, &size), CRM_OK);
    }

    void CreateReferences(CrmDeviceKind kind = CRM_DEVICE_CPU) {
        EXPECT_EQ(
            CrmCreateProcessRef(&mDecoder, CRM_FORMAT_CINEMA_RAW_LIGHT, CRM_DEVICE_CPU, 0, 2, 3),
            CRM_OK);
        EXPECT_EQ(CrmCreateProcessRef(&mDeveloper, CRM_FORMAT_CINEMA_RAW_LIGHT, kind, 1, 1, 3),
                  CRM_OK);
    }

    std::vector<uint16_t> GetSamples(uint32_t scale) {
        CrmImageSettings image{.scale = scale};
        const CrmDevelopSettings noColors{};
        uint32_t width = 0, height = 0, written = 0;
        CrmGetOutImageSize(&image, &width, &height, mPack.data(), uint32_t(mPack.size()));
        width += width % 2;
        height += height % 2;
        std::vector<uint16_t> samples(size_t(width) * height);
        mStatus =
            CrmGetImage(mDecoder, samples.data(), uint32_t(samples.size() * 2), &written, 0, 0,
                        width * 2, CRM_OUTPUT_SAMPLES, mFrame.data(), uint32_t(mFrame.size()),
                        &noColors, &image, mPack.data(), uint32_t(mPack.size()));
        return samples;
    }

    // ARGB.
    std::vector<uint16_t> Develop(const std::vector<uint16_t>& samples, uint32_t scale,
                                  const CrmDevelopSettings& colors,
                                  CrmDeviceKind kind = CRM_DEVICE_CPU) {
        const CrmImageSettings image{.quality = 1,
                                     .develops = 1,
                                     .imageWidth = kWidth,
                                     .imageHeight = kHeight,
                                     .deviceKind = kind,
                                     .scale = scale};
        const uint32_t rowBytes = kWidth / scale * 8;
        std::vector<uint16_t> pixels(size_t(rowBytes) / 2 * (kHeight / scale));
        uint32_t written = 0;
        mStatus =
            CrmGetImage(mDeveloper, pixels.data(), uint32_t(pixels.size() * 2), &written, 16, 4,
                        rowBytes, CRM_OUTPUT_ARGB, samples.data(), uint32_t(samples.size() * 2),
                        &colors, &image, mPack.data(), uint32_t(mPack.size()));
        if (mStatus == CRM_OK) {
            EXPECT_EQ(written, pixels.size() * 2);
        }
        return pixels;
    }

    std::vector<uint8_t> mFrame, mPack;
    CrmProcessRef mDecoder = nullptr, mDeveloper = nullptr;
    CrmStatus mStatus = CRM_OK;
};

constexpr CrmDevelopSettings kAsRecorded{
    .colorTemperature = 5600, .gamma = CRM_GAMMA_CANON_LOG2, .colorSpace = CRM_COLOR_CINEMA_GAMUT};

} // namespace

TEST_F(CrmSdk, RampsOfEveryScale) {
    ASSERT_EQ(CrmInitializeSDK(), CRM_OK);
    CreateReferences();
    for (const int scale : {1, 2, 4}) {
        const auto pixels = Develop(GetSamples(uint32_t(scale)), uint32_t(scale), kAsRecorded);
        ASSERT_EQ(mStatus, CRM_OK);
        const int width = kWidth / scale, height = kHeight / scale;
        double largest = 0;
        for (int y = 2; y < height - 2; ++y)
            for (int x = 2; x < width - 2; ++x) {
                const uint16_t* const argb = &pixels[(size_t(y) * width + x) * 4];
                const auto codes = CodesAt((x + 0.5) * scale / kWidth, (y + 0.5) * scale / kHeight);
                for (int channel = 0; channel < 3; ++channel)
                    largest =
                        std::max(largest, std::abs(argb[1 + channel] / 65535. - codes[channel]));
                ASSERT_EQ(argb[0], 65535);
            }
        EXPECT_LE(largest * 4095, 6) << "1/" << scale;
    }
}

TEST_F(CrmSdk, EverySettingChangesTheColors) {
    ASSERT_EQ(CrmInitializeSDK(), CRM_OK);
    CreateReferences();
    const auto samples = GetSamples(1);
    constexpr CrmDevelopSettings kLight{
        .colorTemperature = 5600, .gamma = CRM_GAMMA_LINEAR, .colorSpace = CRM_COLOR_CINEMA_GAMUT};
    const auto colorOf = [&](const CrmDevelopSettings& colors) {
        const auto pixels = Develop(samples, 1, colors);
        EXPECT_EQ(mStatus, CRM_OK);
        const uint16_t* const argb = &pixels[(size_t(kHeight) / 2 * kWidth + kWidth / 2) * 4];
        return std::array<double, 3>{double(argb[1]), double(argb[2]), double(argb[3])};
    };
    const auto normal = colorOf(kLight);
    const auto expectGains = [&](const CrmDevelopSettings& colors, std::array<double, 3> gains) {
        const auto color = colorOf(colors);
        for (int channel = 0; channel < 3; ++channel)
            EXPECT_NEAR(color[channel] / normal[channel], gains[channel], 0.002) << channel;
    };
    CrmDevelopSettings changed = kLight;
    changed.adjustment2 = 1;
    expectGains(changed, {2, 2, 2});
    changed = kLight;
    changed.adjustment1 = 10;
    expectGains(changed, {1, std::sqrt(0.5), 1});
    changed = kLight;
    changed.colorTemperature = 1400;
    expectGains(changed, {0.5, 1, 2});
    MakePack({.colorTemperature = 1400}); // as it was recorded now
    expectGains(changed, {1, 1, 1});
    MakePack({});

    std::vector<std::array<double, 3>> colors;
    for (const CrmColorSpace colorSpace :
         {CRM_COLOR_REC709, CRM_COLOR_REC2020, CRM_COLOR_DCI_P3, CRM_COLOR_CINEMA_GAMUT})
        for (const CrmGamma gamma : {CRM_GAMMA_LINEAR, CRM_GAMMA_BT709, CRM_GAMMA_CANON_LOG2,
                                     CRM_GAMMA_CANON_LOG3, CRM_GAMMA_ST2084}) {
            changed = kLight;
            changed.colorSpace = colorSpace;
            changed.gamma = gamma;
            colors.push_back(colorOf(changed));
            EXPECT_EQ(std::ranges::count(colors, colors.back()), 1) << colorSpace << " " << gamma;
        }
    changed.gamma = 99;
    Develop(samples, 1, changed);
    EXPECT_NE(mStatus, CRM_OK);
}

TEST_F(CrmSdk, CUDAWorkRunsOnTheStreamThatItWasGiven) {
    const auto card =
        Dravik::SoftwareDevice::Register({.framework = Dravik::DeviceFramework::CUDA});
    cudaStream_t stream = nullptr;
    ASSERT_EQ(cudaStreamCreate(&stream), cudaSuccess);
    const int32_t ordinal = 0;
    const CrmCUDADevices devices{1, &ordinal, &stream};
    ASSERT_EQ(CrmInitializeSDKWithDevice(CRM_INITIALIZE_CUDA, &devices), CRM_OK);
    CreateReferences(CRM_DEVICE_CUDA);
    const auto samples = GetSamples(1);

    std::promise<void> hold;
    std::future<void> held = hold.get_future();
    const auto wait = [](void* data) { static_cast<std::future<void>*>(data)->wait(); };
    ASSERT_EQ(cudaLaunchHostFunc(stream, wait, &held), cudaSuccess);
    const auto pixels = Develop(samples, 1, kAsRecorded, CRM_DEVICE_CUDA);
    ASSERT_EQ(mStatus, CRM_OK);
    EXPECT_EQ(pixels[0], 0) << "not yet";
    hold.set_value();
    cudaStreamSynchronize(stream);
    EXPECT_EQ(pixels, Develop(samples, 1, kAsRecorded));
    cudaStreamDestroy(stream);
    card->Unregister();
}

TEST_F(CrmSdk, RefusesWhatItCantRead) {
    CrmProcessRef none = nullptr;
    EXPECT_NE(CrmCreateProcessRef(&none, CRM_FORMAT_CINEMA_RAW_LIGHT, CRM_DEVICE_CPU, 0, 2, 3),
              CRM_OK)
        << "not initialized";
    ASSERT_EQ(CrmInitializeSDK(), CRM_OK);
    EXPECT_NE(CrmInitializeSDK(), CRM_OK) << "twice";
    EXPECT_NE(CrmCreateProcessRef(&none, CRM_FORMAT_CINEMA_RAW_LIGHT, CRM_DEVICE_CUDA, 1, 1, 3),
              CRM_OK)
        << "another device";
    CreateReferences();
    const auto samples = GetSamples(1);
    ASSERT_EQ(mStatus, CRM_OK);
    Develop(std::vector<uint16_t>(samples.begin(), samples.end() - 1), 1, kAsRecorded);
    EXPECT_NE(mStatus, CRM_OK) << "too few samples";
    GetSamples(3);
    EXPECT_NE(mStatus, CRM_OK);
    mFrame.pop_back();
    GetSamples(1);
    EXPECT_NE(mStatus, CRM_OK);
    uint32_t value = 0;
    for (uint32_t size = 0; size < mPack.size(); ++size)
        EXPECT_NE(CrmGetImageInfo(CRM_FORMAT_CINEMA_RAW_LIGHT,
                                  std::vector(mPack.begin(), mPack.begin() + size).data(), size,
                                  CRM_INFO_WIDTH, &value),
                  CRM_OK);
}
