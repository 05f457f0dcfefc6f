/*
 * Turns a program's encoding parameters into settings for the encoder, or refuses them as a whole.
 * The steps build on one another: frames give the field order and frame rate that the structure
 * needs, and the level comes last because it looks at the profile and may lower the buffer size.
 * The finished settings are then checked together. In the other direction, a plan is described in
 * the program's 16-bit fields, with a common multiplier where the values are too large.
 */
#include "EncodingPlan.h"

#include <FFmpegBridge/LevelLimits.h>

#include <algorithm>
#include <span>

namespace VPLRuntime {

using namespace FFmpegBridge;

namespace {

constexpr int64_t kThousand = 1000; // of bits and bytes alike
constexpr int kBitsOfByte = 8;

// One pair of codec and profile code that is accepted, and what its streams may contain.
struct ProfileRow {
    mfxU32 codec;
    mfxU16 code;
    VideoProfile profile;
    bool hasBPictures;
    bool hasFields;
};

// Several codes share an encoder profile and differ only in the flags: High allows B-pictures and
// fields, Progressive High no fields, Constrained High neither. A pair that isn't listed is
// refused.
constexpr ProfileRow kProfiles[] = {
    {MFX_CODEC_AVC, MFX_PROFILE_UNKNOWN, VideoProfile::Automatic, true, true},
    {MFX_CODEC_AVC, MFX_PROFILE_AVC_BASELINE, VideoProfile::Baseline, false, false},
    {MFX_CODEC_AVC, MFX_PROFILE_AVC_CONSTRAINED_BASELINE, VideoProfile::Baseline, false, false},
    {MFX_CODEC_AVC, MFX_PROFILE_AVC_MAIN, VideoProfile::Main, true, true},
    {MFX_CODEC_AVC, MFX_PROFILE_AVC_HIGH, VideoProfile::High, true, true},
    {MFX_CODEC_AVC, MFX_PROFILE_AVC_PROGRESSIVE_HIGH, VideoProfile::High, true, false},
    {MFX_CODEC_AVC, MFX_PROFILE_AVC_CONSTRAINED_HIGH, VideoProfile::High, false, false},
    {MFX_CODEC_HEVC, MFX_PROFILE_UNKNOWN, VideoProfile::Automatic, false, false},
    {MFX_CODEC_HEVC, MFX_PROFILE_HEVC_MAIN, VideoProfile::Main, false, false},
    {MFX_CODEC_HEVC, MFX_PROFILE_HEVC_MAIN10, VideoProfile::Main10, false, false},
};

// By target usage, from the best picture to the highest speed; 0 leaves it to the encoder.
constexpr EncoderSpeed kSpeeds[] = {
    EncoderSpeed::Faster, EncoderSpeed::Medium,   EncoderSpeed::Fast,      EncoderSpeed::Faster,
    EncoderSpeed::Faster, EncoderSpeed::Veryfast, EncoderSpeed::Superfast, EncoderSpeed::Ultrafast,
};

// Programs may leave the multiplier at 0, which counts as 1.
int64_t Multiplier(const mfxInfoMFX& parameters) {
    return std::max<int64_t>(parameters.BRCParamMultiplier, 1);
}

// Rates become bits per second and the buffer size bits. A target of 5000 with multiplier 0 gives
// 5,000,000 bits per second. Methods other than CBR and VBR are refused, as is a target of 0.
bool SetRate(VideoSettings& settings, const mfxInfoMFX& parameters) {
    const int64_t unit = Multiplier(parameters) * kThousand;
    settings.bitRate = parameters.TargetKbps * unit;
    int64_t highest = settings.bitRate;
    if (parameters.RateControlMethod == MFX_RATECONTROL_CBR) {
        settings.rateControl = RateControl::ConstantRate;
    } else if (parameters.RateControlMethod == MFX_RATECONTROL_VBR) {
        settings.rateControl = RateControl::VariableRate;
        // A maximum that is missing or below the target is lifted to the target.
        highest = std::max(highest, parameters.MaxKbps * unit);
        settings.maximumRate = highest;
    } else {
        return false;
    }
    constexpr int64_t kSeconds = 1;
    // A buffer of 750 gives 750 * 1000 * 8 = 6,000,000 bits. Without a size it holds one second at
    // the highest rate.
    settings.bufferSize = parameters.BufferSizeInKB ? parameters.BufferSizeInKB * unit * kBitsOfByte
                                                    : highest * kSeconds;
    return settings.bitRate > 0;
}

bool SetFrames(VideoSettings& settings, const mfxFrameInfo& frames) {
    // The coded size is that of the crop; the surface may be larger, as for 1080 lines in a
    // surface of 1088.
    settings.width = frames.CropW;
    settings.height = frames.CropH;
    settings.frameRate = {int(frames.FrameRateExtN), int(frames.FrameRateExtD)};
    // With either part 0, the settings keep their default aspect.
    if (frames.AspectRatioW && frames.AspectRatioH)
        settings.pixelAspect = {frames.AspectRatioW, frames.AspectRatioH};
    settings.bits = frames.FourCC == MFX_FOURCC_P010 ? 10 : 8;
    if (frames.PicStruct == MFX_PICSTRUCT_FIELD_TFF)
        settings.fieldOrder = FieldOrder::TopFirst;
    else if (frames.PicStruct == MFX_PICSTRUCT_FIELD_BFF)
        settings.fieldOrder = FieldOrder::BottomFirst;
    else if (frames.PicStruct != MFX_PICSTRUCT_PROGRESSIVE)
        return false;
    const bool isKnown = frames.FourCC == MFX_FOURCC_NV12 || frames.FourCC == MFX_FOURCC_P010 ||
                         frames.FourCC == MFX_FOURCC_RGB4;
    // The 16-bit values are added as int, so a large offset can't wrap and pass as inside.
    return isKnown && frames.CropX + frames.CropW <= frames.Width &&
           frames.CropY + frames.CropH <= frames.Height;
}

// Key pictures are all IDR pictures, and B-pictures few: a sync point promises a picture that needs
// no further ones, so it must be known how many the encoder holds back.
bool SetStructure(VideoSettings& settings, const mfxInfoMFX& parameters) {
    constexpr int kBPictures = 2;
    // The codec belongs to the key, as the same profile number can mean different things in H.264
    // and HEVC.
    const auto profile = std::ranges::find_if(kProfiles, [&](const ProfileRow& row) {
        return row.codec == parameters.CodecId && row.code == parameters.CodecProfile;
    });
    if (profile == std::end(kProfiles) || parameters.EncodedOrder ||
        (settings.fieldOrder != FieldOrder::Progressive && !profile->hasFields))
        return false;
    settings.profile = profile->profile;
    settings.lookAhead = 0;
    // GopRefDist counts from one reference picture to the next: 1 means no B-pictures, 3 means
    // two, and 8 is cut to two. With 0 the choice is two, if the profile allows them.
    const int wanted = parameters.GopRefDist ? parameters.GopRefDist - 1 : kBPictures;
    settings.bPictures = profile->hasBPictures ? std::min(wanted, kBPictures) : 0;
    const Ratio& rate = settings.frameRate;
    // Without a distance, about one key picture a second: 30000/1001 gives 29, and a rate below
    // one picture a second gives 1. The caller has made sure that the denominator isn't 0.
    settings.keyDistance = parameters.GopPicSize ? parameters.GopPicSize
                                                 : std::max(rate.numerator / rate.denominator, 1);
    settings.slices = parameters.NumSlice;
    return true;
}

void SetLevel(VideoSettings& settings, const mfxInfoMFX& parameters) {
    const bool isHEVC = parameters.CodecId == MFX_CODEC_HEVC;
    // HEVC carries the tier as a flag within the level's number, so it is read here and masked out
    // below. For H.264 the number stays whole.
    settings.highTier = isHEVC && parameters.CodecLevel & MFX_TIER_HEVC_HIGH;
    settings.level = parameters.CodecLevel & ~(isHEVC ? MFX_TIER_HEVC_HIGH : 0);
    // Programs ask for buffers by rule of thumb, and read what they got.
    if (const auto limits =
            FindLevelLimits(settings.codec, settings.level, settings.profile, settings.highTier))
        settings.bufferSize = std::min(settings.bufferSize, limits->bufferSize);
}

bool SetExtensions(VideoSettings& settings, std::span<mfxExtBuffer* const> buffers) {
    for (const mfxExtBuffer* const buffer : buffers) {
        // One unknown, null or H.264 extension refuses the whole plan, so a program isn't left
        // believing that its wish was met. An empty list passes.
        if (!buffer || buffer->BufferId != MFX_EXTBUFF_VIDEO_SIGNAL_INFO ||
            settings.codec != VideoCodec::HEVC)
            return false;
        // The identifier checked above says which structure begins with this header.
        const auto& signal = *reinterpret_cast<const mfxExtVideoSignalInfo*>(buffer);
        settings.colors.isFullRange = signal.VideoFullRange != 0;
        // The three codes count only if marked as present; the range is taken in either case.
        if (signal.ColourDescriptionPresent) {
            settings.colors.primaries = signal.ColourPrimaries;
            settings.colors.transfer = signal.TransferCharacteristics;
            settings.colors.matrix = signal.MatrixCoefficients;
        }
    }
    return true;
}

} // namespace

std::optional<EncodingPlan> PlanEncoding(const mfxVideoParam& parameters, int threads) {
    constexpr int kLargestH264 = 4096, kLargestHEVC = 8192;
    const mfxInfoMFX& wanted = parameters.mfx;
    const bool isHEVC = wanted.CodecId == MFX_CODEC_HEVC;
    EncodingPlan plan{.frames = wanted.FrameInfo};
    VideoSettings& settings = plan.settings;
    // Any codec but HEVC passes for H.264 at first; the profile table, searched by the real codec,
    // then refuses the others.
    settings.codec = isHEVC ? VideoCodec::HEVC : VideoCodec::H264;
    settings.threads = threads;
    // The usage is an index into the table: 0 to 7 pass, 8 is refused.
    if (wanted.TargetUsage >= std::size(kSpeeds))
        return std::nullopt;
    settings.speed = kSpeeds[wanted.TargetUsage];
    // The order matters: the denominator is checked before SetStructure divides by it, and
    // SetStructure needs the field order from SetFrames.
    if (!SetFrames(settings, wanted.FrameInfo) || settings.frameRate.denominator < 1 ||
        !SetRate(settings, wanted) || !SetStructure(settings, wanted) ||
        !SetExtensions(settings, {parameters.ExtParam, parameters.NumExtParam}))
        return std::nullopt;
    SetLevel(settings, wanted);
    // The larger side counts, so upright pictures have the same limit. H.264 is held to 8 bits,
    // which rules out P010 there.
    if (std::max(settings.width, settings.height) > (isHEVC ? kLargestHEVC : kLargestH264) ||
        (!isHEVC && settings.bits > 8) || !FindFault(settings).empty())
        return std::nullopt;
    return plan;
}

mfxU32 LargestPicture(const EncodingPlan& plan) {
    constexpr int64_t kUnit = kThousand * kBitsOfByte;
    // In thousands of bytes, rounded up: 6,000,000 bits give 750, one bit more gives 751. The
    // buffer size serves as the bound for a single picture, and EncodeFrame asks for this much
    // room.
    return mfxU32((plan.settings.bufferSize + kUnit - 1) / kUnit);
}

void DescribeEncoding(const EncodingPlan& plan, mfxInfoMFX& description) {
    const VideoSettings& settings = plan.settings;
    const auto inThousands = [](int64_t bits) {
        return mfxU32((bits + kThousand - 1) / kThousand);
    };
    const mfxU32 target = inThousands(settings.bitRate);
    // Constant rate sets no maximum of its own, so the target stands in for it.
    const mfxU32 highest = std::max(target, inThousands(settings.maximumRate));
    const mfxU32 buffer = LargestPicture(plan);
    // One multiplier serves all three values, so the largest decides. For 100,000 it is 100,000 /
    // 65,535 + 1 = 2, and the field holds 50,000.
    const mfxU32 unit = std::max(highest, buffer) / UINT16_MAX + 1;
    // Rounded up, so that value times multiplier is never less than the real one and a buffer
    // sized by it suffices.
    const auto inUnits = [unit](mfxU32 value) { return mfxU16((value + unit - 1) / unit); };
    description.BRCParamMultiplier = mfxU16(unit);
    description.TargetKbps = inUnits(target);
    description.MaxKbps = inUnits(highest);
    description.BufferSizeInKB = inUnits(buffer);
    description.GopPicSize = mfxU16(settings.keyDistance);
    // The reverse of SetStructure: two B-pictures are told as a distance of 3.
    description.GopRefDist = mfxU16(settings.bPictures.value_or(0) + 1);
    description.FrameInfo = plan.frames;
}

} // namespace VPLRuntime
