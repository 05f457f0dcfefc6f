/*
 * Decides whether video settings can be encoded and names the first reason why not. FindFault runs
 * one checker per subject, from the picture's shape to the level, and stops at the first that
 * returns text; an empty string means no fault. Most checkers hand a list of conditions to
 * FirstBroken, while profiles are looked up in a table. The order matters, as later checkers count
 * on what earlier ones have ruled out.
 */
#include "FFmpegBridge/VideoSettings.h"

#include "FFmpegBridge/LevelLimits.h"

#include <algorithm>
#include <initializer_list>
#include <numeric>

namespace FFmpegBridge {

namespace {

// The condition is true when the setting is at fault, not when the rule is met.
struct Rule {
    bool broken;
    const char* reason;
};

// Returns the first broken rule's reason, so the order of a list decides which message the caller
// sees. The whole list is evaluated before this runs: a condition can't rely on an earlier rule
// having stopped the check, and must itself avoid null values or division by zero.
std::string FirstBroken(std::initializer_list<Rule> rules) {
    for (const Rule& rule : rules)
        if (rule.broken)
            return rule.reason;
    return {};
}

// One permitted combination. A profile that takes two bit depths has a row for each, because bits
// must match exactly.
struct ProfileRow {
    VideoCodec codec;
    VideoProfile profile;
    int bits;
    ChromaSampling chroma;
    bool hasFields;
    bool hasBPictures;
};

constexpr ChromaSampling k420 = ChromaSampling::Quarter420, k422 = ChromaSampling::Half422;

// What the encoders write under a profile's name: they give a stream the smallest one that it
// needs.
constexpr ProfileRow kProfiles[] = {
    {VideoCodec::H264, VideoProfile::Baseline, 8, k420, false, false},
    {VideoCodec::H264, VideoProfile::Main, 8, k420, true, true},
    {VideoCodec::H264, VideoProfile::High, 8, k420, true, true},
    {VideoCodec::H264, VideoProfile::High10, 10, k420, true, true},
    {VideoCodec::H264, VideoProfile::High422, 8, k422, true, true},
    {VideoCodec::H264, VideoProfile::High422, 10, k422, true, true},
    {VideoCodec::HEVC, VideoProfile::Main, 8, k420, false, true},
    {VideoCodec::HEVC, VideoProfile::Main10, 10, k420, false, true},
    {VideoCodec::HEVC, VideoProfile::Main422_10, 8, k422, false, true},
    {VideoCodec::HEVC, VideoProfile::Main422_10, 10, k422, false, true},
};

// B-pictures that are not set count as none here, so Baseline accepts settings that leave them
// open but refuses a number above zero.
bool Allows(const ProfileRow& row, const VideoSettings& settings) {
    return row.codec == settings.codec && row.bits == settings.bits &&
           row.chroma == settings.chroma &&
           (row.hasFields || settings.fieldOrder == FieldOrder::Progressive) &&
           (row.hasBPictures || settings.bPictures.value_or(0) == 0);
}

// Checks size, sampling, frame rate and pixel shape. FindLevelFault relies on the positive frame
// rate and sides established here.
std::string FindPictureFault(const VideoSettings& settings) {
    constexpr int kSmallestSide = 16, kLargestSide = 16384;
    // libx265 writes pictures with a side below 32 up to level 4.1, which ends at 4216 columns.
    constexpr int kSmallestBlock = 32, kLongestNarrow = 4216;
    const auto [shortSide, longSide] = std::minmax(settings.width, settings.height);
    const bool isInterlaced = settings.fieldOrder != FieldOrder::Progressive;
    // Rows of chroma in 4:2:0 cover two rows of luma, and two fields double that. Interlaced 4:2:0
    // therefore needs a multiple of 4: 1080 rows pass and 1082 don't, though 1082 would do for a
    // progressive picture.
    const int rowStep = (settings.chroma == k420 ? 2 : 1) * (isInterlaced ? 2 : 1);
    // The pixel aspect ratio is measured in lowest terms: 131072:65536 is 2:1 and passes, while
    // 70000:1 can't be reduced and fails. The divisor is at least 1 because a ratio of 0:0, whose
    // greatest common divisor is 0, is still divided here although an earlier rule refuses it.
    return FirstBroken({
        {shortSide < kSmallestSide, "the picture is too small"},
        {longSide > kLargestSide, "the picture is too large"},
        {settings.codec == VideoCodec::HEVC && shortSide < kSmallestBlock &&
             longSide > kLongestNarrow,
         "the picture is too narrow for its length"},
        {settings.width % 2 != 0, "the width is odd"},
        {settings.height % rowStep != 0, "the height doesn't hold whole chroma rows of each field"},
        {settings.chroma != k420 && settings.chroma != k422, "chroma is neither 4:2:0 nor 4:2:2"},
        {settings.bits != 8 && settings.bits != 10, "samples have neither 8 nor 10 bits"},
        {isInterlaced && settings.codec == VideoCodec::HEVC, "HEVC is written in frames only"},
        {settings.frameRate.numerator < 1 || settings.frameRate.denominator < 1,
         "the frame rate is not positive"},
        {settings.pixelAspect.numerator < 1 || settings.pixelAspect.denominator < 1,
         "the pixel aspect ratio is not positive"},
        {std::max(settings.pixelAspect.numerator, settings.pixelAspect.denominator) /
                 std::max<int64_t>(std::gcd(int64_t{settings.pixelAspect.numerator},
                                            int64_t{settings.pixelAspect.denominator}),
                                   1) >
             UINT16_MAX,
         "the pixel aspect ratio needs more than 16 bits"},
    });
}

// The automatic profile passes at once, leaving bad combinations of codec and samples to the other
// checkers. A named one needs a single matching row: High422 with 10 bits fails on its 8-bit row
// and passes on the next.
std::string FindProfileFault(const VideoSettings& settings) {
    if (settings.profile == VideoProfile::Automatic)
        return {};
    if (settings.codec == VideoCodec::H264 && settings.rateControl == RateControl::Lossless)
        return "no profile but the automatic one is lossless";
    for (const ProfileRow& row : kProfiles)
        if (row.profile == settings.profile && Allows(row, settings))
            return {};
    return "the profile doesn't go with codec, samples, fields or B-pictures";
}

// Checks that the numbers given belong to the kind of rate control chosen. Zero stands for a
// maximum or buffer that isn't given, and skips their range checks. A constant or variable rate
// can't leave out its bit rate, as zero lies outside of the range.
std::string FindRateFault(const VideoSettings& settings) {
    constexpr int64_t kLowest = 1000, kHighest = 2'000'000'000; // the encoders count in thousands
    const bool isQuality = settings.rateControl == RateControl::ConstantQuality;
    const bool hasRate = settings.rateControl == RateControl::ConstantRate ||
                         settings.rateControl == RateControl::VariableRate;
    const auto isOutside = [](int64_t rate) { return rate < kLowest || rate > kHighest; };
    const bool isVariable = settings.rateControl == RateControl::VariableRate;
    // A constant rate may have a buffer without a maximum, but a variable rate needs both. With an
    // average of 5,000,000, a maximum of 4,000,000 is in range and still refused for being below
    // the average.
    return FirstBroken({
        {isQuality && !(settings.quality >= 0 && settings.quality <= 51),
         "the quality is outside of 0 to 51"},
        {hasRate && isOutside(settings.bitRate), "the bit rate is outside of 1 kbit/s to 2 Gbit/s"},
        {settings.bitRate != 0 && !hasRate, "only a constant or variable rate has a number"},
        {settings.maximumRate != 0 && !isVariable, "only a variable rate has a maximum"},
        {settings.maximumRate != 0 && isOutside(settings.maximumRate),
         "the highest bit rate is outside of 1 kbit/s to 2 Gbit/s"},
        {settings.maximumRate != 0 && settings.maximumRate < settings.bitRate,
         "the highest bit rate is below the average"},
        {settings.bufferSize != 0 && isOutside(settings.bufferSize),
         "the buffer size is outside of 1 kbit to 2 Gbit"},
        {settings.bufferSize != 0 && isVariable && settings.maximumRate == 0,
         "a buffer needs a highest bit rate"},
        {settings.bufferSize != 0 && !hasRate, "a buffer needs a bit rate"},
        {settings.pass != EncoderPass::Single && !isVariable, "two passes need a variable rate"},
        {settings.pass != EncoderPass::Single && settings.statisticsFile.empty(),
         "two passes need a statistics file"},
    });
}

std::string FindStructureFault(const VideoSettings& settings) {
    constexpr int kMostBPictures = 16, kLongestLookAhead = 250;
    // Unset counts as zero, so a pyramid needs an explicit number. The rule on open groups looks
    // at the optional itself: it refuses an explicit zero but lets an unset value pass.
    const int bPictures = settings.bPictures.value_or(0);
    // The most slices follow from the height in whole rows of blocks. For 1080 rows that is 16 in
    // HEVC, 67 in progressive H.264 and 33 in interlaced H.264. The lower bound of 1 in the rule
    // below lets a picture of less than one such row still have one slice, and zero slices pass
    // too.
    const int rowsOfSlice = settings.codec == VideoCodec::HEVC               ? 64
                            : settings.fieldOrder == FieldOrder::Progressive ? 16
                                                                             : 32;
    return FirstBroken({
        {settings.keyDistance < 0, "the key distance is negative"},
        {bPictures < 0 || bPictures > kMostBPictures, "the B-pictures are outside of 0 to 16"},
        {bPictures > 0 && settings.codec == VideoCodec::H264 &&
             settings.rateControl == RateControl::Lossless,
         "lossless H.264 has no B-pictures"}, // in libx264
        {settings.bPyramid && bPictures < 2, "a pyramid needs two B-pictures"},
        {settings.openGroups && settings.bPictures && bPictures == 0,
         "open groups need B-pictures"},
        {settings.lookAhead && (*settings.lookAhead < 0 || *settings.lookAhead > kLongestLookAhead),
         "the look-ahead is outside of 0 to 250"},
        // libx265 would then hold back more pictures than it can say beforehand.
        {settings.lookAhead && bPictures > 0 && settings.codec == VideoCodec::HEVC,
         "HEVC has no B-pictures with a given look-ahead"},
        {settings.slices < 0 || settings.slices > std::max(settings.height / rowsOfSlice, 1),
         "a slice needs a row of blocks"},
        {settings.threads < 0, "the number of threads is negative"},
    });
}

std::string FindColorFault(const VideoSettings& settings) {
    constexpr int kReserved = 3, kLastPrimaries = 12, kLastTransfer = 18, kLastMatrix = 14;
    // The three kinds of code share this test and differ in their last value. Code 2 passes, while
    // 0 and 3 fail for each kind, the matrix included.
    const auto isKnown = [](int code, int last) {
        return code >= 1 && code <= last && code != kReserved;
    };
    const auto& display = settings.masteringDisplay;
    constexpr uint32_t kUnit = 50000; // of the coordinates
    // The coordinates are unsigned steps of 1/50000, so only the upper end needs a test: 50000 is
    // exactly 1.0 and still passes.
    const auto isInside = [](MasteringDisplay::Point point) {
        return point.x <= kUnit && point.y <= kUnit;
    };
    // Without a mastering display, the check of the optional comes first in both rules and keeps
    // its values from being read.
    return FirstBroken({
        {!isKnown(settings.colors.primaries, kLastPrimaries), "unknown color primaries"},
        {!isKnown(settings.colors.transfer, kLastTransfer), "unknown transfer characteristics"},
        {!isKnown(settings.colors.matrix, kLastMatrix), "unknown matrix coefficients"},
        {display && !(isInside(display->green) && isInside(display->blue) &&
                      isInside(display->red) && isInside(display->white)),
         "a color of the mastering display is outside of the diagram"},
        {display && display->minimumLuminance >= display->maximumLuminance,
         "the mastering display's black is not below its white"},
    });
}

// Expects a positive block. 1080 in blocks of 16 gives 1095 / 16 = 68 whole blocks, so 1088; a
// side that already fits stays as it is.
int64_t RoundUp(int64_t side, int64_t block) {
    return (side + block - 1) / block * block;
}

// Compares the settings with the limits of the level asked for. Level 0 means that none was, and
// nothing is checked.
std::string FindLevelFault(const VideoSettings& settings) {
    if (settings.level == 0)
        return {};
    auto limits =
        FindLevelLimits(settings.codec, settings.level, settings.profile, settings.highTier);
    // Where the high tier has no limits, the ones without it apply, so asking for that tier is no
    // fault by itself.
    if (!limits) // High tier is a permission, and the low levels have no such tier
        limits = FindLevelLimits(settings.codec, settings.level, settings.profile, false);
    if (!limits)
        return "the codec has no such level";
    const bool isH264 = settings.codec == VideoCodec::H264;
    const int64_t block = isH264 ? 16 : 8;
    const int64_t rows = isH264 && settings.fieldOrder != FieldOrder::Progressive ? 32 : block;
    // Levels are compared by whole blocks, not by visible samples. H.264 at 1920 × 1080 counts as
    // 1920 × 1088 = 2,088,960 samples, which at 30 pictures a second makes 62,668,800.
    const int64_t width = RoundUp(settings.width, block), height = RoundUp(settings.height, rows);
    const double rate = double(settings.frameRate.numerator) / settings.frameRate.denominator;
    // A maximum that isn't given is zero, so the larger of the two rates is then the average.
    // Where both are given, the maximum has to fit the level.
    return FirstBroken({
        {width * height > limits->pictureSamples || std::max(width, height) > limits->longestSide,
         "the picture is too large for the level"},
        {double(width * height) * rate > double(limits->samplesPerSecond),
         "the frame rate is too high for the level"},
        {std::max(settings.bitRate, settings.maximumRate) > limits->bitRate,
         "the bit rate is too high for the level"},
        {settings.bufferSize > limits->bufferSize, "the buffer is too large for the level"},
    });
}

} // namespace

// FindPictureFault has to stay ahead of FindLevelFault, which divides by the frame rate's
// denominator and rounds the sides up without checking them again.
std::string FindFault(const VideoSettings& settings) {
    for (const auto find : {FindPictureFault, FindProfileFault, FindRateFault, FindStructureFault,
                            FindColorFault, FindLevelFault})
        if (std::string fault = find(settings); !fault.empty())
            return fault;
    return {};
}

} // namespace FFmpegBridge
