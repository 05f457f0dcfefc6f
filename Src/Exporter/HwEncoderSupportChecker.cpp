#include "Exporter/HwEncoderSupportChecker.h"

#include "Exporter/HardwareSelection.h"

#include <quoncore/filesupport.h>
#include <quoncore/neverdestroyed.h>

#include <exception>
#include <map>
#include <memory>
#include <mutex>
#include <tuple>
#include <utility>

namespace exporter {

using Wendrix::CodecVendor;
using Wendrix::Encoder;

namespace {

constexpr int32_t kTrialQuality = 4;

auto MakeKey(Encoder& encoder, const EncodeRequest& r) {
    // Rates as the encoder sees them: a host's doubles may be no numbers, which have no order.
    const auto settings = MakeEncodeSettings(encoder.GetCodecType(), r, {});
    return std::tuple(r.frameRate.GetFrameDuration(), r.width, r.height,
                      r.pixelAspectRatio.GetNumerator(), r.pixelAspectRatio.GetDenominator(),
                      r.fieldType, r.hwEncodeOption, r.profile, r.level, r.tier, r.bitrateMode,
                      settings->mAvgBitrate, settings->mMaxBitrate, r.useKeyFrameDistance,
                      r.keyFrameDistance, r.bufferConstraint, r.colorCodes.primaries,
                      r.colorCodes.transfer, r.colorCodes.matrix);
}

using Answers = std::map<decltype(MakeKey(std::declval<Encoder&>(), {})), bool>;

// Of this encoder: the host's next session may have another card. Changes under
// HardwareSelectionMutex only.
Answers& KnownAnswers(const std::shared_ptr<Encoder>& encoder) {
    static quoncore::NeverDestroyed<std::map<std::weak_ptr<Encoder>, Answers, std::owner_less<>>>
        answers;
    std::erase_if(*answers, [](const auto& known) { return known.first.expired(); });
    return (*answers)[encoder];
}

bool TryEncode(Encoder& encoder, EncodeRequest request) {
    using namespace quoncore::filesupport;
    using namespace quoncore::utility;
    request.quality = kTrialQuality;
    const auto path =
        FileUtils::UniqueFileName(File(Dir::TempDir(), "temphwdstfile.tmp").FullPath(), true);
    const bool isStarted =
        StartEncoder(encoder, MakeEncodeSettings(encoder.GetCodecType(), request, path));
    if (isStarted)
        encoder.FinishEncode();
    FileUtils::RemoveFile(path);
    return isStarted;
}

} // namespace

bool StartEncoder(Encoder& encoder, std::shared_ptr<Wendrix::EncodeSettings> settings) {
    // Intel's encoders report some failures with positive numbers.
    const auto works = [&](int32_t status) {
        return encoder.GetVendor() == CodecVendor::Intel ? status == 0 : status >= 0;
    };
    if (!works(encoder.PutSettings(std::move(settings))))
        return false;
    if (works(encoder.StartEncode()))
        return true;
    encoder.FinishEncode(); // it would stay busy until the process ends
    return false;
}

HwEncoderSupportChecker::HwEncoderSupportChecker(std::shared_ptr<Encoder> encoder)
    : mEncoder(std::move(encoder)) {}

bool HwEncoderSupportChecker::IsSupported(const EncodeRequest& request) const {
    if (!mEncoder)
        return false;
    const std::scoped_lock lock(HardwareSelectionMutex());
    const auto key = MakeKey(*mEncoder, request);
    Answers& answers = KnownAnswers(mEncoder);
    if (const auto known = answers.find(key); known != answers.end())
        return known->second;
    if (!mEncoder->IsAvailable() || !quoncore::threads::CurrentThreadIsMainThread())
        return true;
    try {
        const bool answer = TryEncode(*mEncoder, request);
        answers.insert_or_assign(key, answer);
        return answer;
    } catch (const std::filesystem::filesystem_error&) { // no place for a trial
        return true;
    }
}

} // namespace exporter
