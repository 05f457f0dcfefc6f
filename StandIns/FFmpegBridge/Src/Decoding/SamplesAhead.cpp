#include "Decoding/SamplesAhead.h"

#include "Decoding/CutSlices.h"
#include "FFmpeg/CodecContext.h"
#include "Headers/Units.h"

#include <algorithm>

namespace FFmpegBridge {
namespace {

UnitSyntax SyntaxOf(const AVCodecContext& codec) {
    return {true, {codec.extradata, size_t(codec.extradata_size)}};
}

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
    return mBegun.empty() || std::ranges::equal(sample, mBegun.front().sample);
}

// The decoder's threads hand on the sets that they know when their first slice begins, and must not
// change them any more: those behind it come with the next sample.
SamplePacket SamplesAhead::MakePacket(std::span<const uint8_t> sets,
                                      std::span<const uint8_t> sample) const {
    const std::vector<uint8_t> ended = EndSlicesAtHoles(*mCodec, sample);
    const std::span<const uint8_t> own = ended.empty() ? sample : ended;
    std::vector<uint8_t> both;
    if (!sets.empty()) {
        both.assign(sets.begin(), sets.end());
        both.insert(both.end(), own.begin(), own.end());
    }
    SamplePacket made;
    made.packet =
        FFmpegBridge::MakePacket(sets.empty() ? own : both, 0, SliceEndBytes(*mCodec, own));
    if (!made.packet)
        return made;
    const std::span<const uint8_t> sent(made.packet->data + sets.size(), own.size());
    made.sample = sent;
    if (!ended.empty()) {
        made.withHoles = FFmpegBridge::MakePacket(sample, 0);
        if (!made.withHoles) // longer than a packet can be
            return {};
        made.sample = {made.withHoles->data, sample.size()};
    }
    if (mCodec->codec_id == AV_CODEC_ID_HEVC) {
        const UnitSyntax syntax = SyntaxOf(*mCodec);
        const std::span<const uint8_t> behind = SetsBehindSlice(syntax, sent);
        if (!behind.empty())
            made.packet->size = int(behind.data() - made.packet->data);
        if (!FirstSlice(syntax, behind)) // else the stream is damaged
            made.nextSets = behind;
    }
    return made;
}

std::span<const uint8_t> SamplesAhead::NextSets() const {
    return mBegun.empty() ? mSets : mBegun.back().nextSets;
}

SamplePacket SamplesAhead::Take(std::span<const uint8_t> sample, int64_t time,
                                std::span<const std::span<const uint8_t>> later) {
    mSample = sample;
    mLater = later;
    if (mBegun.empty())
        mBegun.push_back(MakePacket(mSets, sample));
    SamplePacket next = std::move(mBegun.front());
    mBegun.pop_front();
    mSets.assign(next.nextSets.begin(), next.nextSets.end());
    if (next.packet)
        next.packet->pts = time;
    return next;
}

// Who asks for a picture again gets it without the decoder. And where an open key picture doesn't
// follow those before it, all begin anew from there, with the parameter sets that the decoder has
// then: new ones wait until that is known.
void SamplesAhead::Begin(PacketQueue& packets) {
    if (!packets.HasRoom() || mBegun.size() >= mLater.size())
        return;
    const UnitSyntax syntax = SyntaxOf(*mCodec);
    const Preview present = Look(syntax, mSample);
    if (!present.hasPicture)
        return;
    bool mayBeginAnew = present.isOpenKey;
    std::span<const uint8_t> former = mSample;
    for (size_t at = 0; at < mLater.size() && packets.HasRoom(); former = mLater[at++]) {
        const Preview preview = Look(syntax, mLater[at]);
        const bool hasSets = preview.hasSets || !NextSets().empty();
        if (!preview.hasPicture || (hasSets && mayBeginAnew) ||
            std::ranges::equal(mLater[at], former))
            return;
        mayBeginAnew |= preview.isOpenKey;
        if (at < mBegun.size())
            continue;
        mBegun.push_back(MakePacket(NextSets(), mLater[at]));
        packets.BeginAhead(*mBegun.back().packet);
    }
}

} // namespace FFmpegBridge
