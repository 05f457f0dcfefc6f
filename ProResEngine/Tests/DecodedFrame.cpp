/*
 * Decodes a single ProRes frame with libavcodec and copies its planes, size and colour tags into a
 * DecodedFrame. Failures come back as text in error with the other fields left unfilled, so
 * callers must look at it first.
 */
#include "DecodedFrame.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/pixdesc.h>
}

#include <memory>

namespace {

// FFmpeg's free functions take the address of a pointer and clear it; here that is the deleter's
// own copy.
struct FreeContext {
    void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
};
struct FreePacket {
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
};
struct FreeFrame {
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
};

DecodedFrame::Plane CopyPlane(const AVFrame& frame, int index, uint32_t width, uint32_t height) {
    DecodedFrame::Plane plane = {width, height, {}};
    for (uint32_t y = 0; y < height; ++y) {
        // linesize counts bytes and may include padding, so the row is found in bytes and only
        // then read as 16-bit samples.
        const auto* row = reinterpret_cast<const uint16_t*>(frame.data[index] +
                                                            ptrdiff_t(y) * frame.linesize[index]);
        plane.samples.insert(plane.samples.end(), row, row + width);
    }
    return plane;
}

} // namespace

DecodedFrame DecodeFrame(uint32_t codec, std::span<const uint8_t> data) {
    av_log_set_level(AV_LOG_ERROR);
    DecodedFrame result;
    std::unique_ptr<AVCodecContext, FreeContext> context(
        avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_PRORES)));
    // FFmpeg's tags have the first character in the lowest byte, the code here in the highest:
    // 0x61706368 becomes 0x68637061.
    context->codec_tag = __builtin_bswap32(codec);
    // Makes the decoder report damage it would otherwise pass over.
    context->err_recognition = AV_EF_EXPLODE;
    // With frame threads the decoder could hold the picture back and ask for more packets, but
    // there is only one.
    context->thread_count = 1;
    std::unique_ptr<AVPacket, FreePacket> packet(av_packet_alloc());
    std::unique_ptr<AVFrame, FreeFrame> frame(av_frame_alloc());
    if (avcodec_open2(context.get(), nullptr, nullptr) < 0 ||
        av_new_packet(packet.get(), int(data.size())) < 0) {
        result.error = "no decoder";
        return result;
    }
    // av_new_packet has already allocated the data along with the padding that the decoder may
    // read beyond it.
    std::copy(data.begin(), data.end(), packet->data);
    if (avcodec_send_packet(context.get(), packet.get()) < 0 ||
        avcodec_receive_frame(context.get(), frame.get()) < 0) {
        result.error = "refused";
        return result;
    }
    if (frame->decode_error_flags != 0) { // it returns frames with broken slices too
        result.error = "broken slices";
        return result;
    }

    const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(AVPixelFormat(frame->format));
    result.width = uint32_t(frame->width);
    result.height = uint32_t(frame->height);
    result.depth = uint32_t(format->comp[0].depth);
    result.is444 = format->log2_chroma_w == 0;
    result.interlaceMode = !frame->interlaced_frame ? 0 : frame->top_field_first ? 1 : 2;
    result.colourPrimaries = uint32_t(frame->color_primaries);
    result.transferCharacteristic = uint32_t(frame->color_trc);
    result.matrixCoefficients = uint32_t(frame->colorspace);
    // An odd width rounds up: 717 pixels have 359 chroma samples.
    const uint32_t chromaWidth = result.is444 ? result.width : (result.width + 1) / 2;
    // Planes 1 and 2 are chroma; a fourth, alpha, has the full width. All have the full height,
    // which holds for 4:2:2 and 4:4:4.
    for (int i = 0; i < format->nb_components; ++i)
        result.planes.push_back(
            CopyPlane(*frame, i, i == 1 || i == 2 ? chromaWidth : result.width, result.height));
    return result;
}
