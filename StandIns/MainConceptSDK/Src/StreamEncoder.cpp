#include "StreamEncoder.h"

#include <cmath>

namespace MainConceptSDK {

using namespace FFmpegBridge;

bool StreamEncoder::Begin(const VideoSettings& settings, bufstream& output) {
    std::string reason;
    mSettings = settings;
    mOutput = &output;
    mIsBroken = false;
    mEncoder = VideoEncoder::Open(settings, reason);
    return mEncoder != nullptr;
}

int64_t StreamEncoder::TimeOf(int64_t picture) const {
    constexpr double kClock = 27'000'000;
    return std::llround(double(picture) * mSettings.frameRate.denominator * kClock /
                        mSettings.frameRate.numerator);
}

void StreamEncoder::Write(const EncodedPicture& picture) {
    const access_unit_info info{.time = TimeOf(picture.displayNumber),
                                .size = uint32_t(picture.data.size()),
                                .hasDecodingTime = 1,
                                .decodingTime = TimeOf(picture.decodingNumber)};
    mIsBroken = mIsBroken || !mOutput->copy(picture.data.data(), picture.data.size()) ||
                mOutput->auxinfo(kAuxAccessUnit, &info, sizeof(info)) != 0;
}

bool StreamEncoder::Put(const InputPicture& picture) {
    if (!mEncoder || mIsBroken)
        return false;
    const std::optional<PictureView> view = mPictures.View(picture, mSettings);
    if (!view)
        return false;
    mIsBroken |= !mEncoder->Encode(*view, [this](const EncodedPicture& coded) { Write(coded); });
    return !mIsBroken;
}

bool StreamEncoder::End(bool abort) {
    if (!mEncoder)
        return false;
    if (!abort && !mIsBroken)
        mIsBroken |= !mEncoder->Finish([this](const EncodedPicture& coded) { Write(coded); });
    mEncoder.reset();
    return !abort && !mIsBroken;
}

} // namespace MainConceptSDK
