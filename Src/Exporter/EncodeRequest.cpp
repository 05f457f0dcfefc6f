#include "Exporter/EncodeRequest.h"

#include <algorithm>

namespace exporter {

using Wendrix::HwAccCodecType;

namespace {

constexpr int32_t kLongestKeyDistance = 30;

int32_t ToBitrateUnits(double megabits) {
    constexpr double kLargest = 2147483647;
    const double units = megabits * 1024;
    return units > 0 ? int32_t(std::min(units, kLargest)) : 0; // 0 for what is no number
}

// Some encoders read the distance in any case. Without one there is a key frame each second.
int32_t GetKeyDistance(const EncodeRequest& request) {
    if (request.useKeyFrameDistance)
        return std::min(request.keyFrameDistance, kLongestKeyDistance);
    const double framesPerSecond = request.frameRate.ToDouble();
    return int32_t(std::clamp(framesPerSecond, 1.0, double(kLongestKeyDistance)));
}

std::shared_ptr<Wendrix::EncodeSettings> MakeHEVCSettings(const EncodeRequest& request) {
    auto settings = std::make_shared<Wendrix::HEVCEncodeSettings>();
    settings->mProfile = request.profile - 1;
    settings->mTier = request.tier;
    settings->mQuality = request.quality;
    settings->mSEIColorCodes = request.colorCodes;
    return settings;
}

std::shared_ptr<Wendrix::EncodeSettings> MakeH264Settings(const EncodeRequest& request) {
    auto settings = std::make_shared<Wendrix::H264EncodeSettings>();
    settings->mProfile = request.profile;
    return settings;
}

} // namespace

bool Is10Bit(HwAccCodecType codec, const EncodeRequest& request) {
    constexpr int32_t kH264High10 = 4, kHEVCMain10 = 2;
    return request.profile == (codec == HwAccCodecType::H264 ? kH264High10 : kHEVCMain10);
}

std::shared_ptr<Wendrix::EncodeSettings> MakeEncodeSettings(HwAccCodecType codec,
                                                            const EncodeRequest& request,
                                                            const std::filesystem::path& output) {
    const auto settings =
        codec == HwAccCodecType::H264 ? MakeH264Settings(request) : MakeHEVCSettings(request);
    settings->mOutputFilePath = output.u16string();
    settings->mWidth = request.width;
    settings->mHeight = request.height;
    settings->mFrameRate = request.frameRate;
    settings->mPixelAspectRatio = request.pixelAspectRatio;
    settings->mFieldType = request.fieldType;
    settings->mAvgBitrate = ToBitrateUnits(request.avgBitrate);
    settings->mMaxBitrate = ToBitrateUnits(request.maxBitrate);
    settings->mUseKeyFrameDistance = request.useKeyFrameDistance;
    settings->mKeyFrameDistance = GetKeyDistance(request);
    settings->mLevel = request.level;
    settings->mHWEncodeOption = request.hwEncodeOption;
    settings->mBufferConstraint = request.bufferConstraint;
    settings->mBitrateMode = request.bitrateMode;
    return settings;
}

} // namespace exporter
