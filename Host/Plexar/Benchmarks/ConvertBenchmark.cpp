// Conversions of a picture of 1920 x 1080 on one thread, beside libswscale's.
#include "Plexar/Convert.h"

#include <SpeedRatio.h>

#include <array>
#include <memory>
#include <random>
#include <string>
#include <vector>

extern "C" {
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

using namespace quonmediatypes;

namespace {

// Both sizes are even, so halved chroma comes out whole: 960 x 540 samples in 4:2:0.
constexpr int kWidth = 1920;
constexpr int kHeight = 1080;

struct Pair {
    PixelFormat from, to;
    AVPixelFormat peerFrom, peerTo; // the nearest that libswscale has
};

// A row names one conversion twice, for us and for libswscale. Change both halves together, or the
// two speeds are no longer of comparable work.
const Pair kPairs[] = {
    {kPixelFormat_bgra, kPixelFormat_nv12, AV_PIX_FMT_BGRA, AV_PIX_FMT_NV12},
    {kPixelFormat_nv12, kPixelFormat_bgra, AV_PIX_FMT_NV12, AV_PIX_FMT_BGRA},
    {kPixelFormat_bgra, kPixelFormat_uyv7, AV_PIX_FMT_BGRA, AV_PIX_FMT_UYVY422},
    {kPixelFormat_uyv7, kPixelFormat_bgra, AV_PIX_FMT_UYVY422, AV_PIX_FMT_BGRA},
    {kPixelFormat_bgra, kPixelFormat_VUYA, AV_PIX_FMT_BGRA, AV_PIX_FMT_YUVA444P},
    {kPixelFormat_uyv7, kPixelFormat_nv12, AV_PIX_FMT_UYVY422, AV_PIX_FMT_NV12},
    {kPixelFormat_nv12, kPixelFormat_uyv7, AV_PIX_FMT_NV12, AV_PIX_FMT_UYVY422},
    {kPixelFormat_VUYA, kPixelFormat_nv12, AV_PIX_FMT_YUVA444P, AV_PIX_FMT_NV12},
    {kPixelFormat_v211, kPixelFormat_p010, AV_PIX_FMT_YUV422P10, AV_PIX_FMT_P010},
    {kPixelFormat_v211, kPixelFormat_nv12, AV_PIX_FMT_YUV422P10, AV_PIX_FMT_NV12},
    {kPixelFormat_v211, kPixelFormat_uyv7, AV_PIX_FMT_YUV422P10, AV_PIX_FMT_UYVY422},
    {kPixelFormat_v211, kPixelFormat_bgra, AV_PIX_FMT_YUV422P10, AV_PIX_FMT_BGRA},
    {kPixelFormat_p010, kPixelFormat_v211, AV_PIX_FMT_P010, AV_PIX_FMT_YUV422P10},
    {kPixelFormat_p010, kPixelFormat_bgra, AV_PIX_FMT_P010, AV_PIX_FMT_BGRA},
    {kPixelFormat_BGra, kPixelFormat_bgra, AV_PIX_FMT_GBRAPF32, AV_PIX_FMT_BGRA},
    {kPixelFormat_BGra, kPixelFormat_p010, AV_PIX_FMT_GBRAPF32, AV_PIX_FMT_P010},
    {kPixelFormat_BGra, kPixelFormat_v211, AV_PIX_FMT_GBRAPF32, AV_PIX_FMT_YUV422P10},
    {kPixelFormat_bgra, kPixelFormat_BGra, AV_PIX_FMT_BGRA, AV_PIX_FMT_GBRAPF32},
    {kPixelFormat_Argb, kPixelFormat_v211, AV_PIX_FMT_BGRA64, AV_PIX_FMT_YUV422P10},
    {kPixelFormat_y417, kPixelFormat_v211, AV_PIX_FMT_AYUV64, AV_PIX_FMT_YUV422P10},
};

// A source or target for libswscale. The addresses point into its own vectors, so a copy would
// still point at the original's memory; it is shared by pointer instead. Planes the format lacks
// stay null with a row length of 0.
struct PeerPicture {
    explicit PeerPicture(AVPixelFormat format) {
        const AVPixFmtDescriptor* description = av_pix_fmt_desc_get(format);
        for (int plane = 0; plane < av_pix_fmt_count_planes(format); ++plane) {
            // Enough for the widest pixels here, four samples of 16 bits: 1920 * 8 = 15360 bytes.
            // Narrower formats and chroma planes use only the start of a row.
            rowBytes[plane] = kWidth * 8;
            memory[plane].resize(size_t(rowBytes[plane]) * kHeight + 64);
            planes[plane] = memory[plane].data();
            // Floating-point noise would hold values that never occur.
            std::mt19937 random(5);
            // Bytes from 0 to 3 keep 10-bit samples in range: the largest is 0x0303, or 771 of
            // 1023. The fixed seed repeats the same noise in each run. Planes of floats stay zero.
            if (!(description->flags & AV_PIX_FMT_FLAG_FLOAT))
                for (uint8_t& byte : memory[plane])
                    byte = uint8_t(random() & 3);
        }
    }
    std::array<std::vector<uint8_t>, 4> memory;
    uint8_t* planes[4] = {};
    int rowBytes[4] = {};
};

BenchmarkWork ConvertWithPeer(const Pair& pair) {
    // Made outside the returned work, so setting up the context isn't timed. The work holds shares
    // of the context and of both pictures and keeps them alive.
    const std::shared_ptr<SwsContext> context(sws_getContext(kWidth, kHeight, pair.peerFrom, kWidth,
                                                             kHeight, pair.peerTo, SWS_BILINEAR,
                                                             nullptr, nullptr, nullptr),
                                              sws_freeContext);
    const auto from = std::make_shared<PeerPicture>(pair.peerFrom);
    const auto to = std::make_shared<PeerPicture>(pair.peerTo);
    return [=] {
        sws_scale(context.get(), from->planes, from->rowBytes, 0, kHeight, to->planes,
                  to->rowBytes);
    };
}

BenchmarkWork Convert(const Pair& pair) {
    // The buffers belong to the work itself, hence `mutable` for writing the target. Their
    // addresses are taken at each call, so they stay right if the work has been copied or moved.
    return [=, from = std::vector<uint8_t>(PixelFormatSize(pair.from, kWidth, kHeight)),
            to = std::vector<uint8_t>(PixelFormatSize(pair.to, kWidth, kHeight))]() mutable {
        Plexar_Convert(from.data(), UncompressedPixelFormatRowBytes(pair.from, kWidth),
                       Plexar_QUONPixelFormatToPlexarPixelFormat(pair.from), to.data(),
                       UncompressedPixelFormatRowBytes(pair.to, kWidth),
                       Plexar_QUONPixelFormatToPlexarPixelFormat(pair.to), kWidth, kHeight, 4);
    };
}

std::string Name(const PixelFormat& format) {
    // The four bytes of the code in memory order. The length is given because no zero follows
    // them.
    return {reinterpret_cast<const char*>(&format.code), 4};
}

} // namespace

int main() {
    PrintSpeedHeader("ours", "libswscale");
    // The joined name is a temporary that lives until the call returns, which is long enough for
    // c_str().
    for (const Pair& pair : kPairs)
        PrintSpeedRatio((Name(pair.from) + " to " + Name(pair.to)).c_str(), Convert(pair),
                        ConvertWithPeer(pair));
}
