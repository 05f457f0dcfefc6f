// The bridge's own cost: encoding from two planes, as graphics cards get their pictures, beside
// libavcodec alone with the same settings and with pictures in the encoder's layout.

#include "FFmpegBridge/VideoEncoder.h"
#include "SpeedRatio.h"

#include <TestFilms/MovingPicture.h>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
}

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

constexpr int kWidth = 1280, kHeight = 720, kPictures = 8;

std::vector<Picture> DrawFilm(const PictureFormat& format) {
    std::vector<Picture> pictures;
    for (int number = 0; number < kPictures; ++number)
        pictures.push_back(DrawMovingPicture({format, kWidth, kHeight}, number));
    return pictures;
}

void EncodeWithBridge(VideoCodec codec, const std::vector<Picture>& pictures) {
    VideoSettings settings{.codec = codec, .width = kWidth, .height = kHeight};
    settings.speed = EncoderSpeed::Veryfast;
    settings.threads = 1;
    settings.lookAhead = 0;
    settings.bPictures = 0;
    std::string reason;
    const auto encoder = VideoEncoder::Open(settings, reason);
    const auto keep = [](const EncodedPicture& picture) { KeepMemory(picture.data.data()); };
    for (const Picture& picture : pictures)
        encoder->Encode(picture.view, keep);
    encoder->Finish(keep);
}

void EncodeWithLibavcodec(VideoCodec codec, const std::vector<Picture>& pictures) {
    const bool isH264 = codec == VideoCodec::H264;
    const AVCodec* const encoder = avcodec_find_encoder_by_name(isH264 ? "libx264" : "libx265");
    AVCodecContext* context = avcodec_alloc_context3(encoder);
    context->width = kWidth;
    context->height = kHeight;
    context->pix_fmt = isH264 ? AV_PIX_FMT_NV12 : AV_PIX_FMT_YUV420P;
    context->time_base = {1, 25};
    context->log_level_offset = 100; // silent
    context->thread_count = 1;
    av_opt_set(context->priv_data, "preset", "veryfast", 0);
    av_opt_set(context->priv_data, "tune", "zerolatency", 0);
    av_opt_set(context->priv_data, "crf", "23", 0);
    av_opt_set(context->priv_data, isH264 ? "x264-params" : "x265-params",
               isH264 ? "scenecut=0" : "scenecut=0:bframes=0:rc-lookahead=0:pools=1:log-level=none",
               0);
    avcodec_open2(context, encoder, nullptr);
    AVFrame* frame = av_frame_alloc();
    AVPacket* packet = av_packet_alloc();
    frame->width = kWidth;
    frame->height = kHeight;
    frame->format = context->pix_fmt;
    frame->buf[0] = av_buffer_alloc(1);
    for (size_t number = 0; number <= pictures.size(); ++number) {
        const bool isEnd = number == pictures.size();
        for (size_t plane = 0; !isEnd && plane < 3; ++plane) {
            frame->data[plane] = const_cast<uint8_t*>(pictures[number].view.planes[plane]);
            frame->linesize[plane] = int(pictures[number].view.rowSteps[plane]);
        }
        frame->pts = int64_t(number);
        avcodec_send_frame(context, isEnd ? nullptr : frame);
        while (avcodec_receive_packet(context, packet) >= 0)
            KeepMemory(packet->data);
    }
    av_packet_free(&packet);
    av_frame_free(&frame);
    avcodec_free_context(&context);
}

} // namespace

int main() {
    const std::vector<Picture> twoPlanes = DrawFilm(kNV12), threePlanes = DrawFilm(kI420);
    PrintSpeedHeader("bridge", "libavcodec");
    PrintSpeedRatio(
        "H.264, 8 pictures of 720p", [&] { EncodeWithBridge(VideoCodec::H264, twoPlanes); },
        [&] { EncodeWithLibavcodec(VideoCodec::H264, twoPlanes); });
    PrintSpeedRatio(
        "HEVC, 8 pictures of 720p", [&] { EncodeWithBridge(VideoCodec::HEVC, twoPlanes); },
        [&] { EncodeWithLibavcodec(VideoCodec::HEVC, threePlanes); });
}
