#include "H26x/MuxSettings.h"

#include <Hessar/AudioEncoder.h>
#include <quoncore/filesupport.h>
#include <Vintrel/MainConceptCallbacks.h>

namespace Wendrix::H26x {

namespace {

mp4mux_flavor FlavorOf(const H26xSettings& settings) {
    if (settings.mMuxType == MuxType::ThreeGPP)
        return kFlavorNone;
    if (settings.mMuxType == MuxType::Transport)
        return kFlavorStandard;
    switch (settings.mMuxSubType) {
    case MuxSubType::IPOD:
        return kFlavorIPOD;
    case MuxSubType::PSP:
        return kFlavorPSP;
    case MuxSubType::Standard:
        return kFlavorStandard;
    }
    return kFlavorNone;
}

} // namespace

bool HoldsSound(const H26xSettings& settings) {
    const bool isForSmallPlayers =
        settings.mMuxType == MuxType::ThreeGPP ||
        (settings.mMuxType == MuxType::MP4 &&
         (settings.mMuxSubType == MuxSubType::IPOD || settings.mMuxSubType == MuxSubType::PSP));
    return !isForSmallPlayers || settings.mBurnType != BurnType::None ||
           settings.mAudioEncoder->GetCodec() != kAudioCodec_MPEG;
}

bool Finish(MuxerPtr& muxer) {
    mp4_muxer* const ending = muxer.release();
    const bool isWhole = mp4MuxDone(ending, 0) == 0;
    mp4MuxFree(ending);
    return isWhole;
}

MuxSettings::MuxSettings(const H26xSettings& settings,
                         const std::function<void(mp4mux_settings&)>& adjust) {
    const mp4mux_preset preset =
        settings.mMuxType == MuxType::ThreeGPP ? kContainer3GPP : kContainerMP4;
    mp4MuxDefaults(&record, preset);
    record.preset = preset;
    record.flavor = FlavorOf(settings);
    record.reserved044 = 1;
    if (adjust)
        adjust(record);

    mMuxTempFolder = quoncore::utility::FileUtils::GetPathDirectory(settings.mOutputPath).string();
    if (!mMuxTempFolder.empty()) {
        if (mMuxTempFolder.back() != '/')
            mMuxTempFolder += '/';
        record.tempFolder = mMuxTempFolder.c_str();
    }
    if (record.flavor == kFlavorStandard)
        record.reserved074 = 1;
    else if (record.flavor == kFlavorIPOD)
        record.reserved064 = 1;
}

MuxerPtr MuxSettings::MakeMuxer() const {
    if (mp4MuxChkSettings(GetMCCallbacks(0), &record, 0, 0) != 0)
        return nullptr;
    return MuxerPtr(mp4MuxNew(GetMCCallbacks(0), GetMCCallbacks_MuxMp4(), &record));
}

} // namespace Wendrix::H26x
