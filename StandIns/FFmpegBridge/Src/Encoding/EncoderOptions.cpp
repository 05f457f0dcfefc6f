#include "Encoding/EncoderOptions.h"

#include <algorithm>
#include <cstdio>
#include <numeric>

extern "C" {
#include <libavutil/opt.h>
}

namespace FFmpegBridge {

namespace {

// Both encoders read most settings under the same names, as text.
class Options {
public:
    ~Options() { av_dict_free(&mValues); }
    void Set(const char* name, const std::string& value) {
        av_dict_set(&mValues, name, value.c_str(), 0);
    }
    void Set(const char* name, int64_t value) { Set(name, std::to_string(value)); }

    AVDictionary* mValues = nullptr;
};

constexpr const char* kSpeeds[] = {"ultrafast", "superfast", "veryfast", "faster",   "fast",
                                   "medium",    "slow",      "slower",   "veryslow", "placebo"};

const char* ProfileName(VideoProfile profile) {
    switch (profile) {
    case VideoProfile::Automatic:
        return nullptr;
    case VideoProfile::Baseline:
        return "baseline";
    case VideoProfile::Main:
        return "main";
    case VideoProfile::High:
        return "high";
    case VideoProfile::High10:
        return "high10";
    case VideoProfile::High422:
        return "high422";
    case VideoProfile::Main10:
        return "main10";
    case VideoProfile::Main422_10:
        return "main422-10";
    }
    return nullptr;
}

int64_t Thousands(int64_t bits) {
    return (bits + 500) / 1000;
}

int64_t HighestRate(const VideoSettings& settings) {
    return settings.rateControl == RateControl::ConstantRate ? settings.bitRate
                                                             : settings.maximumRate;
}

void SetRate(Options& options, const VideoSettings& settings) {
    if (settings.bitRate == 0)
        return;
    options.Set("bitrate", Thousands(settings.bitRate));
    if (const int64_t highest = HighestRate(settings)) {
        options.Set("vbv-maxrate", Thousands(highest));
        options.Set("vbv-bufsize", Thousands(settings.bufferSize ? settings.bufferSize : highest));
    }
}

void SetStructure(Options& options, const VideoSettings& settings) {
    constexpr int kEndless = 1 << 30;
    const int keyDistance = settings.keyDistance > 0 ? settings.keyDistance : kEndless;
    options.Set("keyint", keyDistance);
    options.Set("min-keyint", keyDistance);
    options.Set("scenecut", 0);
    options.Set("open-gop", settings.openGroups);
    if (settings.bPictures) {
        options.Set("bframes", *settings.bPictures);
        options.Set("b-adapt", 0);
    }
    if (settings.slices > 0)
        options.Set("slices", settings.slices);
    options.Set("aud", settings.delimiters);
    options.Set("repeat-headers", settings.repeatHeaders);
}

std::string DisplayText(const MasteringDisplay& display) {
    char text[160];
    std::snprintf(text, sizeof(text), "G(%u,%u)B(%u,%u)R(%u,%u)WP(%u,%u)L(%u,%u)", display.green.x,
                  display.green.y, display.blue.x, display.blue.y, display.red.x, display.red.y,
                  display.white.x, display.white.y, display.maximumLuminance,
                  display.minimumLuminance);
    return text;
}

std::string LightText(const ContentLight& light) {
    return std::to_string(light.maximum) + ',' + std::to_string(light.maximumPictureAverage);
}

std::string AspectText(const Ratio& aspect) {
    const int divisor = std::gcd(aspect.numerator, aspect.denominator);
    return std::to_string(aspect.numerator / divisor) + ':' +
           std::to_string(aspect.denominator / divisor);
}

void SetCommon(Options& options, const VideoSettings& settings) {
    SetRate(options, settings);
    SetStructure(options, settings);
    options.Set("sar", AspectText(settings.pixelAspect));
}

// Neither looking ahead nor B-pictures reach beyond the next key picture.
int UpToKeyPicture(const VideoSettings& settings, int pictures) {
    return settings.keyDistance > 0 ? std::min(pictures, settings.keyDistance - 1) : pictures;
}

// With a given look-ahead, threads share each picture, and each of them writes one slice of at
// least four rows of macroblocks. Other numbers of slices are written by a single thread.
int ThreadsOf(const VideoSettings& settings) {
    if (!settings.lookAhead || settings.slices == 0 || settings.threads == 1)
        return settings.threads;
    return settings.slices * 4 * 16 <= settings.height ? settings.slices : 1;
}

void SetH264Tools(Options& options, const VideoSettings& settings) {
    // Fast presets do without these, and the stream then carries a smaller profile's name.
    if (settings.profile == VideoProfile::Main || settings.profile == VideoProfile::High)
        options.Set("cabac", 1);
    if (settings.profile == VideoProfile::High)
        options.Set("8x8dct", 1);
    if (settings.fieldOrder != FieldOrder::Progressive) {
        options.Set(settings.fieldOrder == FieldOrder::TopFirst ? "tff" : "bff", 1);
        options.Set("weightp", 0); // the encoder has none for fields
    }
    if (settings.bPictures)
        options.Set("b-pyramid", settings.bPyramid ? "normal" : "none");
    if (settings.lookAhead) {
        options.Set("rc-lookahead", UpToKeyPicture(settings, *settings.lookAhead));
        options.Set("sync-lookahead", 0);
        options.Set("sliced-threads", 1);
        options.Set("mbtree", *settings.lookAhead > 0);
    }
    options.Set("force-cfr", 1); // else one more picture is held back
}

void SetH264(AVCodecContext* context, const VideoSettings& settings) {
    Options options;
    SetCommon(options, settings);
    SetH264Tools(options, settings);
    if (settings.rateControl == RateControl::Lossless)
        options.Set("qp", 0);
    if (settings.rateControl == RateControl::ConstantRate)
        options.Set("nal-hrd", "cbr");
    if (settings.masteringDisplay)
        options.Set("mastering-display", DisplayText(*settings.masteringDisplay));
    if (settings.contentLight)
        options.Set("cll", LightText(*settings.contentLight));
    av_opt_set_dict_val(context->priv_data, "x264-params", options.mValues, 0);

    // What libavcodec must know itself: it fits the reference pictures into the level, tells the
    // order of fields with each picture, and takes quick settings for a first pass.
    context->thread_count = ThreadsOf(settings);
    if (settings.level > 0)
        context->level = settings.level;
    if (settings.fieldOrder != FieldOrder::Progressive)
        context->flags |= AV_CODEC_FLAG_INTERLACED_DCT;
    if (settings.pass != EncoderPass::Single) {
        context->flags |=
            settings.pass == EncoderPass::First ? AV_CODEC_FLAG_PASS1 : AV_CODEC_FLAG_PASS2;
        av_opt_set(context->priv_data, "stats", settings.statisticsFile.c_str(), 0);
    }
}

// From level 5 on, blocks have at least 32 rows and columns. libx265 3.5 takes smaller ones for
// pictures that are smaller, and then crashes, or refuses the rate if it may choose the level.
int HEVCLevel(const VideoSettings& settings) {
    constexpr int kSmallestBlock = 32, kHighestBelow5 = 41;
    const bool isSmall = std::min(settings.width, settings.height) < kSmallestBlock;
    return isSmall && (settings.level == 0 || settings.level > kHighestBelow5) ? kHighestBelow5
                                                                               : settings.level;
}

void SetHEVCRate(Options& options, const VideoSettings& settings) {
    if (settings.rateControl == RateControl::Lossless)
        options.Set("lossless", 1);
    if (settings.rateControl == RateControl::ConstantRate) {
        options.Set("strict-cbr", 1);
        options.Set("hrd", 1);
    }
    if (const int level = HEVCLevel(settings))
        options.Set("level-idc", level);
    options.Set("high-tier", settings.highTier);
    if (settings.pass != EncoderPass::Single) {
        options.Set("pass", settings.pass == EncoderPass::First ? 1 : 2);
        options.Set("stats", settings.statisticsFile);
    }
}

void SetHEVC(AVCodecContext* context, const VideoSettings& settings) {
    Options options;
    SetCommon(options, settings);
    SetHEVCRate(options, settings);
    options.Set("log-level", "none");
    options.Set("info", 0); // else two kilobytes about itself with each key picture
    if (settings.bPictures)
        options.Set("b-pyramid", settings.bPyramid);
    if (settings.lookAhead) {
        options.Set("rc-lookahead", UpToKeyPicture(settings, *settings.lookAhead));
        options.Set("bframes", 0);
    }
    // With fewer than four blocks of 16 columns, libx265 3.5 writes beyond the end of this table.
    constexpr int kNarrowest = 49;
    if (settings.width < kNarrowest)
        options.Set("cutree", 0);
    if (settings.threads > 0)
        options.Set("pools", settings.threads);
    if (ForcesKeyPictures(settings)) {
        options.Set("keyint", 2);
        options.Set("min-keyint", 1);
        options.Set("bframes", 0);
        av_opt_set(context->priv_data, "forced-idr", "1", 0);
    }
    if (settings.masteringDisplay)
        options.Set("master-display", DisplayText(*settings.masteringDisplay));
    if (settings.contentLight)
        options.Set("max-cll", LightText(*settings.contentLight));
    av_opt_set_dict_val(context->priv_data, "x265-params", options.mValues, 0);

    // How many pictures libx265 works on side by side; 0 leaves that to it. Each further one is
    // held back.
    context->thread_count = settings.lookAhead || settings.threads == 1 ? 1 : 0;
}

AVPixelFormat PixelFormat(const VideoSettings& settings) {
    const bool is422 = settings.chroma == ChromaSampling::Half422;
    if (settings.bits > 8)
        return is422 ? AV_PIX_FMT_YUV422P10 : AV_PIX_FMT_YUV420P10;
    if (settings.codec == VideoCodec::H264)
        return is422 ? AV_PIX_FMT_NV16 : AV_PIX_FMT_NV12;
    return is422 ? AV_PIX_FMT_YUV422P : AV_PIX_FMT_YUV420P;
}

} // namespace

// libx265 gives streams with a key distance of 1 a profile of the range extensions, which many
// decoders refuse.
bool ForcesKeyPictures(const VideoSettings& settings) {
    return settings.codec == VideoCodec::HEVC && settings.keyDistance == 1 &&
           (settings.profile == VideoProfile::Main || settings.profile == VideoProfile::Main10);
}

PictureFormat EncoderFormat(const VideoSettings& settings) {
    const bool isBiPlanar = settings.codec == VideoCodec::H264 && settings.bits == 8;
    return {isBiPlanar ? SampleOrder::BiPlanar : SampleOrder::Planar, settings.chroma,
            uint8_t(settings.bits)};
}

CodecContextOwner MakeEncoderContext(const VideoSettings& settings) {
    const bool isH264 = settings.codec == VideoCodec::H264;
    const AVCodec* const codec = avcodec_find_encoder_by_name(isH264 ? "libx264" : "libx265");
    if (!codec)
        return nullptr;
    CodecContextOwner context(avcodec_alloc_context3(codec));
    if (!context)
        return nullptr;
    context->log_level_offset = kSilent;
    context->width = settings.width;
    context->height = settings.height;
    context->pix_fmt = PixelFormat(settings);
    context->framerate = {settings.frameRate.numerator, settings.frameRate.denominator};
    context->time_base = av_inv_q(context->framerate);
    context->flags |= AV_CODEC_FLAG_GLOBAL_HEADER; // gives the parameter sets at once
    context->color_primaries = AVColorPrimaries(settings.colors.primaries);
    context->color_trc = AVColorTransferCharacteristic(settings.colors.transfer);
    context->colorspace = AVColorSpace(settings.colors.matrix);
    context->color_range = settings.colors.isFullRange ? AVCOL_RANGE_JPEG : AVCOL_RANGE_MPEG;
    av_opt_set(context->priv_data, "preset", kSpeeds[size_t(settings.speed)], 0);
    if (settings.lookAhead == 0)
        av_opt_set(context->priv_data, "tune", "zerolatency", 0);
    if (settings.rateControl == RateControl::ConstantQuality)
        av_opt_set_double(context->priv_data, "crf", settings.quality, 0);
    if (const char* const profile = ProfileName(settings.profile))
        av_opt_set(context->priv_data, "profile", profile, 0);
    isH264 ? SetH264(context.get(), settings) : SetHEVC(context.get(), settings);
    return context;
}

std::optional<int> PicturesHeldBack(const VideoSettings& settings) {
    if (!settings.lookAhead)
        return {};
    const int lookAhead = UpToKeyPicture(settings, *settings.lookAhead);
    if (settings.codec == VideoCodec::HEVC)
        return lookAhead > 0 ? lookAhead + 3 : 0; // libx265 decides about some pictures at once
    if (settings.rateControl == RateControl::Lossless) // libx264 then never looks ahead
        return 0;
    return std::max(lookAhead, UpToKeyPicture(settings, settings.bPictures.value_or(0)));
}

} // namespace FFmpegBridge
