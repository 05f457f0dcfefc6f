#include "FFmpegBridge/DecodingOrder.h"

#include "Decoding/PacketQueue.h"
#include "Decoding/SamplesAhead.h"
#include "Decoding/WrittenBlocks.h"
#include "Headers/Recovery.h"
#include "Headers/SampleReader.h"
#include "Pictures/Frames.h"

#include <algorithm>
#include <new>
#include <utility>

namespace FFmpegBridge {
namespace {

// What a picture refers to.
enum class Ancestors : uint8_t {
    Right,
    Lost,   // or damaged, or there only in part
    Unseen, // from before a jump
};

// A picture whose memory is there.
struct PendingFrame {
    KeptBuffer buffer;
    SampleHeader header;
    Ancestors ancestors = Ancestors::Right;

    BlockCounts CountBlocks() const {
        const AVFrame& frame = *buffer.frame;
        return FFmpegBridge::CountBlocks(frame, frame.width, frame.height, buffer.mark);
    }
    // The decoder may refuse all slices of a picture from behind a jump.
    bool HasBegun(const BlockCounts& blocks) const {
        return ancestors != Ancestors::Unseen || blocks.written > 0;
    }
};

struct TakenPicture {
    DecodedSample sample;
    bool isBroken = false; // itself, not only what it refers to
};

bool IsIDR(const CodecSettings& settings, std::span<const uint8_t> sample) {
    const UnitSyntax syntax(settings.codec == "hevc", settings.extradata);
    const std::optional<Unit> slice = FirstSlice(syntax, sample);
    return slice && syntax.IsIDR(*slice);
}

} // namespace

struct DecodingOrder::Context {
    Context(const CodecSettings& opened, int atOnce)
        : settings(opened), pictures(atOnce), nextPictures(atOnce), reader(opened) {}

    bool OpenCodec(int atOnce);
    void ChangePictures(std::span<const uint8_t> sample);
    KeptBuffer TakeOwnBuffer();
    void Restart();
    void Flush();
    void Spoil();
    void RenewCodec();
    bool Send(const AVPacket& packet);
    bool SendPicture(const AVPacket& packet, const SampleHeader& header);
    bool HasFilledGaps() const;
    bool IsMixed(const SampleHeader& header) const;
    bool IsLast(std::span<const uint8_t> sample) const;
    DecodedSample Decode(SamplePacket sample);
    DecodedSample DecodePicture(const AVPacket& packet, const SampleHeader& header);
    TakenPicture TakeLoneField(PendingFrame field, bool isTaken);
    TakenPicture TakePicture(PendingFrame picture, bool isTaken);
    TakenPicture Finish(PendingFrame pending);

    const CodecSettings settings;
    int pictures; // that are decoded side by side
    int nextPictures;
    SampleReader reader;
    Recovery recovery;
    std::vector<KeptBuffer> buffers; // that the last packet asked for
    PendingFrame firstField;         // until the second one has come
    SamplePacket lastSample;         // that had a picture, and what became of it
    DecodedSample last;
    SamplesAhead samplesAhead{codec};
    PacketQueue packets{codec};
    CodecContextOwner codec; // goes first: its threads use the queue
};

bool DecodingOrder::Context::OpenCodec(int atOnce) {
    CodecContextOwner next = MakeDecoderContext(settings);
    if (!next)
        return false;
    packets.Prepare(*next, atOnce);
    if (avcodec_open2(next.get(), nullptr, nullptr) < 0)
        return false;
    codec = std::move(next);
    return true;
}

// Another decoder knows the parameter sets, but no earlier pictures.
void DecodingOrder::Context::ChangePictures(std::span<const uint8_t> sample) {
    if (pictures == nextPictures || (lastSample.packet && !IsIDR(settings, sample)))
        return;
    Flush();
    if (OpenCodec(nextPictures))
        samplesAhead.TakeSets(reader.Sets().Write());
    pictures = nextPictures;
}

// Nothing from before the next key picture is needed any more.
void DecodingOrder::Context::Restart() {
    packets.Restart();
    firstField = {};
    recovery.Restart();
}

void DecodingOrder::Context::Flush() {
    Restart();
    packets.Drop(); // not before the decoder's threads have stopped
    const bool hasReadAhead = samplesAhead.HasBegun();
    samplesAhead.Drop();
    reader.Restart();
    lastSample = {};
    last = {};
    if (hasReadAhead)
        samplesAhead.TakeSets(reader.Sets().Write());
}

// A reference is lost or damaged.
void DecodingOrder::Context::Spoil() {
    recovery.Lose();
    if (codec->codec_id != AV_CODEC_ID_H264) // any later picture may refer to it
        reader.GetReferences().Restart();
}

// Behind a broken picture. All references are lost with the old one.
void DecodingOrder::Context::RenewCodec() {
    if (codec->codec_id != AV_CODEC_ID_H264 || reader.HasArithmeticCoding())
        return;
    Renew(codec, reader.Sets().Write());
    firstField = {}; // the old one has its record
    reader.Restart();
    Spoil();
}

bool DecodingOrder::Context::Send(const AVPacket& packet) {
    buffers.clear();
    packets.Begin(packet);
    samplesAhead.Begin(packets);
    DecodedPacket decoded = packets.Finish();
    buffers = std::move(decoded.buffers);
    return decoded.isTaken;
}

// HEVC's decoder makes up references that it misses, each in memory of its own, and doesn't say so.
bool DecodingOrder::Context::HasFilledGaps() const {
    return buffers.size() > 1 && codec->codec_id == AV_CODEC_ID_HEVC;
}

// The decoder puts any two fields together. Only a picture's first one needs memory.
bool DecodingOrder::Context::IsMixed(const SampleHeader& header) const {
    return header.isSingleField && header.isSecondField != buffers.empty();
}

// Pictures that are shown before a key picture refer to those before it. When these aren't there,
// or not right, the decoder has to begin with the key picture. H.264's chooses its scans only when
// it begins.
bool DecodingOrder::Context::SendPicture(const AVPacket& packet, const SampleHeader& header) {
    const bool mayFollow = header.isKeyFrame && !header.isIDR;
    if ((mayFollow && (header.isBehindCut || recovery.IsBehindLoss())) || reader.ChangesScans())
        Restart();
    const bool isTaken = Send(packet);
    if (header.type == PictureType::I && IsMixed(header)) { // with a field whose other one is lost
        Restart();
        if (!header.isKeyFrame) // later pictures may refer to those before it
            reader.GetReferences().SpoilFormer();
        return Send(packet);
    }
    if (!reader.HasLostReference() && !HasFilledGaps())
        return isTaken;
    if (mayFollow && !recovery.IsWaiting()) {
        Restart();
        return Send(packet);
    }
    // Perhaps a jump to an intra picture that nothing marks. Later B pictures would find what the
    // decoder makes up in front of it, and nothing from before a loss counts as right any more.
    if (header.type == PictureType::I && !mayFollow && reader.HasLostReference()) {
        Restart();
        reader.GetReferences().ForgetFormer();
        return Send(packet);
    }
    if (recovery.MayLeaveOut(header) && !reader.IsInDisplayOrder())
        reader.GetReferences().TrustAll();
    else if (!mayFollow)
        Spoil();
    return isTaken;
}

// In place of lost references the decoder asks for more: H.264 before its own picture, the others
// after it.
KeptBuffer DecodingOrder::Context::TakeOwnBuffer() {
    if (buffers.empty())
        return {};
    const bool isLast = codec->codec_id == AV_CODEC_ID_H264;
    KeptBuffer own = std::move(isLast ? buffers.back() : buffers.front());
    buffers.clear();
    return own;
}

TakenPicture DecodingOrder::Context::Finish(PendingFrame pending) {
    const SampleHeader& header = pending.header;
    const BlockCounts blocks = pending.CountBlocks();
    FrameOwner frame = std::move(pending.buffer.frame);
    frame->decode_error_flags = pending.buffer.record->decode_error_flags;
    frame->interlaced_frame = HasFieldRows(*codec, *pending.buffer.record);
    const size_t mostLeft = frame->crop_right, mostTop = frame->crop_bottom;
    DecodedSample sample{SampleResult::Picture, TakeFrame(std::move(frame))};
    Picture& picture = sample.picture;
    if (!picture.memory)
        return {{SampleResult::Damaged, {}}};
    picture.isDamaged |= blocks.unwritten > 0;
    if (picture.isDamaged)
        recovery.BreakRefresh();
    const bool isBroken = picture.isDamaged && pending.HasBegun(blocks);
    picture.isDamaged |= pending.ancestors == Ancestors::Lost;
    picture.type = header.type;
    picture.isKeyFrame = header.isKeyFrame;
    picture.isTopFieldFirst = header.isTopFieldFirst;
    if (const std::optional<StreamFormat>& format = reader.Format();
        format && format->width == picture.view.width && format->height == picture.view.height &&
        size_t(format->cropLeft) <= mostLeft && size_t(format->cropTop) <= mostTop) // else damaged
        picture.view = CropPicture(picture.view, format->cropLeft, format->cropTop);
    return {std::move(sample), isBroken};
}

// Who asks for a picture again gets it again. Its sample can't follow itself.
bool DecodingOrder::Context::IsLast(std::span<const uint8_t> sample) const {
    return lastSample.packet && std::ranges::equal(sample, lastSample.sample);
}

DecodedSample DecodingOrder::Context::Decode(SamplePacket sample) {
    SampleHeader header;
    const SampleContent content = reader.Read(sample.sample, header);
    if (content != SampleContent::Picture) {
        Send(*sample.packet);
        return {content == SampleContent::NoPicture ? SampleResult::NoPicture
                                                    : SampleResult::Damaged,
                {}};
    }
    last = DecodePicture(*sample.packet, header);
    lastSample = std::move(sample);
    if (!header.isSingleField)
        last.picture.time = lastSample.packet->pts; // wasn't known where it has begun ahead
    return last;
}

DecodedSample DecodingOrder::Context::DecodePicture(const AVPacket& packet,
                                                    const SampleHeader& header) {
    if (firstField.buffer.frame && !header.isSecondField && firstField.header.isReference)
        Spoil(); // its other one is lost
    if (recovery.EndsLeading(header)) {
        recovery.End();
        reader.GetReferences().TrustAll();
    }
    const bool isTaken = SendPicture(packet, header);
    const bool isMixed = IsMixed(header);
    const bool lacksReferences = reader.LacksReferences(header, recovery);
    PendingFrame picture{TakeOwnBuffer(), header};
    if (lacksReferences && !recovery.IsBehindLoss())
        picture.ancestors = Ancestors::Unseen;
    else if (lacksReferences || !reader.HasReferences() || isMixed)
        picture.ancestors = Ancestors::Lost;
    auto [decoded, isBroken] = TakePicture(std::move(picture), isTaken);
    if (decoded.result == SampleResult::Damaged || decoded.picture.isDamaged ||
        ((!isTaken || isMixed) && !lacksReferences)) {
        reader.GetReferences().Spoil();
        if (header.isReference)
            Spoil();
    } else if (header.isKeyFrame && codec->codec_id == AV_CODEC_ID_HEVC) {
        recovery.BeginLeading(header);
    }
    if (isBroken)
        RenewCodec();
    return decoded;
}

// A first field, or a second one whose first the decoder has lost.
TakenPicture DecodingOrder::Context::TakeLoneField(PendingFrame field, bool isTaken) {
    firstField = {};
    bool isBroken = false;
    if (field.buffer.frame) {
        const BlockCounts blocks = field.CountBlocks(); // half of them are the other field's
        isBroken = blocks.written < blocks.unwritten && field.HasBegun(blocks);
    }
    SampleResult result = SampleResult::NoPicture;
    if (field.header.isSecondField) {
        recovery.BreakRefresh();
        result =
            field.ancestors == Ancestors::Unseen ? SampleResult::HeldBack : SampleResult::Damaged;
    } else if (isTaken) {
        firstField = std::move(field);
    }
    return {{result, {}}, isBroken};
}

// Two fields in samples of their own are one picture. It comes with the second one, and so does the
// answer that there is none: runs count them.
TakenPicture DecodingOrder::Context::TakePicture(PendingFrame picture, bool isTaken) {
    if (picture.header.isSingleField && (picture.buffer.frame || !picture.header.isSecondField))
        return TakeLoneField(std::move(picture), isTaken);
    if (picture.header.isSingleField) {
        if (picture.ancestors != Ancestors::Right && firstField.ancestors == Ancestors::Right)
            firstField.ancestors = Ancestors::Lost;
        picture = std::move(firstField);
    }
    firstField = {};
    if (!isTaken && picture.ancestors != Ancestors::Unseen)
        return {{SampleResult::Damaged, {}}};
    // HEVC's decoder leaves out by itself what refers to pictures before a cut in the stream.
    if (!picture.buffer.frame) {
        recovery.BreakRefresh();
        return {{SampleResult::HeldBack, {}}};
    }
    const bool isHeldBack = picture.ancestors == Ancestors::Unseen;
    TakenPicture taken = Finish(std::move(picture));
    if (isHeldBack)
        taken.sample = {SampleResult::HeldBack, {}};
    return taken;
}

DecodingOrder::DecodingOrder(std::unique_ptr<Context> context) : mContext(std::move(context)) {}
DecodingOrder::~DecodingOrder() = default;

std::unique_ptr<DecodingOrder> DecodingOrder::Open(const CodecSettings& settings, int pictures) {
    if (!SampleReader::Knows(settings.codec))
        return nullptr;
    auto context = std::make_unique<Context>(settings, pictures);
    return context->OpenCodec(pictures)
               ? std::unique_ptr<DecodingOrder>(new DecodingOrder(std::move(context)))
               : nullptr;
}

DecodedSample DecodingOrder::Decode(std::span<const uint8_t> sample, int64_t time,
                                    std::span<const std::span<const uint8_t>> later) {
    Context& context = *mContext;
    try {
        context.ChangePictures(sample);
        if (context.IsLast(sample)) {
            context.last.picture.time = time;
            return context.last;
        }
        if (!context.samplesAhead.IsNext(sample))
            context.Flush();
        SamplePacket next = context.samplesAhead.Take(sample, time, later);
        return next.packet ? context.Decode(std::move(next))
                           : DecodedSample{SampleResult::Damaged, {}};
    } catch (const std::bad_alloc&) { // what has begun may be gone
        context.Flush();
        throw;
    }
}

void DecodingOrder::SetPictures(int pictures) {
    if (mContext->settings.codec == "hevc")
        mContext->nextPictures = pictures;
}

void DecodingOrder::Flush() {
    mContext->Flush();
}

const std::optional<StreamFormat>& DecodingOrder::Format() const {
    return mContext->reader.Format();
}

} // namespace FFmpegBridge
