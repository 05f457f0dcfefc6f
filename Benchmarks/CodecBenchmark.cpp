// The software codecs at 1920 x 1080 beside libavcodec's, through the factory as a host uses them.
#include "Wendrix/CodecFactory.h"

#include <Session/HostSession.h>
#include <SpeedRatio.h>
#include <Tarvel/KPix.h>
#include <ToolOutput.h>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/log.h>
}

#include <cstring>
#include <functional>
#include <stdexcept>
#include <string>
#include <vector>

using namespace Wendrix;
using quonmediatypes::PixelFormat;
using Bytes = std::vector<uint8_t>;

namespace {

constexpr int kWidth = 1920, kHeight = 1080;

// Some noise, as a camera would make.
Bytes RunFFmpeg(const std::string& options) {
    const std::string command = "ffmpeg -v error -f lavfi -i testsrc2=s=1920x1080,noise=alls=8,"
                                "format=argb -frames:v 1 " +
                                options + " -f rawvideo -";
    Bytes bytes = ReadToolOutput(command);
    if (bytes.empty())
        throw std::runtime_error(command);
    return bytes;
}

void Check(bool works) {
    if (!works)
        throw std::runtime_error("a codec failed");
}

BenchmarkWork OurDecoder(CodecType type, const PixelFormat& format, const Bytes& frame) {
    std::shared_ptr<DecompressorBase> decompressor;
    CodecFactory::MakeDecompressor(type, decompressor, CodecVendor::Software);
    quoncore::proplist::PropList parameters;
    parameters.SetValue("kDecoderParameter_VideoBitDepth", uint16_t(32));
    Check(decompressor->BeginDecompression(kWidth, kHeight, format, {}, parameters) ==
          CodecErrorType::None);
    Tarvel::VideoFrameRef video;
    Tarvel::CreateVideoFrame(video, format, kWidth, kHeight, {}, {}, false, false);
    const std::shared_ptr<KPix*> pixels(Tarvel::NewKPixFromVideoFrame(video),
                                        Tarvel::DisposeKPixFromVideoFrame);
    return [=] {
        KPixHand output = pixels.get();
        Check(decompressor->DecompressPixels(frame.data(), frame.size(), kWidth, kHeight, format,
                                             output, {}) == CodecErrorType::None);
    };
}

std::shared_ptr<AVCodecContext> OpenPeer(const AVCodec* codec, int threads,
                                         const std::function<void(AVCodecContext&)>& configure) {
    const std::shared_ptr<AVCodecContext> context(
        avcodec_alloc_context3(codec),
        [](AVCodecContext* opened) { avcodec_free_context(&opened); });
    context->width = kWidth;
    context->height = kHeight;
    context->time_base = {1, 25};
    context->thread_count = threads;
    context->thread_type = FF_THREAD_SLICE;
    configure(*context);
    Check(avcodec_open2(context.get(), codec, nullptr) == 0);
    return context;
}

BenchmarkWork PeerDecoder(const char* name, int threads, uint32_t tag, const Bytes& frame) {
    const auto context =
        OpenPeer(avcodec_find_decoder_by_name(name), threads, [=](AVCodecContext& opened) {
            opened.codec_tag = tag;
            opened.bits_per_coded_sample = 32;
        });
    const std::shared_ptr<AVPacket> packet(av_packet_alloc(),
                                           [](AVPacket* p) { av_packet_free(&p); });
    const std::shared_ptr<AVFrame> picture(av_frame_alloc(), [](AVFrame* f) { av_frame_free(&f); });
    av_new_packet(packet.get(), int(frame.size()));
    std::memcpy(packet->data, frame.data(), frame.size());
    return [=] {
        Check(avcodec_send_packet(context.get(), packet.get()) == 0 &&
              avcodec_receive_frame(context.get(), picture.get()) == 0);
    };
}

BenchmarkWork OurAnimationWriter(const Bytes& argb) {
    std::shared_ptr<CompressorBase> compressor;
    CodecFactory::MakeCompressor(CodecType::Animation, compressor);
    compressor->BeginCompression(kWidth, kHeight, true, 0, quonmediatypes::kPixelFormat_argb, {});
    return [=] {
        std::shared_ptr<quoncore::allocator::RecycledMemory> output;
        size_t size = 0;
        Check(compressor->CompressPixels(argb.data(), argb.size(), 4 * kWidth, output, size) ==
              CodecErrorType::None);
    };
}

BenchmarkWork PeerAnimationWriter(const Bytes& argb) {
    const auto context =
        OpenPeer(avcodec_find_encoder_by_name("qtrle"), 1, [](AVCodecContext& opened) {
            opened.pix_fmt = AV_PIX_FMT_ARGB;
            opened.gop_size = 1;
        });
    const std::shared_ptr<AVPacket> packet(av_packet_alloc(),
                                           [](AVPacket* p) { av_packet_free(&p); });
    const std::shared_ptr<AVFrame> picture(av_frame_alloc(), [](AVFrame* f) { av_frame_free(&f); });
    picture->format = AV_PIX_FMT_ARGB;
    picture->width = kWidth;
    picture->height = kHeight;
    av_frame_get_buffer(picture.get(), 0);
    for (int y = 0; y < kHeight; ++y)
        std::memcpy(picture->data[0] + ptrdiff_t(picture->linesize[0]) * y,
                    argb.data() + size_t(4) * kWidth * size_t(y), 4 * kWidth);
    return [=] {
        Check(avcodec_send_frame(context.get(), picture.get()) == 0 &&
              avcodec_receive_packet(context.get(), packet.get()) == 0);
    };
}

} // namespace

int main() {
    av_log_set_level(AV_LOG_ERROR);
    const Session::HostSession session;
    PrintSpeedHeader("ours", "libavcodec");

    const struct {
        const char* name;
        const char* options;
        uint32_t tag;
    } hapTextures[] = {
        {"Hap YCoCg", "-format hap_q", MKTAG('H', 'a', 'p', 'Y')},
        {"Hap YCoCg, 4 chunks", "-format hap_q -chunks 4", MKTAG('H', 'a', 'p', 'Y')},
        {"Hap DXT1", "-format hap", MKTAG('H', 'a', 'p', '1')},
        {"Hap DXT5", "-format hap_alpha", MKTAG('H', 'a', 'p', '5')}};
    for (const auto& texture : hapTextures) {
        const Bytes frame = RunFFmpeg(std::string("-pix_fmt rgba -c:v hap ") + texture.options);
        PrintSpeedRatio(texture.name,
                        OurDecoder(CodecType::Hap, quonmediatypes::kPixelFormat_bgra, frame),
                        PeerDecoder("hap", 1, texture.tag, frame));
    }

    const Bytes argb = RunFFmpeg("-c:v rawvideo"), animation = RunFFmpeg("-c:v qtrle");
    PrintSpeedRatio("Animation, writing", OurAnimationWriter(argb), PeerAnimationWriter(argb));
    PrintSpeedRatio("Animation, reading",
                    OurDecoder(CodecType::Animation, quonmediatypes::kPixelFormat_argb, animation),
                    PeerDecoder("qtrle", 1, 0, animation));

    // libavcodec stops at Y'CbCr planes here.
    const Bytes jpeg = RunFFmpeg("-pix_fmt yuvj420p -c:v mjpeg -q:v 3");
    for (const auto& [name, format] : {std::pair{"JPEG to bgrx", quonmediatypes::kPixelFormat_bgrx},
                                       {"JPEG to vuyx", quonmediatypes::kPixelFormat_vuyx}})
        PrintSpeedRatio(name, OurDecoder(CodecType::JPEG, format, jpeg),
                        PeerDecoder("mjpeg", 1, 0, jpeg));
}
