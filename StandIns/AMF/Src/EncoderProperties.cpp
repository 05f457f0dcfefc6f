/*
 * Declares which properties each encoder has, with defaults and ranges, and translates their
 * values into settings for the FFmpeg bridge. DescribeEncoder supplies the list for a property
 * table; PlanStream reads such a table through Reader, handles what both codecs share and leaves
 * the rest to ReadH264 or ReadHEVC. The two halves depend on each other: a name that is read must
 * be described with the same type, and some ranges bound array indexes, so widening them means
 * extending the arrays. The picture size isn't taken from the properties.
 */
#include "EncoderProperties.h"

namespace AMFRuntime {

using namespace amf;
using namespace FFmpegBridge;

namespace {

constexpr AMFSize kAnySize[2]{{0, 0}, {INT32_MAX, INT32_MAX}};
constexpr AMFRate kSlowest{1, 1}, kUsual{30, 1}, kFastest{1000, 1};
constexpr AMFRatio kNarrowest{1, 65535}, kSquare{1, 1}, kWidest{65535, 1};

// No minimum and maximum are given, so the table accepts both values.
PropertyDescription Flag(std::u16string_view name) {
    return {name, false};
}

PropertyDescription Number(std::u16string_view name, int64_t defaultValue, int64_t minimum,
                           int64_t maximum) {
    return {name, defaultValue, minimum, maximum};
}

// Numbers that this runtime knows in one meaning only.
PropertyDescription Only(std::u16string_view name, int64_t value) {
    // The default is also the minimum and the maximum: setting `BPicturesPattern` to 0 succeeds,
    // and 1 gives AMF_PROPERTY_RANGE.
    return Number(name, value, value, value);
}

std::vector<PropertyDescription> DescribeH264() {
    constexpr int64_t kHighestRate = 300'000'000;
    return {
        Only(u"Usage", 0),
        Only(u"BPicturesPattern", 0),
        Number(u"QualityPreset", 0, 0, 2), // balanced, fast, good
        {u"FrameSize", AMFSize{}, kAnySize[0], kAnySize[1]},
        {u"FrameRate", kUsual, kSlowest, kFastest},
        {u"AspectRatio", kSquare, kNarrowest, kWidest},
        Flag(u"FillerDataEnable"),
        Number(u"RateControlMethod", 2, 1, 2), // constant, variable below a peak
        Number(u"TargetBitrate", 20'000'000, 0, kHighestRate),
        Number(u"PeakBitrate", 30'000'000, 0, kHighestRate),
        Number(u"IDRPeriod", 30, 0, 1000), // 0: the first picture only
        Number(u"HeaderInsertionSpacing", 0, 0, 1000),
        Number(u"Profile", 77, 66, 100),
        Number(u"ProfileLevel", 42, 10, 62),
        Number(u"ScanType", 0, 0, 1),         // 1: interlaced
        Number(u"PictureStructure", 1, 1, 3), // frame, top field first, bottom field first
    };
}

std::vector<PropertyDescription> DescribeHEVC() {
    constexpr int64_t kHighestRate = 800'000'000;
    return {
        Only(u"HevcUsage", 0),
        Number(u"HevcQualityPreset", 5, 0, 10), // 0 good, 5 balanced, 10 fast
        {u"HevcFrameSize", AMFSize{}, kAnySize[0], kAnySize[1]},
        {u"HevcFrameRate", kUsual, kSlowest, kFastest},
        {u"HevcAspectRatio", kSquare, kNarrowest, kWidest},
        Flag(u"HevcFillerDataEnable"),
        Number(u"HevcRateControlMethod", 2, 2, 3), // variable below a peak, constant
        Number(u"HevcTargetBitrate", 20'000'000, 0, kHighestRate),
        Number(u"HevcPeakBitrate", 30'000'000, 0, kHighestRate),
        Number(u"HevcGOPSize", 30, 0, 1000), // 0: endless
        Only(u"HevcGOPSPerIDR", 1),
        Number(u"HevcProfile", 1, 1, 2), // Main, Main 10
        Number(u"HevcColorBitDepth", 8, 8, 10),
        Number(u"HevcProfileLevel", 186, 30, 186), // 30 times the level
        Number(u"HevcTier", 0, 0, 1),              // 1: High
        // Numbers of H.273, 0 for unspecified.
        Number(u"HevcOutColorPrimaries", 0, 0, 22),
        Number(u"HevcOutColorTransferChar", 0, 0, 18),
        Number(u"HevcOutColorProfile", -1, -1, 2), // unknown, BT.601, BT.709, BT.2020
    };
}

// The same properties have longer names with HEVC.
class Reader {
public:
    // Keeps a reference to the table, which has to outlive the reader.
    Reader(VideoCodec codec, const PropertyTable& properties)
        : mPrefix(codec == VideoCodec::HEVC ? u"Hevc" : u""), mProperties(properties) {}

    template<typename T>
    T Read(std::u16string_view name) const {
        // "FrameRate" is looked up as it stands for H.264 and as "HevcFrameRate" for HEVC. A name
        // that isn't described, or another type than the described one, makes the table's Read
        // throw.
        return mProperties.Read<T>(mPrefix + std::u16string(name));
    }
    // The ranges of all numbers read this way fit in an int. Bit rates go through Read<int64_t>
    // instead.
    int Number(std::u16string_view name) const { return int(Read<int64_t>(name)); }

    template<typename Fraction>
    Ratio ReadRatio(std::u16string_view name) const {
        // Serves frame rates and pixel aspects alike. The denominator isn't zero, because the
        // table's range check refuses such fractions.
        const auto fraction = Read<Fraction>(name);
        return {int(fraction.numerator), int(fraction.denominator)};
    }

private:
    const std::u16string mPrefix;
    const PropertyTable& mProperties;
};

void ReadRates(const Reader& properties, VideoSettings& settings, bool isConstant) {
    settings.bitRate = properties.Read<int64_t>(u"TargetBitrate");
    // A constant rate needs filler data to pad pictures that turn out small. Without it, the
    // stream is coded as variable with the target as its peak: at a target of 20,000,000 and a
    // peak of 30,000,000, the constant method is limited to 20,000,000 and the variable one to
    // 30,000,000.
    if (isConstant && properties.Read<bool>(u"FillerDataEnable")) {
        settings.rateControl = RateControl::ConstantRate;
        return;
    }
    settings.rateControl = RateControl::VariableRate;
    settings.maximumRate = isConstant ? settings.bitRate : properties.Read<int64_t>(u"PeakBitrate");
}

VideoProfile H264Profile(int profile) {
    switch (profile) {
    case 66:
        return VideoProfile::Baseline;
    case 77:
        return VideoProfile::Main;
    case 100:
        return VideoProfile::High;
    // The table accepts every number from 66 to 100, so others such as 88 arrive here and leave
    // the choice to the encoder.
    default:
        return VideoProfile::Automatic;
    }
}

void ReadH264(const Reader& properties, StreamPlan& plan) {
    constexpr EncoderSpeed kSpeeds[] = {EncoderSpeed::Medium, EncoderSpeed::Veryfast,
                                        EncoderSpeed::Slow};
    VideoSettings& settings = plan.settings;
    // The property's range of 0 to 2 keeps this index inside the array, whose order is balanced,
    // fast, good.
    settings.speed = kSpeeds[properties.Number(u"QualityPreset")];
    settings.profile = H264Profile(properties.Number(u"Profile"));
    settings.level = properties.Number(u"ProfileLevel");
    settings.keyDistance = properties.Number(u"IDRPeriod");
    plan.headerSpacing = properties.Number(u"HeaderInsertionSpacing");
    // Progressive streams keep the default field order. An interlaced one is bottom field first
    // for 3 only; 1, which stands for whole frames, counts as top field first like 2.
    if (properties.Number(u"ScanType") == 1)
        settings.fieldOrder = properties.Number(u"PictureStructure") == 3 ? FieldOrder::BottomFirst
                                                                          : FieldOrder::TopFirst;
}

void ReadHEVC(const Reader& properties, StreamPlan& plan) {
    // Matrix codes of H.273, indexed by the profile plus one: -1 gives 2 (unspecified), 0 gives 6
    // (BT.601), 1 gives 1 (BT.709) and 2 gives 9 (BT.2020).
    constexpr int kMatrices[] = {2, 6, 1, 9};
    // The properties say 0 for unspecified where H.273 says 2; other numbers are the same in both.
    const auto toCode = [](int number) { return number == 0 ? 2 : number; };
    VideoSettings& settings = plan.settings;
    const int preset = properties.Number(u"QualityPreset");
    // Only the two ends of the scale are told apart; everything from 1 to 9 is coded at medium
    // speed.
    settings.speed = preset == 10  ? EncoderSpeed::Veryfast
                     : preset == 0 ? EncoderSpeed::Slow
                                   : EncoderSpeed::Medium;
    settings.bits = properties.Number(u"ColorBitDepth");
    settings.profile =
        properties.Number(u"Profile") == 2 ? VideoProfile::Main10 : VideoProfile::Main;
    // From 30 times the level to 10 times, the scale that H.264 uses already: 186 becomes 62,
    // which is level 6.2.
    settings.level = properties.Number(u"ProfileLevel") / 3;
    settings.highTier = properties.Number(u"Tier") == 1;
    // Parameter sets come as often as key pictures. With 0 there is one key picture at the start,
    // and they come with that one only.
    settings.keyDistance = plan.headerSpacing = properties.Number(u"GOPSize");
    settings.colors = {toCode(properties.Number(u"OutColorPrimaries")),
                       toCode(properties.Number(u"OutColorTransferChar")),
                       kMatrices[properties.Number(u"OutColorProfile") + 1]};
}

} // namespace

std::vector<PropertyDescription> DescribeEncoder(VideoCodec codec) {
    return codec == VideoCodec::H264 ? DescribeH264() : DescribeHEVC();
}

std::optional<StreamPlan> PlanStream(VideoCodec codec, const PropertyTable& table) {
    const Reader properties(codec, table);
    // The codecs number their methods differently: constant is 1 for H.264 and 3 for HEVC, while 2
    // means variable in both.
    const bool isConstant =
        properties.Number(u"RateControlMethod") == (codec == VideoCodec::H264 ? 1 : 3);
    // Filler data belongs to a constant rate, so asking for it with a variable one is the
    // contradiction that yields no plan.
    if (!isConstant && properties.Read<bool>(u"FillerDataEnable"))
        return {};

    StreamPlan plan;
    VideoSettings& settings = plan.settings;
    settings.codec = codec;
    settings.frameRate = properties.ReadRatio<AMFRate>(u"FrameRate");
    settings.pixelAspect = properties.ReadRatio<AMFRatio>(u"AspectRatio");
    settings.lookAhead = 0; // each picture leaves at once
    settings.repeatHeaders = false;
    ReadRates(properties, settings, isConstant);
    codec == VideoCodec::H264 ? ReadH264(properties, plan) : ReadHEVC(properties, plan);
    return plan;
}

} // namespace AMFRuntime
