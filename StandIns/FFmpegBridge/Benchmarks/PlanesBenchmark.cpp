// Layouts and colours of an HD picture, beside FFmpeg's scaler with the same work. It writes no
// v210 and no Y210: UYVY stands there. Nor does it read VUYA: there it gets three planes.
#include "FFmpegBridge/Planes.h"
#include "FFmpegBridge/Scaler.h"

#include "SpeedRatio.h"

extern "C" {
#include <libavutil/frame.h>
#include <libswscale/swscale.h>
}

#include <vector>

using namespace FFmpegBridge;

namespace {

constexpr int kWidth = 1920, kHeight = 1080;

// One conversion and its counterpart in swscale. The divisor applies to each side, so 2 leaves a
// quarter of the pixels.
struct Work {
    const char* name;
    PictureFormat from;
    AVPixelFormat peerFrom;
    PictureFormat to;
    AVPixelFormat peerTo;
    int divisor = 1;
};

constexpr PictureFormat k420Deep = PlanarYCbCr(ChromaSampling::Quarter420, 10);
constexpr PictureFormat k422 = PlanarYCbCr(ChromaSampling::Half422, 8);
constexpr PictureFormat kVUYA{SampleOrder::VUYA, ChromaSampling::Full444, 8, false, true};
constexpr PictureFormat k422Deep = PlanarYCbCr(ChromaSampling::Half422, 10);

// Measured and printed in this order. A new row has to name the formats for both sides, and its
// divisor should leave whole, even sizes for formats with shared chroma: 2 gives 960 by 540.
const Work kWork[] = {
    {"4:2:0 to NV12", kI420, AV_PIX_FMT_YUV420P, kNV12, AV_PIX_FMT_NV12},
    {"4:2:0 10 bits to P010", k420Deep, AV_PIX_FMT_YUV420P10, kP010, AV_PIX_FMT_P010},
    {"4:2:0 to P010", kI420, AV_PIX_FMT_YUV420P, kP010, AV_PIX_FMT_P010},
    {"4:2:0 10 bits to NV12", k420Deep, AV_PIX_FMT_YUV420P10, kNV12, AV_PIX_FMT_NV12},
    {"NV12 to 4:2:0", kNV12, AV_PIX_FMT_NV12, kI420, AV_PIX_FMT_YUV420P},
    {"VUYA to NV12", kVUYA, AV_PIX_FMT_YUV444P, kNV12, AV_PIX_FMT_NV12},
    {"4:2:2 10 bits to P216", k422Deep, AV_PIX_FMT_YUV422P10, kP216, AV_PIX_FMT_P216},
    {"4:2:2 to UYVY", k422, AV_PIX_FMT_YUV422P, kUYVY, AV_PIX_FMT_UYVY422},
    {"UYVY to 4:2:2", kUYVY, AV_PIX_FMT_UYVY422, k422, AV_PIX_FMT_YUV422P},
    {"4:2:0 to UYVY", kI420, AV_PIX_FMT_YUV420P, kUYVY, AV_PIX_FMT_UYVY422},
    {"4:2:2 10 bits to v210", k422Deep, AV_PIX_FMT_YUV422P10, kV210, AV_PIX_FMT_UYVY422},
    {"4:2:2 10 bits to Y210", k422Deep, AV_PIX_FMT_YUV422P10, kY210, AV_PIX_FMT_UYVY422},
    {"4:2:0 to BGRA", kI420, AV_PIX_FMT_YUV420P, kBGRA, AV_PIX_FMT_BGRA},
    {"4:2:2 10 bits to BGRA", k422Deep, AV_PIX_FMT_YUV422P10, kBGRA, AV_PIX_FMT_BGRA},
    {"4:2:2 10 bits to 16-bit BGRA", k422Deep, AV_PIX_FMT_YUV422P10, kBGRA16, AV_PIX_FMT_BGRA64},
    {"BGRA to 4:2:2 10 bits", kBGRA, AV_PIX_FMT_BGRA, k422Deep, AV_PIX_FMT_YUV422P10},
    {"NV12 to half size", kNV12, AV_PIX_FMT_NV12, kNV12, AV_PIX_FMT_NV12, 2},
    {"4:2:2 10 bits to half-size v210", k422Deep, AV_PIX_FMT_YUV422P10, kV210, AV_PIX_FMT_UYVY422,
     2},
};

// The caller owns the frame and frees it with av_frame_free.
AVFrame* MakeFrame(AVPixelFormat format, int divisor) {
    AVFrame* const frame = av_frame_alloc();
    frame->format = format;
    frame->width = kWidth / divisor;
    frame->height = kHeight / divisor;
    // Derives planes and strides from the format and size set above, so it has to come after them;
    // 0 lets FFmpeg choose the alignment.
    av_frame_get_buffer(frame, 0);
    return frame;
}

void Measure(const Work& work) {
    const int width = kWidth / work.divisor, height = kHeight / work.divisor;
    // The source always has the full size and only the target shrinks. Each byte is 100, whatever
    // the format makes of it.
    std::vector<uint8_t> source(PictureBytes(work.from, kWidth, kHeight), 100);
    std::vector<uint8_t> target(PictureBytes(work.to, width, height));
    // Both layouts point into the vectors above, which must keep their size and outlive the
    // measurement.
    const PictureView from = LayOutPicture(work.from, kWidth, kHeight, source.data());
    const PictureTarget to = LayOutPicture(work.to, width, height, target.data());
    // The same coding serves source and target, so a row between two YCbCr formats changes no
    // colours; the BGRA rows convert by the BT.709 matrix.
    const YCbCrCoding coding{ColorMatrix::BT709};

    AVFrame *const peerSource = MakeFrame(work.peerFrom, 1), *const peerTarget = MakeFrame(
                                                                 work.peerTo, work.divisor);
    // Made before the timing starts, so swscale's preparation is not counted. Shrinking averages
    // areas; at equal size point sampling is enough, with accurate rounding asked for.
    SwsContext* const scaler = sws_getContext(
        kWidth, kHeight, work.peerFrom, width, height, work.peerTo,
        work.divisor > 1 ? SWS_AREA : SWS_POINT | SWS_ACCURATE_RND, nullptr, nullptr, nullptr);
    PrintSpeedRatio(
        work.name, [&] { ConvertPlanes(from, coding, to, coding); },
        [&] {
            // The whole picture goes in as one slice: it starts at row 0 and has all 1080 source
            // rows, even when the target is smaller.
            sws_scale(scaler, peerSource->data, peerSource->linesize, 0, kHeight, peerTarget->data,
                      peerTarget->linesize);
        });
    sws_freeContext(scaler);
    // The loop variable is a copy, so av_frame_free clears only that; the two pointers must not be
    // used afterwards.
    for (AVFrame* frame : {peerSource, peerTarget})
        av_frame_free(&frame);
}

} // namespace

int main() {
    // Keeps swscale's warnings from appearing between the printed results; errors still show.
    av_log_set_level(AV_LOG_ERROR);
    PrintSpeedHeader("planes", "swscale");
    for (const Work& work : kWork)
        Measure(work);
}
