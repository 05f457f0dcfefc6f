// Frames per second beside libavcodec's two ProRes encoders: the same picture, in memory, as 4:2:2
// HQ. Bytes per frame stand beside them, because an encoder that ignores its budget saves work.
#include "FilteredFrame.h"

#include "ProResEngine/ProResEncoder.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <chrono>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace {

// The tag of 422 HQ, to match the profile that the libavcodec encoders are given.
constexpr uint32_t kApch = 0x61706368;
constexpr uint32_t kV210 = 0x76323130;
constexpr double kSecondsPerTurn = 0.7;
constexpr int kTurns = 3;

struct Picture {
    int width, height;
    std::string filter;
};

// A turn is a run of EncodeFrame calls closed by Finish, after which EncodeFrame must be able to
// begin anew.
class Encoder {
public:
    virtual ~Encoder() = default;
    virtual size_t
    EncodeFrame() = 0;       // may answer with an earlier frame's size, or 0 before the first
    virtual void Finish() {} // returns when no thread works any more
};

class OurEncoder : public Encoder {
public:
    OurEncoder(const Picture& picture, int threads)
        : mSource(ReadFilteredFrame(picture.filter, "v210", "yuv422p10le")),
          mHandle(ProResEncoder::Create(threads, nullptr)) {
        // Taken from the data's size, so that the padding of v210 rows needs no formula here: 1920
        // pixels come to 5120 bytes.
        const size_t rowBytes = mSource.size() / size_t(picture.height);
        // Points into mSource, which therefore must not change its size any more.
        mFrame = {mSource.data(), int32_t(rowBytes), kV210, uint32_t(picture.width),
                  uint32_t(picture.height)};
        uint32_t capacity;
        ProResEncoder::GetFrameBufferSize(kApch, false, mFrame.width, mFrame.height, &capacity,
                                          nullptr);
        mOutput.resize(capacity);
    }
    ~OurEncoder() override { ProResEncoder::Destroy(mHandle); }

    size_t EncodeFrame() override {
        const ProResFrameSettings settings = {kApch, 0, false};
        int32_t written = 0;
        // The size is written to a local variable, so the frame is done when this returns. That is
        // why Finish needs no override here.
        ProResEncoder::EncodeFrame(mHandle, &settings, &mFrame, mOutput.data(),
                                   int32_t(mOutput.size()), &written, nullptr);
        return size_t(written);
    }

private:
    std::vector<uint8_t> mSource;
    std::vector<uint8_t> mOutput;
    ProResSourceFrame mFrame;
    ProResEncoderHandle* mHandle;
};

class LibavEncoder : public Encoder {
public:
    LibavEncoder(const char* name, const Picture& picture, int threads)
        : mCodec(avcodec_find_encoder_by_name(name)), mThreads(threads), mFrame(av_frame_alloc()),
          mPacket(av_packet_alloc()) {
        mFrame->width = picture.width;
        mFrame->height = picture.height;
        mFrame->format = AV_PIX_FMT_YUV422P10;
        av_frame_get_buffer(mFrame, 0);

        const std::vector<uint8_t> source =
            ReadFilteredFrame(picture.filter, "rawvideo", "yuv422p10le");
        const uint8_t* row = source.data();
        for (int plane = 0; plane < 3; ++plane) {
            // Samples take two bytes each. The chroma planes have half the width but the full
            // height: for 1920 pixels that is 3840 bytes of luma and 1920 of each chroma per row.
            const size_t rowBytes = size_t(picture.width) * (plane == 0 ? 2 : 1);
            // Row by row, because libavcodec may pad its rows while the source has none.
            for (int y = 0; y < picture.height; ++y, row += rowBytes)
                std::memcpy(mFrame->data[plane] + ptrdiff_t(y) * mFrame->linesize[plane], row,
                            rowBytes);
        }
    }
    ~LibavEncoder() override {
        av_packet_free(&mPacket);
        av_frame_free(&mFrame);
        avcodec_free_context(&mContext);
    }

    size_t EncodeFrame() override {
        // True at first and after each Finish, which frees the context.
        if (!mContext)
            Open();
        // The same picture goes in each time, but as a later frame.
        ++mFrame->pts;
        avcodec_send_frame(mContext, mFrame);
        // Takes at most one packet per frame sent, so with threads the answer lags behind by the
        // frames in progress.
        return ReceivePacket();
    }

    // The frames that its threads still have would slow down whoever is measured next.
    void Finish() override {
        // The null frame announces the end; then the packets still held come out until
        // ReceivePacket answers 0.
        avcodec_send_frame(mContext, nullptr);
        while (ReceivePacket() > 0)
            ;
        avcodec_free_context(&mContext); // after its end it takes no more frames
    }

private:
    void Open() {
        mContext = avcodec_alloc_context3(mCodec);
        mContext->width = mFrame->width;
        mContext->height = mFrame->height;
        mContext->pix_fmt = AV_PIX_FMT_YUV422P10;
        mContext->time_base = {1, 25};
        mContext->profile = FF_PROFILE_PRORES_HQ;
        mContext->thread_count = mThreads;
        avcodec_open2(mContext, mCodec, nullptr);
    }

    size_t ReceivePacket() {
        // Both "nothing yet" and "at the end" are negative codes and become 0.
        if (avcodec_receive_packet(mContext, mPacket) < 0)
            return 0;
        // Read before the unref, which resets the packet.
        const size_t size = size_t(mPacket->size);
        av_packet_unref(mPacket);
        return size;
    }

    const AVCodec* mCodec;
    int mThreads;
    AVCodecContext* mContext = nullptr;
    AVFrame* mFrame;
    AVPacket* mPacket;
};

// Sums over all turns, so Rate is total frames by total time and not a mean of the turns' rates.
struct Score {
    double frames = 0, seconds = 0, bytes = 0;
    double Rate() const { return frames / seconds; }
};

void TakeTurn(Encoder& encoder, Score& score) {
    using Clock = std::chrono::steady_clock;
    // Opening the libavcodec encoder falls into this loop too, as its first EncodeFrame does that.
    // So neither the setup nor the filling of the queue is timed.
    while (encoder.EncodeFrame() == 0) // fills the threads' queue
        ;
    const Clock::time_point start = Clock::now();
    double seconds;
    do {
        // With the queue full, each frame that goes in brings one out, so counting calls counts
        // finished frames.
        score.bytes += double(encoder.EncodeFrame());
        ++score.frames;
        // One reading of the clock both ends the loop and gives the time added below, so a frame
        // that overruns the limit is counted with its full time.
        seconds = std::chrono::duration<double>(Clock::now() - start).count();
    } while (seconds < kSecondsPerTurn);
    score.seconds += seconds;
    encoder.Finish();
}

void Compare(const char* name, const Picture& picture, int threads) {
    const std::unique_ptr<Encoder> encoders[] = {
        std::make_unique<OurEncoder>(picture, threads),
        std::make_unique<LibavEncoder>("prores_aw", picture, threads),
        std::make_unique<LibavEncoder>("prores_ks", picture, threads)};
    Score scores[3];
    // Alternates the encoders, so that changes in the machine's speed spread over all three.
    for (int turn = 0; turn < kTurns; ++turn)
        for (int i = 0; i < 3; ++i)
            TakeTurn(*encoders[i], scores[i]);

    std::printf("%-12s %d threads ", name, threads);
    for (const Score& score : scores)
        std::printf("%8.1f/s %5.0f KB ", score.Rate(), score.bytes / score.frames / 1000);
    // Rates, so above 1 ours is faster: 300/s against 150/s prints x 2.00.
    std::printf("  x %.2f  x %.2f\n", scores[0].Rate() / scores[1].Rate(),
                scores[0].Rate() / scores[2].Rate());
    std::fflush(stdout);
}

} // namespace

int main() {
    av_log_set_level(AV_LOG_ERROR);
    std::printf("%-23s %20s %18s %18s   faster than these\n", "", "ours", "prores_aw", "prores_ks");
    for (const int threads : {1, 8})
        for (const auto& [name, size, width, height] :
             {std::tuple{"1080p", "1920x1080", 1920, 1080}, {"UHD", "3840x2160", 3840, 2160}}) {
            const std::string clean = std::string("testsrc2=size=") + size;
            // The temporary string lives until Compare returns, so its pointer stays valid
            // throughout the call.
            Compare((std::string(name) + " clean").c_str(), {width, height, clean}, threads);
            Compare((std::string(name) + " noisy").c_str(),
                    {width, height, clean + ",noise=alls=12:allf=t"}, threads);
        }
}
