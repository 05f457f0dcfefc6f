#include "SamplesAhead.h"

#include "CodecContext.h"
#include "CutSlices.h"
#include "Units.h"

#include <algorithm>

namespace FFmpegBridge {
namespace {

struct Preview {
    bool hasPicture = false;
    bool hasSets = false;
    bool isOpenKey = false; // pictures behind it may refer to those before it
};

Preview Look(const UnitSyntax& syntax, std::span<const uint8_t> sample) {
    Preview preview;
    UnitReader units(syntax, sample);
    while (const std::optional<Unit> unit = units.Next()) {
        if (unit->kind == UnitKind::Slice) {
            preview.hasPicture = true;
            preview.isOpenKey = syntax.IsRandomAccess(*unit) && !syntax.IsIDR(*unit);
            break;
        }
        preview.hasSets |= unit->kind != UnitKind::Other;
    }
    return preview;
}

} // namespace

bool SamplesAhead::IsNext(std::span<const uint8_t> sample) const {
    return mBegun.empty() ||
           std::ranges::equal(sample, std::span(mBegun.front().packet->data, mBegun.front().bytes));
}

PacketOwner SamplesAhead::Take(std::span<const uint8_t> sample, int64_t time,
                               std::span<const std::span<const uint8_t>> later) {
    mSample = sample;
    mLater = later;
    if (mBegun.empty())
        return MakePacket(sample, time, SliceEndBytes(*mCodec, sample));
    PacketOwner packet = std::move(mBegun.front().packet);
    mBegun.pop_front();
    packet->pts = time;
    return packet;
}

// Who asks for a picture again gets it without the decoder. And where an open key picture doesn't
// follow those before it, all begin anew from there, with the parameter sets that the decoder has
// then: new ones wait until that is known.
void SamplesAhead::Begin(PacketQueue& packets) {
    if (!packets.HasRoom() || mBegun.size() >= mLater.size())
        return;
    const UnitSyntax syntax(true, {mCodec->extradata, size_t(mCodec->extradata_size)});
    const Preview present = Look(syntax, mSample);
    if (!present.hasPicture)
        return;
    bool mayBeginAnew = present.isOpenKey;
    std::span<const uint8_t> former = mSample;
    for (size_t at = 0; at < mLater.size() && packets.HasRoom(); former = mLater[at++]) {
        const Preview preview = Look(syntax, mLater[at]);
        if (!preview.hasPicture || (preview.hasSets && mayBeginAnew) ||
            std::ranges::equal(mLater[at], former))
            return;
        mayBeginAnew |= preview.isOpenKey;
        if (at < mBegun.size())
            continue;
        mBegun.push_back(
            {MakePacket(mLater[at], 0, SliceEndBytes(*mCodec, mLater[at])), mLater[at].size()});
        packets.BeginAhead(*mBegun.back().packet);
    }
}

} // namespace FFmpegBridge
