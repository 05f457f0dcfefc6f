#include "SonyRawSDK/Camera.h"

#include <Calls/Calls.h>
#include <RawCamera/CameraColor.h>

#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <memory>

using namespace sony_raw_dev;
using SonyRawSDK::PictureSize;

namespace {

constexpr uint32_t kHD = 628;

// The camera's own codes have a slope for each colour and direction, since debayering restores
// those.
std::array<float, 3> Ramp(double x, double y) {
    static const RawCamera::ColorConversion toRec709(RawCamera::kSonySLog3, RawCamera::kRec709);
    const double code = 0.25 + 0.2 * x + 0.1 * y;
    std::array<float, 3> rgb{float(code + 0.02 * x), float(code + 0.01 - 0.02 * y),
                             float(code - 0.01 * x)};
    toRec709.Convert(rgb.data(), 1);
    return rgb;
}

std::vector<uint8_t> RecordRamp(uint32_t type) {
    const auto [width, height] = SonyRawSDK::SizeOfType(type);
    std::vector<float> picture;
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x) {
            const auto rgb = Ramp((x + 0.5) / width, (y + 0.5) / height);
            picture.insert(picture.end(), rgb.begin(), rgb.end());
        }
    return SonyRawSDK::RecordFrame(picture.data(), type);
}

class SonyRawDev : public testing::Test {
protected:
    void SetUp() override { Calls::Reset(); }

    std::vector<uint16_t> Decode(const std::vector<uint8_t>& frame, const PictureSize& size) {
        std::vector<uint16_t> words(size_t(size.width) * size.height * 4, kUntouched);
        Output output{.pixels = words.data(), .size = uint32_t(words.size() * 2)};
        mStatus = mDecoder->decode(frame.data(), uint32_t(frame.size()), &output);
        return words;
    }

    static constexpr uint16_t kUntouched = 0xabcd;
    const std::unique_ptr<RawDev, void (*)(RawDev*)> mDecoder{createSonyRawDev(),
                                                              destroySonyRawDev};
    int32_t mStatus = 0;
};

} // namespace

TEST_F(SonyRawDev, PicturesOfEveryScale) {
    const std::vector<uint8_t> frame = RecordRamp(kHD);
    for (const auto& [scale, part] : {std::pair{DecodeScale::Full, 1},
                                      {DecodeScale::Half, 2},
                                      {DecodeScale::Quarter, 4},
                                      {DecodeScale::Eighth, 8},
                                      {DecodeScale::Sixteenth, 16}}) {
        const RawDevControl5 control{.bitStreamType = kHD, .scale = scale};
        ASSERT_EQ(mDecoder->init(&control), 0);
        Geometry geometry;
        ASSERT_EQ(mDecoder->getGeometry(&control, &geometry), 0);
        const PictureSize size{1920 / part, 1080 / part};
        ASSERT_EQ(int32_t(geometry.width), size.width);
        ASSERT_EQ(int32_t(geometry.height), size.height);

        const std::vector<uint16_t> words = Decode(frame, size);
        ASSERT_EQ(mStatus, 0);
        double largest = 0;
        for (int32_t y = 2; y < size.height - 2; ++y)
            for (int32_t x = 2; x < size.width - 2; ++x) {
                const uint16_t* pixel = &words[(size_t(size.height - 1 - y) * size.width + x) * 4];
                const auto rgb = Ramp((x + 0.5) * part / 1920, (y + 0.5) * part / 1080);
                for (int channel = 0; channel < 3; ++channel)
                    largest =
                        std::max(largest, std::abs(pixel[2 - channel] / 32768. - rgb[channel]));
                ASSERT_EQ(pixel[3], 32768);
            }
        EXPECT_LE(largest * 4095, 6) << "1/" << part;
        mDecoder->deInit();
    }
}

TEST_F(SonyRawDev, RefusesWhatItCantRead) {
    const PictureSize size{120, 67};
    std::vector<uint8_t> frame = RecordRamp(kHD);
    uint32_t type = 0;
    EXPECT_EQ(mDecoder->getBitstreamType(frame.data(), frame.size(), &type), 0);
    EXPECT_EQ(type, kHD);
    EXPECT_NE(mDecoder->getBitstreamType(frame.data(), 5, &type), 0);

    const RawDevControl5 unknown{.bitStreamType = 2, .scale = DecodeScale::Full};
    EXPECT_NE(mDecoder->init(&unknown), 0);
    const RawDevControl5 control{.bitStreamType = kHD, .scale = DecodeScale::Sixteenth};
    Decode(frame, size);
    EXPECT_NE(mStatus, 0) << "before init";
    ASSERT_EQ(mDecoder->init(&control), 0);
    Decode(frame, {120, 66});
    EXPECT_NE(mStatus, 0) << "no room";

    const std::vector<uint16_t> untouched(size_t(120) * 67 * 4, kUntouched);
    frame.pop_back();
    EXPECT_EQ(Decode(frame, size), untouched);
    EXPECT_NE(mStatus, 0);
    char text[8];
    EXPECT_EQ(mDecoder->getErrorText(text, sizeof(text)), 0);
    EXPECT_STREQ(text, "the dat");
    const std::vector<uint8_t> other = RecordRamp(17);
    EXPECT_EQ(Decode(other, size), untouched);
    EXPECT_NE(mStatus, 0) << "another type";
}
