#include "Headers/Units.h"

#include <cstddef>
#include <cstring>

namespace FFmpegBridge {
namespace {

bool IsLengthRecord(bool isHEVC, std::span<const uint8_t> extradata) {
    if (isHEVC) // "hvcC" may begin with 0, but not like a start code
        return extradata.size() > 22 && (extradata[0] || extradata[1] || extradata[2] > 1);
    return extradata.size() > 6 && extradata[0] == 1;
}

UnitKind KindOfH264(int type) {
    switch (type) {
    case 1: // slice
    case 2: // first partition of a slice
    case 5: // slice of an IDR picture
        return UnitKind::Slice;
    case 7:
        return UnitKind::SequenceSet;
    case 8:
        return UnitKind::PictureSet;
    default:
        return UnitKind::Other;
    }
}

UnitKind KindOfHEVC(int type) {
    if (type <= 9 || (type >= 16 && type <= 21))
        return UnitKind::Slice;
    return type == 33 ? UnitKind::SequenceSet : type == 34 ? UnitKind::PictureSet : UnitKind::Other;
}

} // namespace

std::span<const uint8_t> SkipStartCode(std::span<const uint8_t> bytes) {
    for (size_t at = 2; at < bytes.size(); ++at) {
        const void* const one = std::memchr(bytes.data() + at, 1, bytes.size() - at);
        if (!one)
            break;
        at = size_t(static_cast<const uint8_t*>(one) - bytes.data());
        if (bytes[at - 1] == 0 && bytes[at - 2] == 0)
            return bytes.subspan(at + 1);
    }
    return {};
}

UnitSyntax::UnitSyntax(bool isHEVC, std::span<const uint8_t> extradata) : mIsHEVC(isHEVC) {
    if (IsLengthRecord(isHEVC, extradata))
        mLengthBytes = (extradata[isHEVC ? 21 : 4] & 3) + 1;
}

bool UnitSyntax::IsIDR(const Unit& unit) const {
    return mIsHEVC ? unit.type == 19 || unit.type == 20 : unit.type == 5;
}

bool UnitSyntax::IsRandomAccess(const Unit& unit) const {
    return mIsHEVC && unit.type >= 16 && unit.type <= 23;
}

std::optional<Unit> UnitSyntax::Parse(std::span<const uint8_t> unit) const {
    if (unit.size() <= HeaderBytes())
        return std::nullopt;
    Unit parsed;
    parsed.type = mIsHEVC ? unit[0] >> 1 & 0x3F : unit[0] & 0x1F;
    parsed.isReference = mIsHEVC || unit[0] & 0x60;
    const int layer = mIsHEVC ? (unit[0] & 1) << 5 | unit[1] >> 3 : 0;
    if (layer == 0)
        parsed.kind = mIsHEVC ? KindOfHEVC(parsed.type) : KindOfH264(parsed.type);
    parsed.body = unit.subspan(HeaderBytes());
    return parsed;
}

std::optional<std::span<const uint8_t>> UnitReader::NextBytes() {
    const size_t lengthBytes = size_t(mSyntax.LengthBytes());
    if (lengthBytes == 0) {
        mRest = SkipStartCode(mRest);
        if (mRest.empty())
            return std::nullopt;
        return mRest;
    }
    if (mRest.size() <= lengthBytes)
        return std::nullopt;
    size_t length = 0;
    for (size_t byte = 0; byte < lengthBytes; ++byte)
        length = length << 8 | mRest[byte];
    mRest = mRest.subspan(lengthBytes);
    if (length > mRest.size())
        return std::nullopt;
    const std::span<const uint8_t> unit = mRest.first(length);
    mRest = mRest.subspan(length);
    return unit;
}

std::optional<Unit> UnitReader::Next() {
    while (const auto bytes = NextBytes())
        if (const std::optional<Unit> unit = mSyntax.Parse(*bytes))
            return unit;
    return std::nullopt;
}

std::optional<Unit> FirstSlice(const UnitSyntax& syntax, std::span<const uint8_t> sample) {
    UnitReader units(syntax, sample);
    std::optional<Unit> unit = units.Next();
    while (unit && unit->kind != UnitKind::Slice)
        unit = units.Next();
    return unit;
}

std::span<const uint8_t> SetsBehindSlice(const UnitSyntax& syntax,
                                         std::span<const uint8_t> sample) {
    constexpr size_t kStartCodeBytes = 3;
    const size_t lengthBytes = size_t(syntax.LengthBytes());
    const size_t bytesBefore =
        (lengthBytes > 0 ? lengthBytes : kStartCodeBytes) + syntax.HeaderBytes();
    bool hasSlice = false;
    UnitReader units(syntax, sample);
    while (const std::optional<Unit> unit = units.Next()) {
        const bool isSet = unit->kind == UnitKind::SequenceSet ||
                           unit->kind == UnitKind::PictureSet ||
                           (syntax.IsHEVC() && unit->type == kVideoSet);
        if (hasSlice && isSet)
            return sample.subspan(size_t(unit->body.data() - sample.data()) - bytesBefore);
        hasSlice |= unit->kind == UnitKind::Slice;
    }
    return {};
}

} // namespace FFmpegBridge
