#include "FFmpegBridge/DecodingOrder.h"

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
};

} // namespace

struct DecodingOrder::Context {
    explicit Context(const CodecSettings& settings) : reader(settings) {}

    static int KeepBuffer(AVCodecContext* codec, AVFrame* frame, int flags);
    KeptBuffer TakeOwnBuffer();
    void DropOutput();
    DecodedSample Finish(PendingFrame pending) const;

    SampleReader reader;
    Recovery recovery;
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
    picture.isDamaged |= isIncomplete;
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
    const PacketOwner packet = MakePacket(bytes, time);
    if (!packet)
        return {SampleResult::Damaged, {}};
    Context& context = *mContext;
    SampleHeader header;
    const SampleContent content = context.reader.Read({packet->data, size_t(packet->size)}, header);

    const bool taken = avcodec_send_packet(context.codec.get(), packet.get()) >= 0;
    context.DropOutput();
    KeptBuffer buffer = context.TakeOwnBuffer();
    if (content != SampleContent::Picture)
        return {content == SampleContent::NoPicture ? SampleResult::NoPicture
                                                    : SampleResult::Damaged,
                {}};

    const bool lacksReferences = context.recovery.Lacks(header);
    PendingFrame picture{std::move(buffer), header, lacksReferences};
    if (header.isSingleField && picture.buffer.frame) {
        context.firstField = taken ? std::move(picture) : PendingFrame();
        return {taken ? SampleResult::NoPicture : SampleResult::Damaged, {}};
    }
    if (header.isSingleField)
        picture = std::move(context.firstField);
    context.firstField = {};
    if (!taken && !picture.lacksReferences)
        return {SampleResult::Damaged, {}};
    // HEVC's decoder leaves out by itself what refers to pictures before a cut in the stream.
    if (picture.lacksReferences || !picture.buffer.frame)
        return {SampleResult::HeldBack, {}};
    return context.Finish(std::move(picture));
}

void DecodingOrder::Flush() {
    Restart(*mContext->codec);
    mContext->firstField = {};
    mContext->recovery.Restart();
}

const std::optional<StreamFormat>& DecodingOrder::Format() const {
    return mContext->reader.Format();
}

} // namespace FFmpegBridge
