// Colours and fields of exported films, whoever encodes them, whatever frames the host has and
// whichever container they go into.
#include "EncodeTools.h"
#include "HardwareEncoders.h"
#include "Wendrix/H264Codec.h"
#include "Wendrix/HEVCCodec.h"

#include <Hessar/AudioEncoder.h>
#include <MainConceptSDK/HEVCEncoder.h>
#include <quonappsupport/feature.h>
#include <quoncore/filesupport.h>
#include <Samples/Exporting.h>

#include <array>
#include <optional>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

constexpr int kWidth = 320, kFrames = 3;

struct Road {
    const char* name;
    std::optional<CodecVendor> vendor{}; // none: software
    bool isBiplanar = false;             // software gets two planes
};
constexpr Road kSoftware{"software"}, kBiplanarSoftware{"software, two planes", {}, true},
    kNVIDIA{"NVIDIA", CodecVendor::NVIDIA}, kAMD{"AMD", CodecVendor::AMD},
    kIntel{"Intel", CodecVendor::Intel};
constexpr Road kRoads[] = {kSoftware, kBiplanarSoftware, kNVIDIA, kAMD, kIntel};

// As each codec's sessions number them; no two are the same.
enum Profile : int32_t { HEVCMain = 1, HEVCMain10 = 2, H264High = 3, H264High10 = 4 };

bool IsH264(int32_t profile) {
    return profile >= H264High;
}

struct Size {
    int height;
    int framesPerSecond;
};
constexpr Size k525Lines{480, 30}, k625Lines{576, 25}, kHD{720, 25};

struct Container {
    const char* name;
    MuxType muxType;
    MuxSubType subType = MuxSubType::Standard;
    BurnType burnType = BurnType::None;
    bool hasSound = false;
    const char* file = "film.mp4"; // with the pictures
};
constexpr Container kContainers[] = {
    {"MP4 with sound", MuxType::MP4, {}, {}, true}, // software writes it during the encode
    {"iPod", MuxType::MP4, MuxSubType::IPOD},
    {"PSP", MuxType::MP4, MuxSubType::PSP, {}, true},
    {"3GPP", MuxType::ThreeGPP},
    {"Blu-ray", MuxType::Transport, {}, BurnType::BluRay, true},
    {"AVCHD", MuxType::Transport, {}, BurnType::AVCHD, true},
    {"bare stream", MuxType::None, {}, {}, false, "film.m4v"},
};

using RGB = std::array<int, 3>;
constexpr std::array<RGB, 5> kChart = {
    {{200, 40, 40}, {40, 180, 60}, {50, 60, 210}, {190, 180, 50}, {120, 120, 120}}};
constexpr RGB kFields[] = {{190, 120, 40}, {60, 90, 220}}; // the upper one first

template<typename ColorAt>
Samples::Picture Draw(int height, const ColorAt& colorAt) {
    Samples::Picture picture(kPixelFormat_bgra, kWidth, height, 0xFF);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < kWidth; ++x)
            for (int channel = 0; channel < 3; ++channel)
                picture.Row(y)[4 * x + 2 - channel] = uint8_t(colorAt(x, y)[size_t(channel)]);
    return picture;
}

Samples::Picture DrawChart(int height) {
    return Draw(height, [](int x, int) { return kChart[size_t(x) * kChart.size() / kWidth]; });
}

// U and V with 8 bits.
std::array<double, 2> ChromaOf(const RGB& color, YCbCrMatrix matrix) {
    const bool isBT709 = matrix == YCbCrMatrix::BT709;
    const double red = isBT709 ? 0.2126 : 0.299, blue = isBT709 ? 0.0722 : 0.114;
    const double luma = red * color[0] + (1 - red - blue) * color[1] + blue * color[2];
    return {128 + 112.0 / 255 * (color[2] - luma) / (1 - blue),
            128 + 112.0 / 255 * (color[0] - luma) / (1 - red)};
}

class ExportedPictures : public HardwareEncoders {
protected:
    ExportedPictures() { MainConceptSDK::InstallHEVCModule(); }
    ~ExportedPictures() override { PreferTwoPlanes(false); }

    H26xSettings Settings(const Size& size, Profile profile) const {
        return {.mFrameRate = FrameRate(kTicksPerSecond / size.framesPerSecond),
                .mWidth = kWidth,
                .mHeight = size.height,
                .mProfile = profile,
                .mLevel = 41,
                .mBitrateMode = 2,
                .mAvgBitrate = 8,
                .mMaxBitrate = 12,
                .mMPEG2MuxValue = 20000,
                .mOutputPath = mFile.u16string(),
                .mSEIColorCodes = {9, 16, 9}}; // count only with mHostColorCodes
    }

    // Nobody but the road's encoder may take it.
    static std::shared_ptr<H26xCodec> Begin(const Road& road, H26xSettings settings) {
        AllowExportsBy(road.vendor);
        PreferTwoPlanes(road.isBiplanar);
        settings.mHWEncodeWanted = road.vendor.has_value();
        settings.mSoftwareEncodeAllowed = !settings.mHWEncodeWanted;
        std::shared_ptr<H26xCodec> session = std::make_shared<HEVCCodec>();
        if (IsH264(settings.mProfile))
            session = std::make_shared<H264Codec>();
        EXPECT_TRUE(session->Init(settings));
        EXPECT_EQ(session->StartVideoPass(0), 0);
        return session;
    }

    // One picture again and again, in the format that the session asks for or in another one.
    // Answers the former.
    static PixelFormat Export(const Road& road, const H26xSettings& settings,
                              const Samples::Picture& picture,
                              std::optional<PixelFormat> format = {}) {
        const auto session = Begin(road, settings);
        const auto wanted = Pelmora::SDKToMorlundPixelFormat(session->FinalPixelFormat());
        const Samples::Picture frame = picture.ConvertedTo(format.value_or(wanted));
        const std::vector<float> silence(2 * settings.mAudioSamplesPerBuffer);
        for (int i = 0; i < kFrames; ++i) {
            EXPECT_EQ(Samples::PushFrame(*session, frame), 0);
            EXPECT_EQ(session->PushAudioBuffer(reinterpret_cast<const char*>(silence.data()),
                                               silence.size() * sizeof(float)),
                      0);
        }
        EXPECT_EQ(session->Finish(0), 0);
        return wanted;
    }

    // As a player shows the last picture.
    static void ExpectChart(const std::string& file, int height) {
        const Bytes shown = RunTool("ffmpeg -v error -i " + file +
                                    " -map 0:v -vf scale=flags=accurate_rnd+full_chroma_int"
                                    " -pix_fmt rgb24 -f rawvideo -");
        ASSERT_EQ(shown.size(), size_t(kFrames) * kWidth * size_t(height) * 3);
        const uint8_t* const row = shown.data() + shown.size() - size_t(height) / 2 * kWidth * 3;
        for (size_t patch = 0; patch < kChart.size(); ++patch)
            for (size_t channel = 0; channel < 3; ++channel)
                EXPECT_NEAR(row[(2 * patch + 1) * kWidth / kChart.size() / 2 * 3 + channel],
                            kChart[patch][channel], 3)
                    << "patch " << patch << ", channel " << channel;
    }

    // Chroma rows belong to the fields by turns.
    void ExpectFields(int height, YCbCrMatrix matrix) const {
        const Bytes film = EncodeTools::Decode(mFile, false);
        const size_t luma = size_t(kWidth) * size_t(height);
        ASSERT_EQ(film.size(), kFrames * luma * 3 / 2);
        for (size_t row = 0; row < size_t(height) / 2; ++row)
            for (size_t channel = 0; channel < 2; ++channel)
                ASSERT_NEAR(film[luma + row * kWidth + kWidth / 2 + channel],
                            ChromaOf(kFields[row % 2], matrix)[channel], 3)
                    << "row " << row << ", channel " << channel;
    }

    // The file names the colours of its frames, and players show the right ones.
    void ExpectColors(const Road& road, Profile profile, const Size& size,
                      const Container& container = {"MP4", MuxType::MP4}) const {
        SCOPED_TRACE(testing::Message() << road.name << ", profile " << profile << ", "
                                        << size.height << " lines, " << container.name);
        H26xSettings settings = Settings(size, profile);
        settings.mMuxType = container.muxType;
        settings.mMuxSubType = container.subType;
        settings.mBurnType = container.burnType;
        if (container.hasSound) {
            settings.mEncodeAudio = true;
            settings.mAudioEncoder = Hessar::CreateAudioEncoder({});
            settings.mAudioSamplesPerBuffer = uint64_t(48000 / size.framesPerSecond);
        }
        const PixelFormat frames = Export(road, settings, DrawChart(size.height));
        const std::string file = mFile.parent_path() / container.file;
        ExpectChart(file, size.height);

        const bool isBT709 = frames.Matrix() == YCbCrMatrix::BT709;
        const bool is625Lines = !isBT709 && size.height == k625Lines.height;
        const std::string system = isBT709 ? "bt709" : is625Lines ? "bt470bg" : "smpte170m";
        auto colors = EncodeTools::Probe(file, "color_space,color_primaries,color_transfer");
        EXPECT_EQ(colors["color_primaries"], system);
        EXPECT_EQ(colors["color_transfer"], is625Lines && !IsH264(profile) ? "smpte170m" : system);
        // BT.601's matrix has two names, of which cards may know one.
        if (is625Lines && road.vendor && colors["color_space"] == "smpte170m")
            return;
        EXPECT_EQ(colors["color_space"], system);
    }

    const std::filesystem::path mFile =
        quoncore::filesupport::Dir::TempDir().FullPath() / "film.mp4";

private:
    static void PreferTwoPlanes(bool isPreferred) {
        quonappsupport::feature::SetFeatureEnabled("SoftwareEncodeImprovementFeatureKey",
                                                   isPreferred);
    }
};

} // namespace

TEST_F(ExportedPictures, HaveTheColorsThatTheFileNames) {
    for (const Profile profile : {H264High, H264High10, HEVCMain, HEVCMain10})
        for (const Road& road : kRoads)
            for (const Size& size : {k525Lines, k625Lines, kHD})
                if (profile != H264High10 || !road.vendor) // not every card codes it
                    ExpectColors(road, profile, size);
}

TEST_F(ExportedPictures, HaveTheirColorsInEveryContainer) {
    for (const Container& container : kContainers)
        for (const Profile profile : {H264High, HEVCMain})
            for (const Road& road : {kSoftware, kNVIDIA, kAMD, kIntel})
                for (const Size& size : {k625Lines, kHD})
                    ExpectColors(road, profile, size, container);
}

// Only Intel's encoders take pixel buffers: these tell their format.
TEST_F(ExportedPictures, HaveTheColorsOfFramesInOtherFormats) {
    for (const Profile profile : {H264High, HEVCMain, HEVCMain10})
        for (const Size& size : {k625Lines, kHD})
            for (const PixelFormat& format :
                 {kPixelFormat_bgra, kPixelFormat_vuyx, kPixelFormat_vux7, kPixelFormat_v211,
                  kPixelFormat_VUp7, kPixelFormat_nv13, kPixelFormat_nv12, kPixelFormat_nv10,
                  kPixelFormat_PO10}) {
                SCOPED_TRACE(testing::Message()
                             << format << ", profile " << profile << ", " << size.height);
                Export(kIntel, Settings(size, profile), DrawChart(size.height), format);
                ExpectChart(mFile, size.height);
            }
}

// The host says what its Y'CbCr frames are in; those in RGB are converted where that is possible.
TEST_F(ExportedPictures, HaveTheColorsThatTheHostNames) {
    H26xSettings settings = Settings(kHD, HEVCMain10);
    settings.mHostColorCodes = true;
    EXPECT_EQ(Samples::PushFrame(*Begin(kIntel, settings), DrawChart(kHD.height)),
              kExport_EncodeError);
    for (const Profile profile : {H264High, HEVCMain, HEVCMain10})
        for (const Size& size : {k525Lines, kHD})
            for (const int32_t code : {1, 6}) { // BT.709 and BT.601, whatever the size
                SCOPED_TRACE(testing::Message()
                             << "profile " << profile << ", " << size.height << ", code " << code);
                settings = Settings(size, profile);
                settings.mHostColorCodes = true;
                settings.mSEIColorCodes = {code, code, code};
                Export(kIntel, settings, DrawChart(size.height), kPixelFormat_bgra);
                ExpectChart(mFile, size.height);
            }
}

// NVIDIA's encoder writes no fields.
TEST_F(ExportedPictures, KeepTheColorsOfEachField) {
    struct Case {
        const Road& road;
        Profile profile;
        PixelFormat small, large; // that the session asks for
        std::optional<PixelFormat> pushed{};
    };
    const Case cases[] = {
        {kSoftware, H264High, kPixelFormat_vuyx, kPixelFormat_vux7},
        {kSoftware, H264High10, kPixelFormat_v210, kPixelFormat_v211},
        {kBiplanarSoftware, H264High, kPixelFormat_nvi3, kPixelFormat_nvi2},
        {kBiplanarSoftware, H264High10, kPixelFormat_p0i0, kPixelFormat_p0i0},
        {kAMD, H264High, kPixelFormat_nvi3, kPixelFormat_nvi2},
        {kIntel, H264High, kPixelFormat_nvi3, kPixelFormat_nvi2},
        {kIntel, H264High, kPixelFormat_nvi3, kPixelFormat_nvi2, kPixelFormat_vuyx},
    };
    for (const auto& [road, profile, small, large, pushed] : cases)
        for (const Size& size : {k625Lines, kHD}) {
            SCOPED_TRACE(testing::Message()
                         << road.name << ", profile " << profile << ", " << size.height);
            H26xSettings settings = Settings(size, profile);
            settings.mFieldType = 1;
            const PixelFormat frames =
                Export(road, settings, Draw(size.height, [](int, int y) { return kFields[y % 2]; }),
                       pushed);
            EXPECT_EQ(frames, size.height == kHD.height ? large : small);
            EXPECT_EQ(EncodeTools::ProbeFrames(mFile, "interlaced_frame"),
                      std::vector<std::string>(kFrames, "1"));
            ExpectFields(size.height, frames.Matrix());
        }
}

// Whatever field order the host names.
TEST_F(ExportedPictures, OfFilmAndInHEVCAreProgressive) {
    constexpr int64_t k24 = kTicksPerSecond / 24, k23976 = kTicksPerSecond * 1001 / 24000,
                      k25 = kTicksPerSecond / 25;
    for (const auto& [profile, duration] :
         {std::pair(H264High, k24), {H264High, k23976}, {HEVCMain, k24}, {HEVCMain, k25}})
        for (const Road& road : kRoads) {
            SCOPED_TRACE(testing::Message()
                         << road.name << ", profile " << profile << ", ticks " << duration);
            H26xSettings settings = Settings(kHD, profile);
            settings.mFrameRate = FrameRate(duration);
            settings.mFieldType = 1;
            Export(road, settings, DrawChart(kHD.height));
            EXPECT_EQ(EncodeTools::ProbeFrames(mFile, "interlaced_frame"),
                      std::vector<std::string>(kFrames, "0"));
        }
}
