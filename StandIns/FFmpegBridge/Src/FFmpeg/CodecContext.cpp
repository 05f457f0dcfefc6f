#include "FFmpeg/CodecContext.h"

#include <cstring>
#include <limits>
#include <new>

namespace FFmpegBridge {
namespace {

bool SetExtradata(AVCodecContext& context, std::span<const uint8_t> extradata) {
    if (extradata.empty())
        return true;
    constexpr size_t kMost = std::numeric_limits<int>::max() - AV_INPUT_BUFFER_PADDING_SIZE;
    if (extradata.size() > kMost)
        return false;
    context.extradata =
        static_cast<uint8_t*>(av_mallocz(extradata.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!context.extradata)
        throw std::bad_alloc();
    std::memcpy(context.extradata, extradata.data(), extradata.size());
    context.extradata_size = int(extradata.size());
    return true;
}

// Some of FFmpeg's messages belong to no context of ours, and damaged streams bring thousands.
void SilenceFFmpeg() {
    static const bool isSilent = (av_log_set_level(AV_LOG_QUIET), true);
    (void)isSilent;
}

} // namespace

const AVCodec* FindDecoder(const std::string& name) {
    const AVCodec* const codec = avcodec_find_decoder_by_name(name.c_str());
    if (codec)
        return codec;
    const AVCodecDescriptor* const descriptor = avcodec_descriptor_get_by_name(name.c_str());
    return descriptor ? avcodec_find_decoder(descriptor->id) : nullptr;
}

CodecContextOwner MakeDecoderContext(const CodecSettings& settings) {
    SilenceFFmpeg();
    const AVCodec* const codec = FindDecoder(settings.codec);
    if (!codec || codec->type != AVMEDIA_TYPE_VIDEO || settings.threads < 0)
        return nullptr;
    CodecContextOwner context(avcodec_alloc_context3(codec));
    if (!context)
        throw std::bad_alloc();
    if (!SetExtradata(*context, settings.extradata))
        return nullptr;
    context->log_level_offset = kSilent;
    context->codec_tag = settings.codecTag;
    context->width = settings.width;
    context->height = settings.height;
    context->bits_per_coded_sample = settings.bitsPerSample;
    // HEVC's rows of blocks are filtered side by side, and where two blocks touch at a corner,
    // either may read the other's sample too late.
    context->thread_count = codec->id == AV_CODEC_ID_HEVC ? 1 : settings.threads;
    context->thread_type = FF_THREAD_SLICE;
    // Pictures that are cropped on the left begin exactly there, not at the next aligned address.
    context->flags |= AV_CODEC_FLAG_UNALIGNED;
    return context;
}

PacketOwner MakePacket(std::span<const uint8_t> bytes, int64_t time, size_t setBytes) {
    constexpr size_t kMost = std::numeric_limits<int>::max() - AV_INPUT_BUFFER_PADDING_SIZE;
    if (bytes.empty() || bytes.size() > kMost - setBytes)
        return nullptr;
    PacketOwner packet(av_packet_alloc());
    if (!packet || av_new_packet(packet.get(), int(bytes.size() + setBytes)) < 0)
        throw std::bad_alloc();
    std::memcpy(packet->data, bytes.data(), bytes.size());
    std::memset(packet->data + bytes.size(), 0xFF, setBytes);
    packet->pts = time;
    return packet;
}

void Restart(AVCodecContext& context) {
    avcodec_flush_buffers(&context);
    if (context.codec_id != AV_CODEC_ID_H264)
        return;
    // It notes the colours that parameter sets name, and keeps them where the next ones name none.
    context.color_range = AVCOL_RANGE_UNSPECIFIED;
    context.color_primaries = AVCOL_PRI_UNSPECIFIED;
    context.color_trc = AVCOL_TRC_UNSPECIFIED;
    context.colorspace = AVCOL_SPC_UNSPECIFIED;
}

void Renew(CodecContextOwner& codec, std::span<const uint8_t> sets) {
    const std::span<const uint8_t> extradata(codec->extradata, size_t(codec->extradata_size));
    CodecContextOwner next = MakeDecoderContext({.codec = codec->codec->name,
                                                 .extradata{extradata.begin(), extradata.end()},
                                                 .codecTag = codec->codec_tag,
                                                 .threads = codec->thread_count});
    next->opaque = codec->opaque;
    next->get_buffer2 = codec->get_buffer2;
    next->apply_cropping = codec->apply_cropping;
    if (avcodec_open2(next.get(), nullptr, nullptr) < 0)
        throw std::bad_alloc();
    codec = std::move(next);
    if (const PacketOwner packet = MakePacket(sets, 0))
        avcodec_send_packet(codec.get(), packet.get());
}

} // namespace FFmpegBridge
