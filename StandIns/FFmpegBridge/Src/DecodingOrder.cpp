#include "FFmpegBridge/DecodingOrder.h"

#include "CutSlices.h"
#include "Frames.h"
#include "PictureOrder.h"
#include "SampleReader.h"
#include "WrittenBlocks.h"

#include <algorithm>
#include <new>
#include <utility>

namespace FFmpegBridge {
namespace {

// The memory that the decoder has asked for, and its own record of it, which lives as long as the
// decoder does: there it notes later what it had to guess.
struct KeptBuffer {
    FrameOwner frame;
    const AVFrame* record = nullptr;
    uint64_t mark = 0; // of its blocks, and of no other picture's
};

// A picture whose memory is there.
struct PendingFrame {
    KeptBuffer buffer;
    SampleHeader header;
    bool lacksReferences = false;
    bool isBuiltOnLost = false;
};

} // namespace

struct DecodingOrder::Context {
    explicit Context(const CodecSettings& settings) : reader(settings) {}

    static int KeepBuffer(AVCodecContext* codec, AVFrame* frame, int flags);
    KeptBuffer TakeOwnBuffer();
    void DropOutput();
    void Restart();
    void Flush();
    void Spoil();
    void RenewCodec();
    bool Send(const AVPacket& packet);
    bool SendPicture(const AVPacket& packet, const SampleHeader& header);
    bool HasFilledGaps() const;
    bool IsMixed(const SampleHeader& header) const;
    DecodedSample Decode(PacketOwner packet, size_t sampleBytes);
    DecodedSample DecodePicture(const AVPacket& packet, const SampleHeader& header);
    DecodedSample TakePicture(PendingFrame picture, bool isTaken);
    DecodedSample Finish(PendingFrame pending);

    SampleReader reader;
    Recovery recovery;
    bool isSpoiled = false; // it recovers from a lost or damaged reference, not from a jump
    bool isBroken = false;  // the last picture, not only what it refers to
    std::vector<KeptBuffer> buffers; // that the last packet asked for
    PendingFrame firstField;         // until the second one has come
    PacketOwner lastPacket;          // that had a picture, and what became of it
    size_t lastPacketBytes = 0;      // of the sample
    DecodedSample last;
    uint64_t lastMark = 0;
    CodecContextOwner codec; // goes first: it calls KeepBuffer
};

// libavcodec hands pictures out late, in display order. But the memory that it asks for is filled
// when the packet has been taken.
int DecodingOrder::Context::KeepBuffer(AVCodecContext* codec, AVFrame* frame, int flags) {
    const int result = avcodec_default_get_buffer2(codec, frame, flags | AV_GET_BUFFER_FLAG_REF);
    if (result < 0)
        return result;
    FrameOwner kept(av_frame_clone(frame));
    if (!kept)
        return AVERROR(ENOMEM);
    Context& context = *static_cast<Context*>(codec->opaque);
    context.lastMark += kMark;
    MarkBlocks(*kept, codec->width, codec->height, context.lastMark);
    kept->crop_right = size_t(kept->width - codec->width); // what lies beyond the visible part
    kept->crop_bottom = size_t(kept->height - codec->height);
    kept->width = codec->width;
    kept->height = codec->height;
    try {
        context.buffers.push_back({std::move(kept), frame, context.lastMark});
    } catch (const std::bad_alloc&) { // not through libavcodec
        return AVERROR(ENOMEM);
    }
    return result;
}

void DecodingOrder::Context::DropOutput() {
    const FrameOwner frame(av_frame_alloc());
    if (!frame)
        throw std::bad_alloc();
    while (avcodec_receive_frame(codec.get(), frame.get()) >= 0)
        av_frame_unref(frame.get());
}

// Nothing from before the next key picture is needed any more.
void DecodingOrder::Context::Restart() {
    FFmpegBridge::Restart(*codec);
    firstField = {};
    recovery.Restart();
    isSpoiled = false;
}

void DecodingOrder::Context::Flush() {
    Restart();
    reader.Restart();
    lastPacket.reset();
    last = {};
}

// A reference is lost or damaged.
void DecodingOrder::Context::Spoil() {
    if (recovery.IsWaiting())
        return;
    recovery.Restart();
    isSpoiled = true;
    if (codec->codec_id != AV_CODEC_ID_H264) // any later picture may refer to it
        reader.GetReferences().Restart();
}

// Behind a broken picture. All references are lost with the old one.
void DecodingOrder::Context::RenewCodec() {
    if (codec->codec_id != AV_CODEC_ID_H264 || reader.HasArithmeticCoding())
        return;
    Renew(codec, reader.Sets().Write());
    reader.Restart();
    Spoil();
}

bool DecodingOrder::Context::Send(const AVPacket& packet) {
    buffers.clear();
    const bool isTaken = avcodec_send_packet(codec.get(), &packet) >= 0;
    DropOutput();
    return isTaken;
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
// or not right, the decoder has to begin with the key picture.
bool DecodingOrder::Context::SendPicture(const AVPacket& packet, const SampleHeader& header) {
    const bool mayFollow = header.isKeyFrame && !header.isIDR;
    if (mayFollow && (header.isBehindCut || isSpoiled))
        Restart();
    const bool isTaken = Send(packet);
    if (header.isKeyFrame && IsMixed(header)) { // with a field whose other one is lost
        Restart();
        return Send(packet);
    }
    if (!reader.HasLostReference() && !HasFilledGaps())
        return isTaken;
    if (mayFollow && !recovery.IsWaiting()) {
        Restart();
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

DecodedSample DecodingOrder::Context::Finish(PendingFrame pending) {
    const SampleHeader& header = pending.header;
    FrameOwner frame = std::move(pending.buffer.frame);
    frame->decode_error_flags = pending.buffer.record->decode_error_flags;
    frame->interlaced_frame = HasFieldRows(*codec, *pending.buffer.record);
    const size_t mostLeft = frame->crop_right, mostTop = frame->crop_bottom;
    const bool isIncomplete =
        HasUnwrittenBlocks(*frame, frame->width, frame->height, pending.buffer.mark);
    DecodedSample sample{SampleResult::Picture, TakeFrame(std::move(frame))};
    Picture& picture = sample.picture;
    if (!picture.memory)
        return {SampleResult::Damaged, {}};
    picture.isDamaged |= isIncomplete;
    if (picture.isDamaged)
        recovery.BreakRefresh();
    isBroken = picture.isDamaged;
    picture.isDamaged |= pending.isBuiltOnLost;
    picture.type = header.type;
    picture.isKeyFrame = header.isKeyFrame;
    picture.isTopFieldFirst = header.isTopFieldFirst;
    if (const std::optional<StreamFormat>& format = reader.Format();
        format && format->width == picture.view.width && format->height == picture.view.height &&
        size_t(format->cropLeft) <= mostLeft && size_t(format->cropTop) <= mostTop) // else damaged
        picture.view = CropPicture(picture.view, format->cropLeft, format->cropTop);
    return sample;
}

DecodedSample DecodingOrder::Context::Decode(PacketOwner packet, size_t sampleBytes) {
    const std::span<const uint8_t> sample(packet->data, sampleBytes);
    // Who asks for a picture again gets it again. Its sample can't follow itself.
    if (lastPacket && std::ranges::equal(sample, std::span(lastPacket->data, lastPacketBytes))) {
        last.picture.time = packet->pts;
        return last;
    }
    SampleHeader header;
    const SampleContent content = reader.Read(sample, header);
    if (content != SampleContent::Picture) {
        Send(*packet);
        return {content == SampleContent::NoPicture ? SampleResult::NoPicture
                                                    : SampleResult::Damaged,
                {}};
    }
    last = DecodePicture(*packet, header);
    lastPacket = std::move(packet);
    lastPacketBytes = sampleBytes;
    return last;
}

DecodedSample DecodingOrder::Context::DecodePicture(const AVPacket& packet,
                                                    const SampleHeader& header) {
    if (firstField.buffer.frame && !header.isSecondField && firstField.header.isReference)
        Spoil(); // its other one is lost
    const bool isTaken = SendPicture(packet, header);
    const bool lacksReferences = reader.LacksReferences(header, recovery);
    const bool isMixed = IsMixed(header);
    DecodedSample decoded =
        TakePicture({TakeOwnBuffer(), header, lacksReferences && !isSpoiled,
                     (lacksReferences && isSpoiled) || !reader.HasReferences() || isMixed},
                    isTaken);
    isSpoiled &= recovery.IsWaiting();
    if (decoded.result == SampleResult::Damaged || decoded.picture.isDamaged ||
        ((!isTaken || isMixed) && !lacksReferences)) {
        reader.GetReferences().Spoil();
        if (header.isReference)
            Spoil();
    }
    // Without references none of the picture's slices began.
    if (std::exchange(isBroken, false) && (recovery.IsWaiting() || !lacksReferences))
        RenewCodec();
    return decoded;
}

DecodedSample DecodingOrder::Context::TakePicture(PendingFrame picture, bool isTaken) {
    if (picture.header.isSingleField && picture.buffer.frame) {
        firstField = isTaken ? std::move(picture) : PendingFrame();
        return {isTaken ? SampleResult::NoPicture : SampleResult::Damaged, {}};
    }
    if (picture.header.isSingleField) {
        firstField.isBuiltOnLost |= picture.isBuiltOnLost;
        picture = std::move(firstField);
    }
    firstField = {};
    if (!isTaken && !picture.lacksReferences)
        return {SampleResult::Damaged, {}};
    // HEVC's decoder leaves out by itself what refers to pictures before a cut in the stream.
    if (!picture.buffer.frame) {
        recovery.BreakRefresh();
        return {SampleResult::HeldBack, {}};
    }
    const bool lacksReferences = picture.lacksReferences;
    DecodedSample sample = Finish(std::move(picture));
    return lacksReferences ? DecodedSample{SampleResult::HeldBack, {}} : std::move(sample);
}

DecodingOrder::DecodingOrder(std::unique_ptr<Context> context) : mContext(std::move(context)) {}
DecodingOrder::~DecodingOrder() = default;

std::unique_ptr<DecodingOrder> DecodingOrder::Open(const CodecSettings& settings) {
    if (!SampleReader::Knows(settings.codec))
        return nullptr;
    auto context = std::make_unique<Context>(settings);
    context->codec = MakeDecoderContext(settings);
    if (!context->codec)
        return nullptr;
    context->codec->opaque = context.get();
    context->codec->get_buffer2 = Context::KeepBuffer;
    if (avcodec_open2(context->codec.get(), nullptr, nullptr) < 0)
        return nullptr;
    return std::unique_ptr<DecodingOrder>(new DecodingOrder(std::move(context)));
}

DecodedSample DecodingOrder::Decode(std::span<const uint8_t> bytes, int64_t time) {
    PacketOwner packet = MakePacket(bytes, time, SliceEndBytes(*mContext->codec, bytes));
    return packet ? mContext->Decode(std::move(packet), bytes.size())
                  : DecodedSample{SampleResult::Damaged, {}};
}

void DecodingOrder::Flush() {
    mContext->Flush();
}

const std::optional<StreamFormat>& DecodingOrder::Format() const {
    return mContext->reader.Format();
}

} // namespace FFmpegBridge
