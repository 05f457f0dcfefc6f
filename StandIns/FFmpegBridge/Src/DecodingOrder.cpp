#include "FFmpegBridge/DecodingOrder.h"

#include "CutSlices.h"
#include "Frames.h"
#include "PictureOrder.h"
#include "SampleReader.h"
#include "WrittenBlocks.h"

#include <new>

namespace FFmpegBridge {
namespace {

// The memory that the decoder has asked for, and its own record of it, which lives as long as the
// decoder does: there it notes later what it had to guess.
struct KeptBuffer {
    FrameOwner frame;
    const AVFrame* record = nullptr;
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
    bool Send(const AVPacket& packet);
    bool SendPicture(const AVPacket& packet, const SampleHeader& header);
    bool HasFilledGaps() const;
    DecodedSample Decode(const AVPacket& packet, size_t sampleBytes);
    DecodedSample TakePicture(PendingFrame picture, bool isTaken);
    DecodedSample Finish(PendingFrame pending) const;

    SampleReader reader;
    Recovery recovery;
    FieldPairs fields;
    bool isSpoiled = false;          // up to the next key picture: a reference is lost or damaged
    std::vector<KeptBuffer> buffers; // that the last packet asked for
    PendingFrame firstField;         // until the second one has come
    CodecContextOwner codec;         // goes first: it calls KeepBuffer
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
    MarkBlocks(*kept, codec->width, codec->height);
    kept->crop_right = size_t(kept->width - codec->width); // what lies beyond the visible part
    kept->crop_bottom = size_t(kept->height - codec->height);
    kept->width = codec->width;
    kept->height = codec->height;
    try {
        static_cast<Context*>(codec->opaque)->buffers.push_back({std::move(kept), frame});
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

void DecodingOrder::Context::Restart() {
    FFmpegBridge::Restart(*codec);
    firstField = {};
    recovery.Restart();
    isSpoiled = false;
}

bool DecodingOrder::Context::Send(const AVPacket& packet) {
    buffers.clear();
    const bool isTaken = avcodec_send_packet(codec.get(), &packet) >= 0;
    DropOutput();
    return isTaken;
}

// The decoder makes up references that it misses, each in memory of its own, and doesn't say so.
bool DecodingOrder::Context::HasFilledGaps() const {
    return buffers.size() > 1 && reader.MustHaveReferences();
}

// Pictures that are shown before a key picture refer to those before it. When these aren't there,
// or not right, the decoder has to begin with the key picture.
bool DecodingOrder::Context::SendPicture(const AVPacket& packet, const SampleHeader& header) {
    if (header.isIDR)
        isSpoiled = false;
    const bool mayFollow = header.isKeyFrame && !header.isIDR;
    if (mayFollow && (header.isBehindCut || isSpoiled))
        Restart();
    const bool isTaken = Send(packet);
    const bool isLost = reader.HasLostReference() || HasFilledGaps();
    if (mayFollow && isLost && !recovery.IsWaiting()) {
        Restart();
        return Send(packet);
    }
    isSpoiled |= isLost && !mayFollow && !recovery.MayLeaveOut(header);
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

DecodedSample DecodingOrder::Context::Finish(PendingFrame pending) const {
    const SampleHeader& header = pending.header;
    FrameOwner frame = std::move(pending.buffer.frame);
    frame->decode_error_flags = pending.buffer.record->decode_error_flags;
    const size_t mostLeft = frame->crop_right, mostTop = frame->crop_bottom;
    const bool isIncomplete = HasUnwrittenBlocks(*frame, frame->width, frame->height);
    DecodedSample sample{SampleResult::Picture, TakeFrame(std::move(frame))};
    Picture& picture = sample.picture;
    if (!picture.memory)
        return {SampleResult::Damaged, {}};
    picture.isDamaged |= isIncomplete || pending.isBuiltOnLost;
    picture.type = header.type;
    picture.isKeyFrame = header.isKeyFrame;
    picture.isTopFieldFirst = header.isTopFieldFirst;
    picture.view.isInterlaced = header.isInterlaced;
    if (const std::optional<StreamFormat>& format = reader.Format();
        format && format->width == picture.view.width && format->height == picture.view.height &&
        size_t(format->cropLeft) <= mostLeft && size_t(format->cropTop) <= mostTop) // else damaged
        picture.view = CropPicture(picture.view, format->cropLeft, format->cropTop);
    return sample;
}

DecodedSample DecodingOrder::Context::Decode(const AVPacket& packet, size_t sampleBytes) {
    const std::span<const uint8_t> sample(packet.data, sampleBytes);
    SampleHeader header;
    const SampleContent content = reader.Read(sample, header);
    if (content != SampleContent::Picture) {
        Send(packet);
        return {content == SampleContent::NoPicture ? SampleResult::NoPicture
                                                    : SampleResult::Damaged,
                {}};
    }
    const bool isSecondField = fields.IsSecond(header);
    if (firstField.buffer.frame && !isSecondField) // its other one is lost
        isSpoiled |= firstField.header.isReference;
    const bool isTaken = SendPicture(packet, header);
    const bool isBuiltOnLost = isSpoiled && !reader.IsIntra(sample);
    const bool isMixed = header.isSingleField && !isSecondField && buffers.empty();
    DecodedSample decoded = TakePicture(
        {TakeOwnBuffer(), header, recovery.Lacks(header), isBuiltOnLost || isMixed}, isTaken);
    if (decoded.result == SampleResult::Damaged || decoded.picture.isDamaged)
        isSpoiled |= header.isReference;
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
    if (picture.lacksReferences || !picture.buffer.frame)
        return {SampleResult::HeldBack, {}};
    return Finish(std::move(picture));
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
    const PacketOwner packet = MakePacket(bytes, time, SliceEndBytes(*mContext->codec, bytes));
    return packet ? mContext->Decode(*packet, bytes.size())
                  : DecodedSample{SampleResult::Damaged, {}};
}

void DecodingOrder::Flush() {
    mContext->Restart();
}

const std::optional<StreamFormat>& DecodingOrder::Format() const {
    return mContext->reader.Format();
}

} // namespace FFmpegBridge
