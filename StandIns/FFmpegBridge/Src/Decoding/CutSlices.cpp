#include "Decoding/CutSlices.h"

#include "Headers/Units.h"

#include <algorithm>
#include <cstring>

namespace FFmpegBridge {
namespace {

constexpr size_t kSetBytes = 2048; // more finds no further cuts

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

std::span<const uint8_t> CutAtStartCode(std::span<const uint8_t> bytes) {
    constexpr size_t kStartCodeBytes = 3;
    const std::span<const uint8_t> next = SkipStartCode(bytes);
    return next.empty() ? bytes : bytes.first(size_t(next.data() - bytes.data()) - kStartCodeBytes);
}

// From the first byte of a hole on. Units have no four zeros in a row, because every third one is
// escaped, and holes have hundreds: a look here and there, and at the end, finds them and costs
// playing next to nothing.
std::span<const uint8_t> FindHole(std::span<const uint8_t> bytes) {
    constexpr size_t kStep = 64;
    constexpr uint8_t kZeros[4]{};
    if (bytes.size() < sizeof(kZeros))
        return {};
    for (size_t at = (bytes.size() - sizeof(kZeros)) % kStep; at < bytes.size(); at += kStep) {
        if (std::memcmp(&bytes[at], kZeros, sizeof(kZeros)) != 0)
            continue;
        while (at > 0 && bytes[at - 1] == 0)
            --at;
        return bytes.subspan(at);
    }
    return {};
}

// H.264's decoder passes over zeros at the end, and some encoders write them in each picture.
bool IsPadding(std::span<const uint8_t> hole) {
    return std::ranges::all_of(hole, [](uint8_t byte) { return byte == 0; });
}

// That show the decoder the hole. H.264's notices without them. Only the last slice gets more than
// its hole took: a damaged sample may have thousands.
size_t SetBytesFor(const UnitSyntax& syntax, size_t holeBytes, bool isLast) {
    if (!syntax.IsHEVC())
        return 0;
    const bool mayGrow = isLast && syntax.LengthBytes() % 4 == 0; // 1 or 2 bytes may not hold it
    return mayGrow ? kSetBytes : std::min(kSetBytes, holeBytes);
}

} // namespace

size_t SliceEndBytes(const AVCodecContext& codec, std::span<const uint8_t> sample) {
    return MayHideCut(codec, sample) ? kSetBytes : 0;
}

std::vector<uint8_t> EndSlicesAtHoles(const AVCodecContext& codec,
                                      std::span<const uint8_t> sample) {
    const bool isHEVC = codec.codec_id == AV_CODEC_ID_HEVC;
    if ((!isHEVC && codec.codec_id != AV_CODEC_ID_H264) || FindHole(sample).empty())
        return {};
    const UnitSyntax syntax(isHEVC, {codec.extradata, size_t(codec.extradata_size)});
    std::vector<uint8_t> ended;
    const uint8_t* rest = sample.data();
    UnitReader units(syntax, sample);
    while (const std::optional<Unit> unit = units.Next()) {
        // A damaged header may hold a start code: then the next unit began within this one.
        if (unit->kind != UnitKind::Slice || unit->body.data() < rest)
            continue;
        const std::span<const uint8_t> hole = FindHole(CutAtStartCode(unit->body));
        if (hole.empty() || (!isHEVC && IsPadding(hole)))
            continue;
        const bool isLast = hole.data() + hole.size() == sample.data() + sample.size();
        const size_t setBytes = SetBytesFor(syntax, hole.size(), isLast);
        const uint8_t* const begin = unit->body.data() - syntax.HeaderBytes();
        const size_t length = syntax.HeaderBytes() + unit->body.size() - hole.size() + setBytes;
        ended.insert(ended.end(), rest, begin - syntax.LengthBytes());
        for (int byte = syntax.LengthBytes(); byte-- > 0;)
            ended.push_back(uint8_t(length >> 8 * byte));
        ended.insert(ended.end(), begin, hole.data());
        ended.insert(ended.end(), setBytes, 0xFF);
        rest = hole.data() + hole.size();
    }
    if (!ended.empty())
        ended.insert(ended.end(), rest, sample.data() + sample.size());
    return ended;
}

} // namespace FFmpegBridge
