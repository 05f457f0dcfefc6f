#include "FFmpegBridge/VideoDescription.h"

#include "FFmpeg/CodecContext.h"
#include "FFmpegBridge/StreamHeader.h"
#include "FFmpegBridge/StreamUnits.h"
#include "Headers/ParameterSets.h"

#include <algorithm>

namespace FFmpegBridge {

namespace {

struct LeadingSets {
    std::vector<uint8_t> bytes;
    size_t end = 0; // in the picture
    std::span<const uint8_t> firstSlice;
};

LeadingSets FindSets(VideoCodec codec, std::span<const uint8_t> picture) {
    LeadingSets sets;
    StreamUnits units(codec, picture);
    while (const std::optional<StreamUnit> unit = units.Next()) {
        if (unit->role == UnitRole::FirstSlice) {
            sets.firstSlice = unit->bytes;
            break;
        }
        if (unit->role != UnitRole::ParameterSet)
            continue;
        sets.bytes.insert(sets.bytes.end(), unit->bytes.begin(), unit->bytes.end());
        sets.end = size_t(unit->bytes.data() + unit->bytes.size() - picture.data());
    }
    return sets;
}

bool DescribeH264(const LeadingSets& sets, VideoDescription& description) {
    const UnitSyntax syntax(false, {});
    const std::optional<Unit> slice = UnitReader(syntax, sets.firstSlice).Next();
    const ParameterSets known(syntax, sets.bytes);
    const SequenceSet* const sequence = slice ? known.FindForSlice(*slice) : nullptr;
    if (!sequence)
        return false;
    description.colors = sequence->colors;
    description.pixelAspect = sequence->pixelAspect;
    return true;
}

// libavcodec's decoder reads its sets as soon as it opens; that of H.264 waits for a picture.
bool DescribeHEVC(const LeadingSets& sets, VideoDescription& description) {
    const CodecContextOwner context = MakeDecoderContext(
        {.codec = CodecName(VideoCodec::HEVC), .extradata = sets.bytes, .threads = 1});
    if (!context || avcodec_open2(context.get(), nullptr, nullptr) < 0 || context->width == 0)
        return false;
    description.colors = {context->color_primaries, context->color_trc, context->colorspace,
                          context->color_range == AVCOL_RANGE_JPEG};
    description.pixelAspect = {context->sample_aspect_ratio.num, context->sample_aspect_ratio.den};
    return true;
}

FieldOrder FieldOrderOf(const SampleHeader& header) {
    return !header.isInterlaced     ? FieldOrder::Progressive
           : header.isTopFieldFirst ? FieldOrder::TopFirst
                                    : FieldOrder::BottomFirst;
}

} // namespace

std::optional<VideoDescription> DescribeVideo(VideoCodec codec,
                                              std::span<const uint8_t> keyPicture) {
    const LeadingSets sets = FindSets(codec, keyPicture);
    const auto header = StreamHeader::Open(CodecName(codec))->Read(keyPicture);
    VideoDescription description{sets.bytes};
    if (!header || sets.bytes.empty() ||
        !(codec == VideoCodec::H264 ? DescribeH264 : DescribeHEVC)(sets, description))
        return std::nullopt;
    if (description.pixelAspect.numerator < 1 || description.pixelAspect.denominator < 1)
        description.pixelAspect = {1, 1};
    description.fieldOrder = FieldOrderOf(*header);
    return description;
}

std::span<const uint8_t> SkipKnownSets(VideoCodec codec, std::span<const uint8_t> picture,
                                       std::span<const uint8_t> knownSets) {
    const LeadingSets sets = FindSets(codec, picture);
    return std::ranges::equal(sets.bytes, knownSets) ? picture.subspan(sets.end) : picture;
}

} // namespace FFmpegBridge
