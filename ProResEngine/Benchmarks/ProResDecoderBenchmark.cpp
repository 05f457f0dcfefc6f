// Times beside libavcodec's decoder, the same frames in memory. That one writes planes; ours writes
// the packed layouts that a host asks for.
#include "FilteredFrame.h"

#include "ProResEngine/ProResDecoder.h"

#include <SpeedRatio.h>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace {

// Threads of whole frames need some frames at a time. One thread gets one: the shorter a turn, the
// less of it other programs take.
int FramesPerCall(int threads) {
    // Eight threads get 32 frames, for instance. Both decoders and the division in Compare rely on
    // the same number.
    return threads == 1 ? 1 : 4 * threads;
}

constexpr uint32_t k2vuy = 0x32767579, kV210 = 0x76323130, kV216 = 0x76323136, kArgb8 = 32;

struct CodedPicture {
    uint32_t width, height;
    std::vector<uint8_t> frame;
};

CodedPicture MakeHqPicture(uint32_t width, uint32_t height, const std::string& filter) {
    // The filter is appended right behind the size, so it has to be empty or begin with a comma.
    const std::string source =
        "testsrc2=size=" + std::to_string(width) + "x" + std::to_string(height) + filter;
    return {width, height, ReadFilteredFrame(source, "prores_ks -profile:v 3", "yuv422p10le")};
}

// Keeps a reference to the picture, which has to outlive it. All frames of a call go into the same
// target, one after the other.
class OurDecoder {
public:
    OurDecoder(const CodedPicture& picture, uint32_t pixelFormat, int threads)
        : mPicture(picture), mFrameCount(FramesPerCall(threads)),
          mHandle(ProResDecoder::Create(threads, nullptr)) {
        constexpr size_t alignment = 64;
        // Four bytes per pixel are enough for each of the layouts measured: v216 and ARGB need
        // them all, 2vuy and v210 fewer. Rounding up also makes the total a multiple of 64, as
        // aligned_alloc demands. A width of 1920 gives 7680 bytes, which is one already.
        const size_t rowBytes = (picture.width * 4 + alignment - 1) / alignment * alignment;
        mPixels.reset(
            static_cast<uint8_t*>(std::aligned_alloc(alignment, rowBytes * picture.height)));
        mTarget = {.pixels = mPixels.get(),
                   .rowBytes = int32_t(rowBytes),
                   .width = picture.width,
                   .height = picture.height,
                   .output = {.pixelFormat = pixelFormat}};
    }

    void operator()() {
        const ProResDecoder::BufferChunk chunk = {mPicture.frame.data(), mPicture.frame.size(),
                                                  nullptr};
        // A decoder that fails early would look fast, so a failure ends the program instead of
        // being timed.
        for (int i = 0; i < mFrameCount; ++i)
            if (ProResDecoder::DecodeFrame(mHandle.get(), &chunk, &mTarget, nullptr) != 0)
                std::abort();
    }

private:
    // One deleter serves both pointers; the pointer's type picks the overload. Memory from
    // aligned_alloc goes back through free.
    struct Destroy {
        void operator()(ProResDecoderHandle* handle) const { ProResDecoder::Destroy(handle); }
        void operator()(uint8_t* pixels) const { std::free(pixels); }
    };
    const CodedPicture& mPicture;
    const int mFrameCount;
    std::unique_ptr<ProResDecoderHandle, Destroy> mHandle;
    std::unique_ptr<uint8_t, Destroy> mPixels;
    ProResDecoder::TargetPicture mTarget = {};
};

class LibavDecoder {
public:
    LibavDecoder(const CodedPicture& picture, int threads, int threadType)
        : mFrameCount(FramesPerCall(threads)),
          mContext(avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_PRORES))),
          mPacket(av_packet_alloc()), mFrame(av_frame_alloc()) {
        // No container supplies the tag here, so it is set by hand to that of 422 HQ, the profile
        // that MakeHqPicture encodes.
        mContext->codec_tag = MKTAG('a', 'p', 'c', 'h');
        // Threads are set up by avcodec_open2, so their number and type must be set before it.
        mContext->thread_count = threads;
        mContext->thread_type = threadType;
        avcodec_open2(mContext, nullptr, nullptr);
        // Allocates the padding that libavcodec wants behind the data as well. The same packet is
        // then sent for every frame.
        av_new_packet(mPacket, int(picture.frame.size()));
        std::copy(picture.frame.begin(), picture.frame.end(), mPacket->data);
    }
    ~LibavDecoder() {
        av_frame_free(&mFrame);
        av_packet_free(&mPacket);
        avcodec_free_context(&mContext);
    }
    LibavDecoder(const LibavDecoder&) = delete;
    LibavDecoder& operator=(const LibavDecoder&) = delete;

    // Decodes on its threads while the next packets go in, so several frames are timed at once.
    void operator()() {
        // A refused packet adds nothing to sent and is tried again once the finished frames are
        // fetched. When all are in, the null packet makes the decoder hand out what its threads
        // still hold; without it the last frames might never come.
        for (int sent = 0, received = 0; received < mFrameCount;) {
            if (sent < mFrameCount)
                sent += avcodec_send_packet(mContext, mPacket) == 0;
            else
                avcodec_send_packet(mContext, nullptr);
            while (avcodec_receive_frame(mContext, mFrame) == 0)
                ++received;
        }
        // After the null packet the decoder takes no more input until it is flushed, so the next
        // call depends on this.
        avcodec_flush_buffers(mContext);
    }

private:
    const int mFrameCount;
    AVCodecContext* mContext;
    AVPacket* mPacket;
    AVFrame* mFrame;
};

void Compare(const std::string& name, const CodedPicture& picture, uint32_t pixelFormat,
             int threads) {
    const int turnCount = threads == 1 ? 25 : 7;
    OurDecoder ours(picture, pixelFormat, threads);
    LibavDecoder slices(picture, threads, FF_THREAD_SLICE);
    LibavDecoder frames(picture, threads, FF_THREAD_FRAME);
    // By reference, as the decoders can't be copied and each is to keep its threads from turn to
    // turn.
    Turns all[] = {Turns(std::ref(ours)), Turns(std::ref(slices)), Turns(std::ref(frames))};
    // The decoders take turns, so that a slow spell of the machine falls on all three rather than
    // on one.
    for (int turn = 0; turn < turnCount; ++turn)
        for (Turns& turns : all)
            turns.Run();
    const double own = all[0].Microseconds() / FramesPerCall(threads);
    // Compares with whichever of libavcodec's two ways of threading is faster here. Above 1 ours
    // wins: 2000 us against 3000 us prints x 1.50.
    const double peer =
        std::min(all[1].Microseconds(), all[2].Microseconds()) / FramesPerCall(threads);
    std::printf("%-24s %d threads %11.0f us %11.0f us   x %.2f\n", name.c_str(), threads, own, peer,
                peer / own);
    std::fflush(stdout);
}

} // namespace

int main() {
    av_log_set_level(AV_LOG_ERROR);
    PrintSpeedHeader("ours", "libavcodec");
    constexpr char noise[] = ",noise=alls=12:allf=t";
    // Encoded once, outside the timing. They stay alive through all comparisons, which the
    // decoders' references need.
    const CodedPicture clean = MakeHqPicture(1920, 1080, "");
    const CodedPicture noisy = MakeHqPicture(1920, 1080, noise);
    const CodedPicture cleanUhd = MakeHqPicture(3840, 2160, "");
    const CodedPicture noisyUhd = MakeHqPicture(3840, 2160, noise);
    for (const int threads : {1, 8}) {
        Compare("1080p clean, v216", clean, kV216, threads);
        Compare("1080p noisy, v216", noisy, kV216, threads);
        Compare("UHD clean, v216", cleanUhd, kV216, threads);
        Compare("UHD noisy, v216", noisyUhd, kV216, threads);
        Compare("1080p clean, 2vuy", clean, k2vuy, threads);
        Compare("1080p clean, v210", clean, kV210, threads);
        Compare("1080p clean, ARGB", clean, kArgb8, threads);
    }
}
