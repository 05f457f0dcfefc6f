/*
 * Encodes HEVC behind functions that callers find by name in a module, not by linking.
 * InstallHEVCModule registers their addresses under the names and the module name that the loader
 * uses. An instance is made from checked settings, gets its output and perhaps statistics in Init,
 * then takes pictures until Done, and is deleted by Free. As in the H.264 encoder, the settings
 * wait in the handle until Init starts the stream.
 */
#include "MainConceptSDK/HEVCEncoder.h"

#include "EncoderSettings.h"
#include "Entry.h"
#include "StatisticsStream.h"
#include "StreamEncoder.h"

#include <Fennick/HEVCModuleLoader.h>
#include <quoncore/string.h>

#include <algorithm>

using namespace MainConceptSDK;

struct hevcenc_instance {
    Calls::Alive alive{"HEVC encoder"};
    FFmpegBridge::VideoSettings settings;
    StreamEncoder stream;
};

namespace {

// A preset that isn't listed here is refused by Defaults.
struct Preset {
    int32_t number;
    int32_t profile;
};
constexpr Preset kPresets[] = {{0, 1}, {1, 2}};

int32_t Defaults(const mc_callbacks*, hevc_v_settings* settings, int32_t preset, uint32_t) {
    return Enter("hevcOutVideoDefaults", [&] {
        const auto* const found = std::ranges::find(kPresets, preset, &Preset::number);
        // Tested before the record is cleared, so a failed call changes nothing.
        if (!settings || found == std::end(kPresets))
            return false;
        *settings = {};
        settings->profile = found->profile;
        settings->preset = preset;
        // 25 units per second and one per picture make 25 pictures per second. The picture size is
        // left to the caller.
        settings->timeScale = 25;
        settings->unitsPerFrame = 1;
        settings->bitRateMode = kVariableBitRate;
        settings->bitRate = settings->maximumBitRate = 10'000'000;
        settings->pixelAspectNumerator = settings->pixelAspectDenominator = 1;
        return true;
    });
}

// The quality is stored as it comes; only a null record makes the call fail.
int32_t Performance(const mc_callbacks*, hevc_v_settings* settings, uint32_t, int32_t quality,
                    uint32_t) {
    return Enter("hevcOutVideoPerformance", [&] {
        if (settings)
            settings->speed = quality;
        return settings != nullptr;
    });
}

// Only judges: unlike the H.264 check, it never adjusts the record.
int32_t ChkSettings(const mc_callbacks*, hevc_v_settings* settings, uint32_t) {
    return Enter("hevcOutVideoChkSettings", [&] {
        return settings && FFmpegBridge::FindFault(ReadSettings(*settings)).empty();
    });
}

hevcenc_instance* New(const mc_callbacks*, const hevc_v_settings* settings, uint32_t, int32_t,
                      uint32_t, uint32_t) {
    hevcenc_instance* encoder = nullptr;
    Enter("hevcOutVideoNew", [&] {
        // The handle keeps the converted settings, not the caller's record. A null result is the
        // only sign of failure, as the result of Enter is dropped.
        if (settings && FFmpegBridge::FindFault(ReadSettings(*settings)).empty())
            encoder = new hevcenc_instance{.settings = ReadSettings(*settings)};
        return encoder != nullptr;
    });
    return encoder;
}

int32_t Init(hevcenc_instance* encoder, bufstream* output, const mc_option* options) {
    return Enter("hevcOutVideoInit", [&] {
        using FFmpegBridge::EncoderPass;
        if (!encoder || !output)
            return false;
        // The statistics decide the pass here, whatever the settings said: without notes this run
        // is the first pass, with notes the second. If the options hold no statistics, the pass
        // from the settings stays. Both fields must be set before Begin gets the settings.
        if (const StatisticsStream* const statistics = FindStatistics(options)) {
            encoder->settings.statisticsFile = statistics->File();
            encoder->settings.pass =
                statistics->HasNotes() ? EncoderPass::Second : EncoderPass::First;
        }
        return encoder->stream.Begin(encoder->settings, *output);
    });
}

int32_t PutFrame(hevcenc_instance* encoder, const void* pixels, int32_t rowBytes, int32_t width,
                 int32_t height, uint32_t format, uint32_t) {
    return Enter("hevcOutVideoPutFrame", [&] {
        return encoder && encoder->stream.Put({pixels, rowBytes, width, height, format});
    });
}

// A null handle counts as a failure. Ending the stream doesn't free the handle; that takes a call
// of Free.
int32_t Done(hevcenc_instance* encoder, int32_t abort) {
    return Enter("hevcOutVideoDone", [&] { return encoder && encoder->stream.End(abort != 0); });
}

void Free(hevcenc_instance* encoder) {
    delete encoder;
}

} // namespace

// The table is filled by position, so its order must follow the loader's struct. As the signatures
// differ from each other, a swapped or changed function fails to compile.
void MainConceptSDK::InstallHEVCModule() {
    // Through the types that the loader calls them with.
    static constexpr Fennick::HEVCModuleFunctions kFunctions{
        Defaults, Performance, ChkSettings, New, Init, PutFrame, Done, Free};
    // From here on the types are lost: a wrong name or address in the list below would still
    // compile.
    const auto entry = [](auto* function) { return reinterpret_cast<void*>(function); };
    quoncore::utility::InstallModule(
        quoncore::string::UTF16ToUTF8(Fennick::kHEVCEncoderModule),
        {{"hevcOutVideoDefaults", entry(kFunctions.hevcOutVideoDefaults)},
         {"hevcOutVideoPerformance", entry(kFunctions.hevcOutVideoPerformance)},
         {"hevcOutVideoChkSettings", entry(kFunctions.hevcOutVideoChkSettings)},
         {"hevcOutVideoNew", entry(kFunctions.hevcOutVideoNew)},
         {"hevcOutVideoInit", entry(kFunctions.hevcOutVideoInit)},
         {"hevcOutVideoPutFrame", entry(kFunctions.hevcOutVideoPutFrame)},
         {"hevcOutVideoDone", entry(kFunctions.hevcOutVideoDone)},
         {"hevcOutVideoFree", entry(kFunctions.hevcOutVideoFree)}});
}
