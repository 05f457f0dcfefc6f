#include "Decoding/CutSlices.h"

#include "Headers/Units.h"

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

} // namespace

size_t SliceEndBytes(const AVCodecContext& codec, std::span<const uint8_t> sample) {
    constexpr size_t kEnough = 2048; // more finds no further cuts
    return MayHideCut(codec, sample) ? kEnough : 0;
}

} // namespace FFmpegBridge
