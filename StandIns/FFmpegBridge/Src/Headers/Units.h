// The units ("NAL units") that H.264 and HEVC samples consist of.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace FFmpegBridge {

enum class UnitKind : uint8_t { SequenceSet, PictureSet, Slice, Other };

constexpr int kVideoSet = 32; // HEVC's type of the sets that sequence sets refer to

struct Unit {
    UnitKind kind = UnitKind::Other;
    int type = 0;                  // the standard's number
    bool isReference = true;       // false: no H.264 picture refers to this one
    std::span<const uint8_t> body; // behind the header; may reach beyond the unit's end
};

class UnitSyntax {
public:
    // An "avcC" or "hvcC" record says how long the lengths before the units are. Other extradata,
    // and none, mean start codes.
    UnitSyntax(bool isHEVC, std::span<const uint8_t> extradata);

    bool IsHEVC() const { return mIsHEVC; }
    int LengthBytes() const { return mLengthBytes; } // 0 with start codes
    size_t HeaderBytes() const { return mIsHEVC ? 2 : 1; }

    bool IsIDR(const Unit& unit) const;
    bool IsRandomAccess(const Unit& unit) const; // HEVC's intra pictures with a number of their own

    // `unit` without start code and length; empty when it is cut off or of another layer.
    std::optional<Unit> Parse(std::span<const uint8_t> unit) const;

private:
    bool mIsHEVC;
    int mLengthBytes = 0;
};

// What stands behind the next start code, 00 00 01; empty when there is none.
std::span<const uint8_t> SkipStartCode(std::span<const uint8_t> bytes);

// Goes through the units of a sample. With start codes a unit is scanned for its end when the next
// one is asked for: who stops at a slice doesn't pay for it.
class UnitReader {
public:
    UnitReader(const UnitSyntax& syntax, std::span<const uint8_t> sample)
        : mSyntax(syntax), mRest(sample) {}

    std::optional<Unit> Next();

private:
    std::optional<std::span<const uint8_t>> NextBytes();

    const UnitSyntax& mSyntax;
    std::span<const uint8_t> mRest;
};

std::optional<Unit> FirstSlice(const UnitSyntax& syntax, std::span<const uint8_t> sample);

// From the first parameter set behind a slice on: some hosts end a sample with the next one's.
std::span<const uint8_t> SetsBehindSlice(const UnitSyntax& syntax, std::span<const uint8_t> sample);

} // namespace FFmpegBridge
