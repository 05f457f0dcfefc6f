#include "Decoding/CutSlices.h"

#include "Headers/Units.h"

#include <cstring>

namespace FFmpegBridge {
namespace {

// Lengths before the units tell the decoder of a cut, and parameter sets must stay as they are.
bool MayHideCut(const AVCodecContext& codec, std::span<const uint8_t> sample) {
    if (codec.codec_id != AV_CODEC_ID_HEVC)
        return false;
    const UnitSyntax syntax(true, {codec.extradata, size_t(codec.extradata_size)});
    if (syntax.LengthBytes() > 0)
        return false;
    std::span<const uint8_t> last;
    for (auto rest = SkipStartCode(sample); !rest.empty(); rest = SkipStartCode(rest))
        last = rest;
    const std::optional<Unit> unit = syntax.Parse(last);
    return unit && unit->kind == UnitKind::Slice;
}

// Where three zero bytes begin, or `end`. Within a unit they would have been escaped.
size_t FindHole(std::span<const uint8_t> sample, size_t begin, size_t end) {
    for (size_t at = begin; at + 2 < end; ++at) {
        const void* const zero = std::memchr(&sample[at], 0, end - at - 2);
        if (!zero)
            break;
        at = size_t(static_cast<const uint8_t*>(zero) - sample.data());
        if (sample[at + 1] == 0 && sample[at + 2] == 0)
            return at;
    }
    return end;
}

} // namespace

size_t SliceEndBytes(const AVCodecContext& codec, std::span<const uint8_t> sample) {
    constexpr size_t kEnough = 2048; // more finds no further cuts
    return MayHideCut(codec, sample) ? kEnough : 0;
}

bool EndSlicesAtHoles(const AVCodecContext& codec, std::span<uint8_t> sample) {
    const bool isHEVC = codec.codec_id == AV_CODEC_ID_HEVC;
    if (!isHEVC && codec.codec_id != AV_CODEC_ID_H264)
        return false;
    const UnitSyntax syntax(isHEVC, {codec.extradata, size_t(codec.extradata_size)});
    const size_t bytesBefore = isHEVC ? 5 : 4; // start code and header
    bool hasHoles = false;
    UnitReader units(syntax, sample);
    for (std::optional<Unit> unit = units.Next(), next; unit; unit = next) {
        next = units.Next();
        if (unit->kind != UnitKind::Slice)
            continue;
        const size_t begin = size_t(unit->body.data() - sample.data());
        const size_t end = next && syntax.LengthBytes() == 0
                               ? size_t(next->body.data() - sample.data()) - bytesBefore
                               : begin + unit->body.size();
        const size_t hole = FindHole(sample, begin, end);
        if (hole >= end)
            continue;
        // HEVC's decoder needs set bits, as behind a cut; H.264's stumbles over zeros.
        std::memset(&sample[hole], isHEVC ? 0xFF : 0, end - hole);
        hasHoles = true;
    }
    return hasHoles;
}

} // namespace FFmpegBridge
