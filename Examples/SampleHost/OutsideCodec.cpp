/*
 * Wraps a libavcodec encoder or decoder chosen by name, with libswscale converting between BGRA
 * pictures and the codec's own format. Each call sends one frame and expects its result at once,
 * so only codecs that hold nothing back will do. The contexts live as long as the objects and are
 * freed in the destructors, while frames and packets belong to a single call and are freed even
 * when it throws.
 */
#include "OutsideCodec.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/frame.h>
#include <libavutil/imgutils.h>
#include <libswscale/swscale.h>
}

#include <cstring>
#include <fstream>
#include <stdexcept>

namespace {

using Frame = std::unique_ptr<AVFrame, decltype([](AVFrame* frame) { av_frame_free(&frame); })>;
using Packet =
    std::unique_ptr<AVPacket, decltype([](AVPacket* packet) { av_packet_free(&packet); })>;

// FFmpeg reports errors as negative numbers; zero and above are success. A codec that merely wants
// more input also answers with a negative number, so that throws too.
void Check(int result, const char* what) {
    if (result < 0)
        throw std::runtime_error(std::string("outside codec: ") + what);
}

// The outer loop sets the preference, not the codec's list: an encoder that lists RGB24 before
// RGBA still gets RGBA. A codec without a list skips the inner loop and ends at the exception.
AVPixelFormat InputFormat(const AVCodec* codec) {
    for (const AVPixelFormat wanted : {AV_PIX_FMT_RGBA, AV_PIX_FMT_YUVJ444P, AV_PIX_FMT_RGB24})
        for (const AVPixelFormat* format = codec->pix_fmts; format && *format != AV_PIX_FMT_NONE;
             ++format)
            if (*format == wanted)
                return wanted;
    throw std::runtime_error("outside codec: no common pixel format");
}

} // namespace

OutsideEncoder::OutsideEncoder(const std::string& name, int width, int height) {
    av_log_set_level(AV_LOG_ERROR);
    const AVCodec* codec = avcodec_find_encoder_by_name(name.c_str());
    if (!codec)
        throw std::runtime_error("no outside encoder " + name + " to make frames");
    mContext = avcodec_alloc_context3(codec);
    mContext->width = width;
    mContext->height = height;
    // Each frame stands alone, so the rate has no effect on the picture, but a video encoder can't
    // be opened without a time base.
    mContext->time_base = {1, 24};
    mContext->pix_fmt = InputFormat(codec);
    mContext->color_range = AVCOL_RANGE_JPEG;
    // Asks for a fixed quantiser instead of a bit rate. FFmpeg counts it in lambda units of 118
    // each, so a quantiser of 2 becomes 236.
    mContext->flags |= AV_CODEC_FLAG_QSCALE;
    mContext->global_quality = 2 * FF_QP2LAMBDA;
    Check(avcodec_open2(mContext, codec, nullptr), "the encoder can't be opened");
    // The sizes are equal on both sides, so this changes the pixel format and never scales.
    mScaler = sws_getContext(width, height, AV_PIX_FMT_BGRA, width, height, mContext->pix_fmt,
                             SWS_POINT | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INP, nullptr, nullptr,
                             nullptr);
}

OutsideEncoder::~OutsideEncoder() {
    sws_freeContext(mScaler);
    avcodec_free_context(&mContext);
}

// The picture has to be BGRA and of the size given to the constructor, because the scaler was made
// for just that.
std::vector<uint8_t> OutsideEncoder::Encode(const Picture& picture) {
    const Frame frame(av_frame_alloc());
    frame->format = mContext->pix_fmt;
    frame->width = mContext->width;
    frame->height = mContext->height;
    // With a fixed quantiser, some encoders read the quality from each frame and not from the
    // context.
    frame->quality = mContext->global_quality;
    Check(av_frame_get_buffer(frame.get(), 0), "no memory");
    // If the picture is stored bottom row first, the step is negative and the scaler walks up
    // through memory from the top row.
    const auto* rows = reinterpret_cast<const uint8_t*>(picture.TopRow());
    const int step = picture.RowStep();
    sws_scale(mScaler, &rows, &step, 0, picture.Height(), frame->data, frame->linesize);

    const Packet packet(av_packet_alloc());
    Check(avcodec_send_frame(mContext, frame.get()), "a frame was refused");
    Check(avcodec_receive_packet(mContext, packet.get()), "no frame came out");
    // The bytes are copied out before the packet frees them.
    return {packet->data, packet->data + packet->size};
}

OutsideDecoder::OutsideDecoder(const std::string& name, uint32_t tag, int width, int height) {
    const AVCodec* codec = avcodec_find_decoder_by_name(name.c_str());
    if (!codec)
        throw std::runtime_error("no outside decoder " + name);
    mContext = avcodec_alloc_context3(codec);
    mContext->width = width;
    mContext->height = height;
    // Some decoders tell variants of a format apart by this tag when they are opened, so it has to
    // be set before.
    mContext->codec_tag = tag;
    Check(avcodec_open2(mContext, codec, nullptr), "the decoder can't be opened");
}

OutsideDecoder::~OutsideDecoder() {
    // Still null if nothing was decoded, which sws_freeContext accepts.
    sws_freeContext(mScaler);
    avcodec_free_context(&mContext);
}

Picture OutsideDecoder::Decode(const void* data, size_t size) {
    const Packet packet(av_packet_alloc());
    // The data is copied into a packet of its own because decoders may read a little past the end,
    // and av_new_packet adds the padding for that.
    Check(av_new_packet(packet.get(), int(size)), "no memory");
    std::memcpy(packet->data, data, size);
    const Frame frame(av_frame_alloc());
    Check(avcodec_send_packet(mContext, packet.get()), "a frame was refused");
    Check(avcodec_receive_frame(mContext, frame.get()), "no picture came out");

    // The decoder's pixel format is known only once a picture is there, so the scaler is made with
    // the first one. It is then kept, so later pictures must have the same size and format.
    if (!mScaler) {
        mScaler = sws_getContext(frame->width, frame->height, AVPixelFormat(frame->format),
                                 frame->width, frame->height, AV_PIX_FMT_BGRA,
                                 SWS_BICUBIC | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT, nullptr,
                                 nullptr, nullptr);
        const int* matrix = sws_getCoefficients(SWS_CS_ITU709);
        // BT.709 on both sides, from limited range (0) to full range (1). Brightness stays at 0,
        // and contrast and saturation are 1.0 in 16.16 fixed point, which is 65536.
        sws_setColorspaceDetails(mScaler, matrix, 0, matrix, 1, 0, 1 << 16, 1 << 16);
    }
    Picture picture(quonmediatypes::kPixelFormat_bgra, frame->width, frame->height);
    auto* rows = reinterpret_cast<uint8_t*>(picture.TopRow());
    const int step = picture.RowStep();
    sws_scale(mScaler, frame->data, frame->linesize, 0, frame->height, &rows, &step);
    return picture;
}

void WritePng(const std::string& path, const Picture& picture) {
    // The encoder is made for this one picture, which has to be BGRA.
    OutsideEncoder encoder("png", picture.Width(), picture.Height());
    const std::vector<uint8_t> png = encoder.Encode(picture);
    std::ofstream file(path, std::ios::binary);
    if (!file.write(reinterpret_cast<const char*>(png.data()), std::streamsize(png.size())))
        throw std::runtime_error("can't write " + path);
}
