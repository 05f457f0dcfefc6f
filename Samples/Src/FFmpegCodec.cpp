#include "Samples/FFmpegCodec.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/opt.h>
#include <libswscale/swscale.h>
}

#include <cstring>
#include <fstream>
#include <stdexcept>

namespace Samples {

namespace {

using Packet = std::unique_ptr<AVPacket, decltype([](AVPacket* p) { av_packet_free(&p); })>;
using Scaler = std::unique_ptr<SwsContext, decltype([](SwsContext* s) { sws_freeContext(s); })>;

void Check(bool works, const std::string& what) {
    if (!works)
        throw std::runtime_error("FFmpeg: " + what);
}

FFmpegFrame NewFrame(AVPixelFormat format, int width, int height) {
    FFmpegFrame frame(av_frame_alloc());
    frame->format = format;
    frame->width = width;
    frame->height = height;
    Check(av_frame_get_buffer(frame.get(), 0) == 0, "no memory for a picture");
    return frame;
}

// The formats with a J in their name are those of the same name without it, in full range.
struct Range {
    AVPixelFormat format;
    bool isFull;
};
Range RangeOf(AVPixelFormat format) {
    switch (format) {
    case AV_PIX_FMT_YUVJ420P:
        return {AV_PIX_FMT_YUV420P, true};
    case AV_PIX_FMT_YUVJ422P:
        return {AV_PIX_FMT_YUV422P, true};
    case AV_PIX_FMT_YUVJ444P:
        return {AV_PIX_FMT_YUV444P, true};
    default:
        return {format, false};
    }
}

} // namespace

FFmpegFrame ToFFmpeg(const Picture& picture, AVPixelFormat format) {
    const int width = picture.Width(), height = picture.Height();
    const Range range = RangeOf(format);
    const Scaler scaler(sws_getContext(width, height, AV_PIX_FMT_BGRA, width, height, range.format,
                                       SWS_POINT | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INP, nullptr,
                                       nullptr, nullptr));
    Check(bool(scaler), "no conversion from 'bgra'");
    const int* matrix = sws_getCoefficients(SWS_CS_ITU601);
    sws_setColorspaceDetails(scaler.get(), matrix, 1, matrix, range.isFull, 0, 1 << 16, 1 << 16);
    FFmpegFrame frame = NewFrame(format, width, height);
    const uint8_t* top = picture.Row(0);
    const int step = picture.RowStep();
    sws_scale(scaler.get(), &top, &step, 0, height, frame->data, frame->linesize);
    return frame;
}

Picture FromFFmpeg(const AVFrame& frame) {
    const Range range = RangeOf(AVPixelFormat(frame.format));
    const Scaler scaler(sws_getContext(
        frame.width, frame.height, range.format, frame.width, frame.height, AV_PIX_FMT_BGRA,
        SWS_BICUBIC | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT, nullptr, nullptr, nullptr));
    Check(bool(scaler), "no conversion to 'bgra'");
    // JPEG has the older matrix.
    const int* matrix = sws_getCoefficients(range.isFull ? SWS_CS_ITU601 : SWS_CS_ITU709);
    sws_setColorspaceDetails(scaler.get(), matrix, range.isFull, matrix, 1, 0, 1 << 16, 1 << 16);
    Picture picture(quonmediatypes::kPixelFormat_bgra, frame.width, frame.height);
    uint8_t* top = picture.Row(0);
    const int step = picture.RowStep();
    sws_scale(scaler.get(), frame.data, frame.linesize, 0, frame.height, &top, &step);
    return picture;
}

FFmpegFrame FrameFromRows(const std::vector<uint8_t>& rows, AVPixelFormat format, int width,
                          int height) {
    FFmpegFrame frame = NewFrame(format, width, height);
    const int rowBytes = av_image_get_linesize(format, width, 0);
    Check(rows.size() == size_t(rowBytes) * size_t(height), "rows of another size");
    av_image_copy_plane(frame->data[0], frame->linesize[0], rows.data(), rowBytes, rowBytes,
                        height);
    return frame;
}

std::vector<uint8_t> RowsOfFrame(const AVFrame& frame) {
    const int rowBytes = av_image_get_linesize(AVPixelFormat(frame.format), frame.width, 0);
    std::vector<uint8_t> rows(size_t(rowBytes) * size_t(frame.height));
    av_image_copy_plane(rows.data(), rowBytes, frame.data[0], frame.linesize[0], rowBytes,
                        frame.height);
    return rows;
}

FFmpegEncoder::FFmpegEncoder(const char* name, int width, int height, AVPixelFormat format,
                             const FFmpegOptions& options) {
    const AVCodec* codec = avcodec_find_encoder_by_name(name);
    Check(codec, std::string("it has no encoder ") + name);
    mContext.reset(avcodec_alloc_context3(codec));
    mContext->width = width;
    mContext->height = height;
    mContext->pix_fmt = format;
    mContext->time_base = {1, 24};
    if (RangeOf(format).isFull)
        mContext->color_range = AVCOL_RANGE_JPEG;
    for (const auto& [key, value] : options)
        Check(av_opt_set(mContext.get(), key.c_str(), value.c_str(), AV_OPT_SEARCH_CHILDREN) == 0,
              std::string(name) + " has no option " + key + " = " + value);
    Check(avcodec_open2(mContext.get(), codec, nullptr) == 0, std::string(name) + " can't start");
}

Frame FFmpegEncoder::Encode(const AVFrame& source) {
    const FFmpegFrame frame(av_frame_clone(&source));
    frame->quality = mContext->global_quality;
    const Packet packet(av_packet_alloc());
    Check(avcodec_send_frame(mContext.get(), frame.get()) == 0, "a picture was refused");
    Check(avcodec_receive_packet(mContext.get(), packet.get()) == 0, "no frame came out");
    return {packet->data, packet->data + packet->size};
}

std::vector<Frame> EncodeFilm(const std::vector<Picture>& film, const char* codec,
                              AVPixelFormat format, const FFmpegOptions& options) {
    FFmpegEncoder encoder(codec, film.front().Width(), film.front().Height(), format, options);
    std::vector<Frame> frames;
    for (const Picture& picture : film)
        frames.push_back(encoder.Encode(picture));
    return frames;
}

FFmpegDecoder::FFmpegDecoder(const FFmpegReader& reader, int width, int height) {
    const AVCodec* codec = avcodec_find_decoder_by_name(reader.codec);
    Check(codec, std::string("it has no decoder ") + reader.codec);
    mContext.reset(avcodec_alloc_context3(codec));
    mContext->width = width;
    mContext->height = height;
    mContext->codec_tag = reader.tag;
    mContext->bits_per_coded_sample = reader.bitsPerSample;
    mContext->thread_count = reader.threads;
    mContext->thread_type = FF_THREAD_SLICE;
    mContext->err_recognition = AV_EF_EXPLODE;
    Check(avcodec_open2(mContext.get(), codec, nullptr) == 0,
          std::string(reader.codec) + " can't start");
}

FFmpegFrame FFmpegDecoder::Decode(const Frame& bytes) {
    const Packet packet(av_packet_alloc());
    Check(av_new_packet(packet.get(), int(bytes.size())) == 0, "no memory for a frame");
    std::memcpy(packet->data, bytes.data(), bytes.size());
    FFmpegFrame frame(av_frame_alloc());
    Check(avcodec_send_packet(mContext.get(), packet.get()) == 0, "a frame was refused");
    Check(avcodec_receive_frame(mContext.get(), frame.get()) == 0, "no picture came out");
    Check(frame->decode_error_flags == 0, "a frame is damaged");
    return frame;
}

void WritePng(const std::string& path, const Picture& picture) {
    const Frame png =
        FFmpegEncoder("png", picture.Width(), picture.Height(), AV_PIX_FMT_RGBA).Encode(picture);
    std::ofstream file(path, std::ios::binary);
    if (!file.write(reinterpret_cast<const char*>(png.data()), std::streamsize(png.size())))
        throw std::runtime_error("can't write " + path);
}

} // namespace Samples
