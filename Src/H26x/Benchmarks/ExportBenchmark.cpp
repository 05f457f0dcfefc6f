// Whole exports beside libavcodec with the same encoder, settings and frames. It gets planes that
// it reads in place, and writes no file.
#include "Wendrix/H264Codec.h"
#include "Wendrix/HEVCCodec.h"

#include <FFmpegBridge/VideoEncoder.h>
#include <MainConceptSDK/HEVCEncoder.h>
#include <Pelmora/Pelmora.h>
#include <quonappsupport/feature.h>
#include <Samples/Exporting.h>
#include <Samples/MovingPicture.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>

#include <stdexcept>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

struct Row {
    const char* name;
    bool isHEVC;
    int width;
    int height;
    PixelFormat format; // of the host's frames

    int Frames() const { return height > 1080 ? 8 : 24; } // all of them are in memory
};

std::vector<Samples::Picture> DrawFrames(const Row& row, const PixelFormat& format) {
    std::vector<Samples::Picture> frames;
    for (int i = 0; i < row.Frames(); ++i)
        frames.push_back(Samples::DrawFrame(i, row.width, row.height).ConvertedTo(format));
    return frames;
}

H26xSettings MakeSettings(const Row& row) {
    const bool isHDR = row.format == kPixelFormat_VUp7;
    return {.mFrameRate = FrameRate(kTicksPerSecond / 25),
            .mWidth = row.width,
            .mHeight = row.height,
            .mProfile = row.isHEVC ? 2 : 3,
            .mLevel = 51,
            .mBitrateMode = 2,
            .mAvgBitrate = 20,
            .mMaxBitrate = 30,
            .mUseKeyFrameDistance = true,
            .mKeyFrameDistance = 25,
            .mOutputPath =
                (std::filesystem::temp_directory_path() / "wendrix-benchmark.mp4").u16string(),
            .mQuality = 15,
            .mRec2020 = isHDR,
            .mHDR = isHDR};
}

BenchmarkWork OurExport(const Row& row, const std::vector<Samples::Picture>& frames) {
    return [&row, &frames] {
        std::shared_ptr<H26xCodec> session = std::make_shared<H264Codec>();
        if (row.isHEVC)
            session = std::make_shared<HEVCCodec>();
        const H26xSettings settings = MakeSettings(row);
        if (Samples::Export(*session, settings,
                            {row.Frames(), [&](int i) { return frames[size_t(i)]; }}) != 0)
            throw std::runtime_error("the export failed");
        std::filesystem::remove(settings.mOutputPath);
    };
}

BenchmarkWork EncoderAlone(const Row& row, const std::vector<Samples::Picture>& frames) {
    using namespace FFmpegBridge;
    return [&row, &frames] {
        std::string reason;
        const auto encoder =
            VideoEncoder::Open({.codec = row.isHEVC ? VideoCodec::HEVC : VideoCodec::H264,
                                .width = row.width,
                                .height = row.height,
                                .bits = row.isHEVC ? 10 : 8,
                                .profile = row.isHEVC ? VideoProfile::Main10 : VideoProfile::High,
                                .level = 51,
                                .rateControl = RateControl::VariableRate,
                                .bitRate = 20000000,
                                .maximumRate = 30000000,
                                .bufferSize = row.isHEVC ? 40000000 : 30000000,
                                .keyDistance = 25},
                               reason);
        const auto drop = [](const EncodedPicture&) {};
        for (const Samples::Picture& frame : frames) {
            const PictureFormat format = row.isHEVC ? kP010 : kNV12;
            PictureView view;
            view.format = format;
            view.width = row.width;
            view.height = row.height;
            view.planes[0] = frame.Row(0);
            view.planes[1] = frame.Row(0) + ptrdiff_t(frame.RowStep()) * row.height;
            view.rowSteps = {frame.RowStep(), frame.RowStep()};
            if (!encoder || !encoder->Encode(view, drop))
                throw std::runtime_error("libavcodec failed");
        }
        encoder->Finish(drop);
    };
}

} // namespace

// An argument selects rows by name.
int main(int argc, char** argv) {
    MainConceptSDK::InstallHEVCModule();
    const Session::HostSession session;
    PrintSpeedHeader("ours", "libavcodec");
    for (const Row& row : {Row{"H.264 1080p, nv12", false, 1920, 1080, kPixelFormat_nv12},
                           {"H.264 1080p, vux7", false, 1920, 1080, kPixelFormat_vux7},
                           {"H.264 UHD, nv12", false, 3840, 2160, kPixelFormat_nv12},
                           {"H.264 UHD, vux7", false, 3840, 2160, kPixelFormat_vux7},
                           {"HEVC 1080p, HDR", true, 1920, 1080, kPixelFormat_VUp7},
                           {"HEVC UHD, HDR", true, 3840, 2160, kPixelFormat_VUp7}}) {
        if (argc > 1 && std::string_view(row.name).find(argv[1]) == std::string_view::npos)
            continue;
        const bool isBiplanar = row.format == kPixelFormat_nv12;
        Pelmora::ForceGPUAcceleration(isBiplanar);
        quonappsupport::feature::SetFeatureEnabled("SoftwareEncodeImprovementFeatureKey",
                                                   isBiplanar);
        const auto frames = DrawFrames(row, row.format);
        const auto planes = DrawFrames(row, row.isHEVC ? kPixelFormat_p010 : kPixelFormat_nv12);
        PrintSpeedRatio(row.name, OurExport(row, frames), EncoderAlone(row, planes));
    }
}
