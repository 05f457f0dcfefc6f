#include "FFmpegBridge/StreamUnits.h"

#include "Headers/EncodedUnits.h"
#include "Headers/ParameterSets.h"
#include "Headers/Units.h"

namespace FFmpegBridge {

namespace {

constexpr size_t kStartCodeBytes = 3;

// From the next start code on; empty when there is none.
std::span<const uint8_t> FromStartCode(std::span<const uint8_t> bytes) {
    const std::span<const uint8_t> behind = SkipStartCode(bytes);
    return behind.data() ? bytes.last(behind.size() + kStartCodeBytes) : behind;
}

bool BeginsPicture(VideoCodec codec, int type) {
    if (codec == VideoCodec::H264)
        return (type >= 6 && type <= 9) || (type >= 14 && type <= 18);
    return (type >= 32 && type <= 35) || type == 39 || (type >= 41 && type <= 44) ||
           (type >= 48 && type <= 55);
}

UnitRole RoleOf(VideoCodec codec, std::span<const uint8_t> bytes) {
    const std::optional<Unit> unit = UnitSyntax(codec == VideoCodec::HEVC, {}).Parse(bytes);
    if (!unit)
        return UnitRole::Other;
    // Both formats' slices begin with a set bit when they are their picture's first.
    if (unit->kind == UnitKind::Slice)
        return unit->body[0] & 0x80 ? UnitRole::FirstSlice : UnitRole::Other;
    if (IsParameterSet(codec, bytes))
        return UnitRole::ParameterSet;
    return BeginsPicture(codec, unit->type) ? UnitRole::Header : UnitRole::Other;
}

std::optional<SetPlace> PlaceOf(VideoCodec codec, std::span<const uint8_t> bytes) {
    const UnitSyntax syntax(codec == VideoCodec::HEVC, {});
    const std::optional<Unit> unit = syntax.Parse(bytes);
    const std::optional<uint32_t> number = unit ? SetNumber(syntax, *unit) : std::nullopt;
    return number ? std::optional(SetPlace{unit->type, *number}) : std::nullopt;
}

} // namespace

StreamUnits::StreamUnits(VideoCodec codec, std::span<const uint8_t> stream)
    : mCodec(codec), mRest(FromStartCode(stream)) {}

std::optional<StreamUnit> StreamUnits::Next() {
    if (mRest.empty())
        return std::nullopt;
    const std::span<const uint8_t> next = FromStartCode(mRest.subspan(kStartCodeBytes));
    const std::span<const uint8_t> bytes = mRest.first(mRest.size() - next.size());
    mRest = next;
    const std::span<const uint8_t> unit = bytes.subspan(kStartCodeBytes);
    const UnitRole role = RoleOf(mCodec, unit);
    return StreamUnit{role, bytes,
                      role == UnitRole::ParameterSet ? PlaceOf(mCodec, unit) : std::nullopt};
}

} // namespace FFmpegBridge
