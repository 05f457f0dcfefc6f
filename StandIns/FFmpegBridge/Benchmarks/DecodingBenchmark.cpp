// What the bridge costs: an HD film of 15 Mbit/s through both its decoders, beside libavcodec alone
// with the same threads.
#include "FFmpegBridge/DecodingOrder.h"

#include "SpeedRatio.h"

#include <TestFilms/VideoSamples.h>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <cstring>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

constexpr int kPictures = 24;

// As small as a program can be that wants the pictures.
class Peer {
public:
    // Copies the film into packets beforehand, so that Decode spends its time on decoding alone.
    // The thread settings must be in place before avcodec_open2, which sets up the threads.
    Peer(const char* codecName, const VideoSamples& film, int threads) {
        const AVCodec* const codec = avcodec_find_decoder_by_name(codecName);
        mContext = avcodec_alloc_context3(codec);
        mContext->thread_count = threads;
        mContext->thread_type =
            codec->id == AV_CODEC_ID_HEVC ? FF_THREAD_FRAME : FF_THREAD_SLICE; // as the bridge
        avcodec_open2(mContext, codec, nullptr);
        for (const VideoSample& sample : film.samples) {
            mPackets.push_back(av_packet_alloc());
            // Allocates the payload with the padding that libavcodec requires behind the data,
            // which the film's own vectors need not have.
            av_new_packet(mPackets.back(), int(sample.data.size()));
            std::memcpy(mPackets.back()->data, sample.data.data(), sample.data.size());
        }
    }
    ~Peer() {
        for (AVPacket* packet : mPackets)
            av_packet_free(&packet);
        av_frame_free(&mFrame);
        avcodec_free_context(&mContext);
    }

    // One pass over the whole film, repeatable on the same context. Pictures are taken after each
    // packet, so that the decoder has room for the next.
    void Decode() {
        for (const AVPacket* const packet : mPackets) {
            avcodec_send_packet(mContext, packet);
            Receive();
        }
        // A null packet starts draining: the pictures still held for reordering or by frame
        // threads come out.
        avcodec_send_packet(mContext, nullptr);
        Receive();
        // A drained decoder takes no packets until it is flushed, so without this the next pass
        // would decode nothing.
        avcodec_flush_buffers(mContext);
    }

private:
    void Receive() {
        // Ends on any negative result, be it a wish for more input or the end of the stream. Each
        // call releases the frame's former picture, so one frame serves the whole film.
        while (avcodec_receive_frame(mContext, mFrame) >= 0)
            KeepMemory(mFrame->data[0]);
    }

    AVCodecContext* mContext;
    AVFrame* mFrame = av_frame_alloc();
    std::vector<AVPacket*> mPackets;
};

// Compares the bridge with the peer on one film: first pictures in display order, where that
// applies, then in decoding order. Decoders and film are made outside the timed functions, so
// opening and encoding are not measured.
void Measure(VideoCodec codec, int bits, int threads) {
    VideoSettings settings{.codec = codec, .width = 1920, .height = 1080, .bits = bits};
    settings.speed = EncoderSpeed::Veryfast;
    settings.rateControl = RateControl::ConstantRate;
    settings.bitRate = 15'000'000;
    // Slice threads share out the slices of a picture, so four slices can occupy the four threads
    // of the larger run.
    settings.slices = 4;
    const VideoSamples film = MakeVideoSamples(settings, kPictures, {}, 4);
    const char* const codecName = CodecName(codec);
    Peer peer(codecName, film, threads);

    const std::string name = std::string(codecName) + " " + std::to_string(bits) +
                             " bits, threads " + std::to_string(threads);
    // H.264 is thus measured here with 1 and 4 threads, HEVC only with 1.
    if (codec == VideoCodec::H264 || threads == 1) { // HEVC takes no more
        const auto decoder = Decoder::Open({.codec = codecName, .threads = threads});
        PrintSpeedRatio((name + ", display order").c_str(),
                        [&] {
                            for (const VideoSample& sample : film.samples) {
                                decoder->Send(sample.data);
                                while (const auto picture = decoder->Receive())
                                    KeepMemory(picture->view.planes[0]);
                            }
                            // Pictures held back for reordering appear only after the drain, hence
                            // the second loop.
                            decoder->Drain();
                            while (const auto picture = decoder->Receive())
                                KeepMemory(picture->view.planes[0]);
                        },
                        [&] { peer.Decode(); });
    }

    const auto inOrder = DecodingOrder::Open({.codec = codecName, .threads = threads}, threads);
    // The spans only point into the film, which must outlive them.
    std::vector<std::span<const uint8_t>> samples;
    for (const VideoSample& sample : film.samples)
        samples.emplace_back(sample.data);
    PrintSpeedRatio(
        (name + ", decoding order").c_str(),
        [&] {
            // Each call gets one sample and a view of all that follow it. For samples a, b, c that
            // is a with b and c, then b with c, then c with nothing.
            for (std::span<const std::span<const uint8_t>> rest = samples; !rest.empty();
                 rest = rest.subspan(1))
                KeepMemory(inOrder->Decode(rest[0], 0, rest.subspan(1)).picture.view.planes[0]);
            inOrder->Flush();
        },
        [&] { peer.Decode(); });
}

} // namespace

int main() {
    PrintSpeedHeader("bridge", "libavcodec");
    for (const int threads : {1, 4}) {
        Measure(VideoCodec::H264, 8, threads);
        Measure(VideoCodec::HEVC, 10, threads);
    }
}
