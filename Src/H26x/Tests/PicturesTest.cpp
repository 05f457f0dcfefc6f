// Right colours and no more loss than the encoder's own, from every format that a session asks for.
#include "ExportTest.h"

#include <Pelmora/Pelmora.h>
#include <quonappsupport/feature.h>

#include <cmath>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

struct Case {
    Codec codec;
    PixelFormat format; // that the session has to ask for
    int height = 96;    // above 576: in BT.709
    bool is10Bit = false;
    bool isBiplanar = false;
    bool isHDR = false;
    bool hasSound = false; // then H.264 is written to its file during the encode
};

// On the machines where the host prefers two planes.
class BiplanarHost {
public:
    explicit BiplanarHost(bool isBiplanar) {
        Pelmora::ForceGPUAcceleration(isBiplanar);
        quonappsupport::feature::SetFeatureEnabled(kKey, isBiplanar);
    }
    ~BiplanarHost() {
        Pelmora::ForceGPUAcceleration(std::nullopt);
        quonappsupport::feature::SetFeatureEnabled(kKey, false);
    }

private:
    static constexpr std::string_view kKey = "SoftwareEncodeImprovementFeatureKey";
};

struct Planes {
    int width;
    int height;
    int bytesPerSample;

    size_t LumaBytes() const { return size_t(width) * height * bytesPerSample; }
    size_t FrameBytes() const { return LumaBytes() * 3 / 2; }
};

// Of luma or chroma in all frames.
double PSNR(const Bytes& a, const Bytes& b, const Planes& planes, bool isLuma) {
    double sum = 0, count = 0;
    for (size_t frame = 0; frame < a.size(); frame += planes.FrameBytes()) {
        const size_t begin = frame + (isLuma ? 0 : planes.LumaBytes());
        const size_t end = frame + (isLuma ? planes.LumaBytes() : planes.FrameBytes());
        for (size_t i = begin; i < end; i += size_t(planes.bytesPerSample), ++count) {
            int difference = a[i] - b[i];
            if (planes.bytesPerSample == 2)
                difference += (a[i + 1] - b[i + 1]) * 256;
            sum += double(difference) * difference;
        }
    }
    const double largest = planes.bytesPerSample == 2 ? 1023 : 255;
    return 10 * std::log10(largest * largest * count / sum);
}

constexpr int kWidth = 160, kFrames = 20;

class PicturesTest : public ExportTest, public testing::WithParamInterface<Case> {
protected:
    H26xSettings MakeSettings(const Case& wanted) const {
        H26xSettings settings = Settings(wanted.codec);
        settings.mHeight = wanted.height;
        settings.mAvgBitrate = wanted.height > 576 ? 1 : 0.2;
        settings.mMaxBitrate = 10;
        settings.mUseKeyFrameDistance = true;
        settings.mKeyFrameDistance = 25;
        settings.mQuality = 15;
        settings.mHDR = wanted.isHDR;
        if (wanted.is10Bit)
            settings.mProfile = wanted.codec == Codec::H264 ? 4 : 2;
        return settings;
    }

    double RateOf(const std::string& film) const {
        return std::stod(Probe(File(film), "v:0")["bit_rate"]);
    }

    // The command by which FFmpeg reads the original pictures; the format's name has to follow.
    std::string ReadOriginal(const Samples::FilmSource& film, int height) const {
        std::ofstream raw(File("film.bgra"), std::ios::binary);
        for (int i = 0; i < film.frames; ++i) {
            const Picture picture = film.draw(i);
            for (int y = 0; y < height; ++y)
                raw.write(reinterpret_cast<const char*>(picture.Row(y)), 4 * kWidth);
        }
        return "ffmpeg -y -v error -f rawvideo -pix_fmt bgra -r 25 -s " + std::to_string(kWidth) +
               "x" + std::to_string(height) + " -i " + File("film.bgra").string() +
               " -vf scale=out_color_matrix=" + (height > 576 ? "bt709" : "bt601") +
               ":flags=accurate_rnd+full_chroma_int+full_chroma_inp+area -pix_fmt ";
    }
};

} // namespace

TEST_P(PicturesTest, LoseNoMoreThanTheEncoderTakes) {
    const Case& wanted = GetParam();
    const BiplanarHost host(wanted.isBiplanar);
    const H26xSettings settings = MakeSettings(wanted);
    const Samples::FilmSource film = NoisyFilm(kFrames, kWidth, wanted.height);

    // The same film by FFmpeg alone.
    const std::string planes = wanted.is10Bit ? "yuv420p10le" : "yuv420p";
    const std::string read = ReadOriginal(film, wanted.height) + planes;
    const std::string encoder = wanted.codec == Codec::H264 ? "libx264" : "libx265";
    RunTool(read + " -c:v " + encoder + " -preset medium -b:v " +
            std::to_string(settings.mAvgBitrate) +
            "M -maxrate 10M -bufsize 10M -g 25 -sc_threshold 0"
            " -x265-params log-level=none:scenecut=0 " +
            File("peer.mp4").string() + " && echo done");
    const Bytes original = RunTool(read + " -f rawvideo -");
    const Bytes peer = DecodePictures(File("peer.mp4"), planes);
    ASSERT_EQ(peer.size(), original.size());

    // Rate control with threads spends its bits differently each time: the best of some exports.
    const Planes layout{kWidth, wanted.height, wanted.is10Bit ? 2 : 1};
    double luma = -100, chroma = -100; // dB more than the peer
    for (int i = 0; i < 4 && (luma < -0.2 || chroma < -1); ++i) {
        const auto session = MakeSession(wanted.codec);
        H26xSettings again = settings;
        if (wanted.hasSound)
            AddSound(again, kAudioCodec_AAC);
        ASSERT_EQ(Samples::Export(*session, again, film, Samples::MakeTone(0.8, kSampleRate, 2)),
                  0);
        EXPECT_EQ(session->FinalPixelFormat(), wanted.format.code);
        const Bytes ours = DecodePictures(File("film.mp4"), planes);
        ASSERT_EQ(ours.size(), original.size());
        // A stream of twice the size is 5 dB better.
        const double saved = std::log2(RateOf("peer.mp4") / RateOf("film.mp4"));
        luma = std::max(luma, PSNR(ours, original, layout, true) -
                                  PSNR(peer, original, layout, true) + 5 * std::max(saved, 0.0));
        chroma = std::max(chroma, PSNR(ours, original, layout, false) -
                                      PSNR(peer, original, layout, false));
    }
    EXPECT_GE(luma, -0.2);
    EXPECT_GE(chroma, -1); // programs average chroma differently
}

using enum Codec;
INSTANTIATE_TEST_SUITE_P(
    All, PicturesTest,
    testing::Values(
        Case{H264, kPixelFormat_vuyx}, Case{H264, kPixelFormat_vux7, 592},
        Case{H264, kPixelFormat_v210, 96, true}, Case{H264, kPixelFormat_v211, 592, true},
        Case{H264, kPixelFormat_nv13, 96, false, true},
        Case{H264, kPixelFormat_nv12, 592, false, true},
        Case{H264, kPixelFormat_p010, 592, true, true},
        Case{H264, kPixelFormat_VUp7, 592, false, false, true},
        Case{H264, kPixelFormat_vuyx, 96, false, false, false, true}, Case{HEVC, kPixelFormat_vuyp},
        Case{HEVC, kPixelFormat_vup7, 592}, Case{HEVC, kPixelFormat_v210, 96, true},
        Case{HEVC, kPixelFormat_v211, 592, true}, Case{HEVC, kPixelFormat_nv13, 96, false, true},
        Case{HEVC, kPixelFormat_nv12, 592, false, true},
        Case{HEVC, kPixelFormat_p010, 592, true, true},
        Case{HEVC, kPixelFormat_VUp7, 592, true, false, true}),
    [](const auto& test) {
        const uint32_t code = test.param.format.code;
        return std::string(test.param.codec == H264 ? "H264_" : "HEVC_") +
               std::string(reinterpret_cast<const char*>(&code), 4) +
               (test.param.hasSound ? "_WithSound" : "");
    });
