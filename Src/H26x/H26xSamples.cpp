// The exports that a host program can show: a film with a tone, as people would send it to others.
#include "Wendrix/EncoderManager.h"
#include "Wendrix/H264Codec.h"
#include "Wendrix/HEVCCodec.h"

#include <Hessar/AudioEncoder.h>
#include <MainConceptSDK/HEVCEncoder.h>
#include <quoncore/debug.h>
#include <Samples/Exporting.h>

#include <stdexcept>

using namespace Wendrix;

namespace {

constexpr int32_t kFramesPerSecond = 24, kSampleRate = 48000;

template<typename Codec>
void Write(int32_t profile, const std::filesystem::path& file, const Samples::FilmSource& film,
           bool isSoftwareAllowed = true) {
    const Samples::Picture first = film.draw(0);
    const H26xSettings settings{
        .mEncodeAudio = true,
        .mFrameRate = quonmediatypes::FrameRate(quonmediatypes::kTicksPerSecond / kFramesPerSecond),
        .mWidth = first.Width(),
        .mHeight = first.Height(),
        .mProfile = profile,
        .mLevel = 41,
        .mBitrateMode = 2,
        .mAvgBitrate = 8,
        .mMaxBitrate = 12,
        .mAudioEncoder = Hessar::CreateAudioEncoder({.sampleRate = kSampleRate}),
        .mOutputPath = file.u16string(),
        .mSoftwareEncodeAllowed = isSoftwareAllowed,
        .mAudioSamplesPerBuffer = kSampleRate / kFramesPerSecond};
    const Samples::Sound tone =
        Samples::MakeTone(double(film.frames) / kFramesPerSecond, kSampleRate, 2);
    const auto session = std::make_shared<Codec>();
    if (const int32_t result = Samples::Export(*session, settings, film, tone))
        throw std::runtime_error("the session answers " + std::to_string(result));
}

constexpr int32_t kProfile_High = 3;

void WriteH264(const std::filesystem::path& file, const Samples::FilmSource& film) {
    Write<H264Codec>(kProfile_High, file, film);
}

void WriteHEVC(const std::filesystem::path& file, const Samples::FilmSource& film) {
    constexpr int32_t kProfile_Main = 1;
    MainConceptSDK::InstallHEVCModule();
    Write<HEVCCodec>(kProfile_Main, file, film);
}

// A vendor whose encoders no export gets meanwhile.
class VendorSwitchedOff {
public:
    explicit VendorSwitchedOff(const char* key) : mKey(key) {
        quoncore::debug::DebugDatabase::Instance().SetEntry(mKey, "false");
    }
    ~VendorSwitchedOff() { quoncore::debug::DebugDatabase::Instance().ClearEntry(mKey); }
    VendorSwitchedOff(const VendorSwitchedOff&) = delete;
    VendorSwitchedOff& operator=(const VendorSwitchedOff&) = delete;

private:
    const char* const mKey;
};

// Otherwise those of the other vendors come first.
void WriteByIntel(const std::filesystem::path& file, const Samples::FilmSource& film) {
    const VendorSwitchedOff nvidia("Pellock.Feature.Allow_Nvidia_HW_Export"),
        amd("Pellock.Feature.Allow_AMD_HW_Export");
    Write<H264Codec>(kProfile_High, file, film, false);
}

bool HasIntelEncoder() {
    return EncoderManager::GetEncoder(CodecVendor::Intel, HwAccCodecType::H264) != nullptr;
}

const Samples::ExportRegistrar exports{
    {"H.264 in MP4", "Export-H264.mp4", WriteH264},
    {"H.264 in MP4, by Intel", "Export-H264-Intel.mp4", WriteByIntel, HasIntelEncoder},
    {"HEVC in MP4", "Export-HEVC.mp4", WriteHEVC}};

} // namespace
