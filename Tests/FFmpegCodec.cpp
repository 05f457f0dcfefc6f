/*
 * Runs single pictures through libavcodec, as a counterpart for the codecs under test. Both
 * classes open their context in the constructor and free it in the destructor; each call between
 * hands over one picture or packet and expects the result at once. Frames and packets have owners
 * that free them. Pixels are copied with both row lengths given, because libavcodec may pad its
 * rows.
 */
#include "FFmpegCodec.h"

extern "C" {
#include <libavutil/imgutils.h>
}

namespace {

FFmpegFrame NewFrame() {
    return {av_frame_alloc(), [](AVFrame* frame) { av_frame_free(&frame); }};
}

using Packet =
    std::unique_ptr<AVPacket, decltype([](AVPacket* packet) { av_packet_free(&packet); })>;

} // namespace

FFmpegEncoder::FFmpegEncoder(const char* name, int width, int height, AVPixelFormat format,
                             int keyFrameInterval) {
    const AVCodec* codec = avcodec_find_encoder_by_name(name);
    mContext = avcodec_alloc_context3(codec);
    mContext->width = width;
    mContext->height = height;
    mContext->pix_fmt = format;
    mContext->time_base = {1, 25};
    mContext->gop_size = keyFrameInterval;
    EXPECT_EQ(avcodec_open2(mContext, codec, nullptr), 0) << name;
}

FFmpegEncoder::~FFmpegEncoder() {
    avcodec_free_context(&mContext);
}

Bytes FFmpegEncoder::Encode(const PackedPicture& picture) {
    const FFmpegFrame frame = NewFrame();
    frame->format = picture.format;
    frame->width = picture.width;
    frame->height = picture.height;
    av_frame_get_buffer(frame.get(), 0);
    const int rowBytes = av_image_get_linesize(picture.format, picture.width, 0);
    av_image_copy_plane(frame->data[0], frame->linesize[0], picture.pixels.data(), rowBytes,
                        rowBytes, picture.height);
    const Packet packet(av_packet_alloc());
    EXPECT_EQ(avcodec_send_frame(mContext, frame.get()), 0);
    // One picture in, one packet out: a codec that holds pictures back to reorder them would fail
    // here.
    EXPECT_EQ(avcodec_receive_packet(mContext, packet.get()), 0);
    // Copies the data, since the packet is freed on return.
    return {packet->data, packet->data + packet->size};
}

FFmpegDecoder::FFmpegDecoder(const char* name, int width, int height, int bitsPerSample,
                             uint32_t tag) {
    const AVCodec* codec = avcodec_find_decoder_by_name(name);
    mContext = avcodec_alloc_context3(codec);
    mContext->width = width;
    mContext->height = height;
    mContext->bits_per_coded_sample = bitsPerSample;
    mContext->codec_tag = tag;
    // Makes the decoder report damage as an error where it might otherwise hide it.
    mContext->err_recognition = AV_EF_EXPLODE;
    EXPECT_EQ(avcodec_open2(mContext, codec, nullptr), 0) << name;
}

FFmpegDecoder::~FFmpegDecoder() {
    avcodec_free_context(&mContext);
}

FFmpegFrame FFmpegDecoder::Decode(const Bytes& bytes) {
    const Packet packet(av_packet_alloc());
    // The bytes are copied because libavcodec wants padding behind the data, which av_new_packet
    // allocates.
    av_new_packet(packet.get(), int(bytes.size()));
    std::memcpy(packet->data, bytes.data(), bytes.size());
    FFmpegFrame frame = NewFrame();
    EXPECT_EQ(avcodec_send_packet(mContext, packet.get()), 0);
    EXPECT_EQ(avcodec_receive_frame(mContext, frame.get()), 0);
    EXPECT_EQ(frame->decode_error_flags, 0);
    return frame;
}

PackedPicture FFmpegDecoder::DecodePacked(const Bytes& bytes) {
    const FFmpegFrame frame = Decode(bytes);
    // Size and format are those of the decoded frame, not those given to the constructor. Plane 0
    // alone is copied, so the format has to be a packed one.
    PackedPicture picture{frame->width, frame->height, AVPixelFormat(frame->format), {}};
    const int rowBytes = av_image_get_linesize(picture.format, picture.width, 0);
    picture.pixels.resize(size_t(rowBytes) * size_t(picture.height));
    av_image_copy_plane(picture.pixels.data(), rowBytes, frame->data[0], frame->linesize[0],
                        rowBytes, picture.height);
    return picture;
}
