/*
 * Sends films through the NVIDIA encoders of both generations and checks what lands in the file:
 * number and order of pictures, likeness, bit rate and header fields. An encode goes through
 * PutSettings, StartEncode, one push per picture and FinishEncode, in a helper or by hand where a
 * test steps in between. Tests that write several films to the shared path empty it before each.
 * Other tests check that bad settings, pictures and calls are refused and leave the encoder
 * usable; they take the shared refusals first, so that old ones don't count. The last test only
 * looks at the choice of a preset.
 */
#include "EncoderMachine.h"

#include <functional>

using namespace Wendrix;
using namespace Wendrix::NvidiaCodec;
using EncodeTools::kHeight;
using EncodeTools::kWidth;
using EncodeTools::MakeSettings;

namespace {

constexpr auto kEveryCodec = {HwAccCodecType::H264, HwAccCodecType::HEVC};

using NvidiaEncoder = EncoderMachine;
FOR_BOTH_GENERATIONS(NvidiaEncoder);

// The largest film that a test pushes: 96 pictures in 640 x 360.
Bytes DrawWithFFmpeg(const std::string& filters, bool is10Bit, int pictures) {
    // The filters are appended to the source, so they need a leading comma. A picture has 640 *
    // 360 * 3 / 2 = 345600 bytes in nv12 and twice that in p010le, which stores each sample in two
    // bytes.
    return RunTool("ffmpeg -v error -f lavfi -i testsrc2=size=640x360:rate=25" + filters +
                   " -frames:v " + std::to_string(pictures) + " -f rawvideo -pix_fmt " +
                   (is10Bit ? "p010le" : "nv12") + " -");
}

// Overwrites the size in the caller's settings. The first failure ends the pushing, yet
// FinishEncode is still called, so no session stays open; the earlier failure wins over what
// FinishEncode answers.
int32_t EncodeFilm(Encoder& encoder, const std::shared_ptr<EncodeSettings>& settings,
                   const Bytes& film, int pictures) {
    settings->mWidth = 640;
    settings->mHeight = 360;
    int32_t answer = encoder.PutSettings(settings);
    if (answer == 0)
        answer = encoder.StartEncode();
    // The step is the film's size divided by its pictures, so the film must hold exactly that
    // many: 33177600 bytes / 96 = 345600 for nv12.
    for (int i = 0; i < pictures && answer == 0; ++i)
        answer = encoder.PushSingleFrame(film.data() + film.size() / size_t(pictures) * size_t(i),
                                         0, 640, 360);
    const int32_t finish = encoder.FinishEncode();
    return answer ? answer : finish;
}

} // namespace

TEST_P(NvidiaEncoder, WritesEveryPictureInItsOrder) {
    for (const HwAccCodecType codec : kEveryCodec)
        for (const bool is10Bit : {false, true}) {
            const auto encoder = Make(codec);
            // 4 and 5 lie on both sides of the point where a push first has to wait for a finished
            // picture. 0 starts and ends a session without any push and must leave an empty file.
            for (const int pictures : {0, 1, 4, 5, 96}) {
                SCOPED_TRACE(testing::Message()
                             << "codec " << int(codec) << (is10Bit ? ", 10" : ", 8") << " bits, "
                             << pictures << " pictures");
                std::filesystem::resize_file(path, 0);
                const auto settings = MakeSettings(codec, path);
                // Ten bits are asked for through the profile, whose numbers differ by codec: 4 for
                // H.264, 1 for HEVC.
                if (is10Bit)
                    settings->mProfile = codec == HwAccCodecType::H264 ? 4 : 1;
                const int32_t answer = EncodeTools::Encode(*encoder, settings, pictures);
                EXPECT_TRUE(encoder->IsAvailable());
                // Only V13 takes H.264 in 10 bits. The older generation must refuse it, and the
                // same encoder goes on with the next count.
                if (codec == HwAccCodecType::H264 && is10Bit && !GetParam().sdk.isV13) {
                    EXPECT_EQ(answer, EncoderStatus::kFailed);
                    continue;
                }
                ASSERT_EQ(answer, 0);
                if (pictures > 0)
                    ExpectFilm(pictures, is10Bit);
                else
                    EXPECT_EQ(std::filesystem::file_size(path), 0u);
            }
        }
}

TEST_P(NvidiaEncoder, PicturesLookAsTheyWere) {
    constexpr int kPictures = 96;
    for (const bool is10Bit : {false, true}) {
        const Bytes film = DrawWithFFmpeg("", is10Bit, kPictures);
        for (const HwAccCodecType codec : kEveryCodec) {
            if (codec == HwAccCodecType::H264 && is10Bit && !GetParam().sdk.isV13)
                continue;
            std::filesystem::resize_file(path, 0);
            const auto settings = MakeSettings(codec, path);
            settings->mAvgBitrate = 2000;
            settings->mMaxBitrate = 4000;
            if (is10Bit)
                settings->mProfile = codec == HwAccCodecType::H264 ? 4 : 1;
            ASSERT_EQ(EncodeFilm(*Make(codec), settings, film, kPictures), 0);
            EXPECT_GE(EncodeTools::Likeness(film, EncodeTools::Decode(path, is10Bit), is10Bit), 50)
                << "codec " << int(codec) << (is10Bit ? ", 10 bits" : ", 8 bits");
        }
    }
}

TEST_P(NvidiaEncoder, KeepsTheBitRateOfANoisyFilm) {
    constexpr int kSeconds = 5, kPictures = kSeconds * 25;
    // The noise changes from picture to picture, so the film is hard to compress and the encoder
    // has to spend the whole rate. A simple film could stay below it.
    const Bytes film = DrawWithFFmpeg(",noise=alls=20:allf=t", false, kPictures);
    for (const HwAccCodecType codec : kEveryCodec)
        for (const int32_t mode : {0, 2}) {
            std::filesystem::resize_file(path, 0);
            const auto settings = MakeSettings(codec, path);
            settings->mAvgBitrate = 2000;
            settings->mMaxBitrate = 4000;
            settings->mBitrateMode = mode;
            ASSERT_EQ(EncodeFilm(*Make(codec), settings, film, kPictures), 0);
            // The settings count in units of 1024 bits per second: 2000 * 1024 * 5 / 8 = 1280000
            // bytes. The file may thus have 1152000 to 1408000.
            const double asked = settings->mAvgBitrate * 1024.0 * kSeconds / 8;
            const double ratio = double(std::filesystem::file_size(path)) / asked;
            EXPECT_NEAR(ratio, 1, 0.1) << "codec " << int(codec) << ", mode " << mode;
        }
}

TEST_P(NvidiaEncoder, StreamsSayWhatTheSettingsSay) {
    using Fields = std::map<std::string, std::string>;
    // Levels are given as ten times their number. H.264 writes them so, HEVC writes thirty times
    // the number: 21 is level 2.1 and becomes 63. HEVC has no level 4.2, so 42 has to come out as
    // 4.1, which is 123.
    const struct {
        HwAccCodecType codec;
        int32_t profile;
        int32_t level;
        quonmediatypes::PixelAspectRatio aspect;
        Fields expected;
    } cases[] = {
        {HwAccCodecType::H264,
         0,
         21,
         {1, 1},
         {{"profile", "Constrained Baseline"}, {"level", "21"}, {"sample_aspect_ratio", "1:1"}}},
        {HwAccCodecType::H264,
         1,
         30,
         {10, 11},
         {{"profile", "Main"}, {"level", "30"}, {"sample_aspect_ratio", "10:11"}}},
        {HwAccCodecType::H264,
         3,
         51,
         {4, 3},
         {{"profile", "High"}, {"level", "51"}, {"sample_aspect_ratio", "4:3"}}},
        {HwAccCodecType::HEVC,
         0,
         21,
         {4, 3},
         {{"profile", "Main"}, {"level", "63"}, {"sample_aspect_ratio", "4:3"}}},
        {HwAccCodecType::HEVC,
         1,
         42,
         {1, 1},
         {{"profile", "Main 10"},
          {"level", "123"},
          {"sample_aspect_ratio", "1:1"},
          {"color_space", "bt2020nc"},
          {"color_transfer", "smpte2084"},
          {"color_primaries", "bt2020"}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.expected.at("profile"));
        std::filesystem::resize_file(path, 0);
        const auto settings = MakeSettings(c.codec, path);
        settings->mProfile = c.profile;
        settings->mLevel = c.level;
        settings->mPixelAspectRatio = c.aspect;
        // What a host gives that counts whole ticks for 30000/1001.
        settings->mFrameRate = quonmediatypes::FrameRate(8475675676);
        // Both HEVC cases get these codes, but only the Main 10 one states the colour fields it
        // expects from them.
        if (auto* const hevc = dynamic_cast<HEVCEncodeSettings*>(settings.get()))
            hevc->mSEIColorCodes = {9, 16, 9, 10, 0, 0, 0};
        ASSERT_EQ(EncodeTools::Encode(*Make(c.codec), settings, 25), 0);

        EncodeTools::ExpectStream(path, c.expected, 25, 12);
        const Fields fields = EncodeTools::Probe(path, "r_frame_rate");
        // Starting with 0 and 1 makes an unreadable rate fail the check instead of dividing by
        // zero. The tolerance lets 29.97 pass, which is 0.00003 off, but not 30, which is 0.03
        // off.
        int numerator = 0, denominator = 1;
        std::sscanf(fields.at("r_frame_rate").c_str(), "%d/%d", &numerator, &denominator);
        EXPECT_NEAR(double(numerator) / denominator, 30000 / 1001.0, 0.001);

        // The filter logs the headers to stderr, hence the 2>&1 before grep. Each of the 25
        // pictures must begin with its own delimiter.
        const Bytes delimiters = RunTool("ffmpeg -i " + path +
                                         " -c copy -bsf:v trace_headers -f null - 2>&1 | "
                                         "grep -c 'Access Unit Delimiter'");
        EXPECT_EQ(std::string(delimiters.begin(), delimiters.end()), "25\n");
    }
}

TEST_P(NvidiaEncoder, TheBestPresetLooksAheadAndLosesNothing) {
    const auto settings = MakeSettings(HwAccCodecType::HEVC, path);
    // Quality 30 leads to preset 7, as the last test shows. An encoder that looks ahead still
    // holds pictures after the last push, so FinishEncode has to bring them out.
    dynamic_cast<HEVCEncodeSettings&>(*settings).mQuality = 30;
    ASSERT_EQ(EncodeTools::Encode(*Make(HwAccCodecType::HEVC), settings, 40), 0);
    ExpectFilm(40, false);
}

TEST_P(NvidiaEncoder, RefusesSettingsThatTheCardCannotDo) {
    // Each case spoils otherwise good settings. The last one is just too large: 2^22 * 1024 =
    // 2^32, one more than 32 bits can hold.
    const struct {
        const char* name;
        std::function<void(EncodeSettings&)> change;
    } cases[] = {
        {"two passes", [](auto& s) { s.mBitrateMode = 3; }},
        {"mode 1", [](auto& s) { s.mBitrateMode = 1; }},
        {"no path", [](auto& s) { s.mOutputFilePath.clear(); }},
        {"a folder that isn't there", [](auto& s) { s.mOutputFilePath = u"/nowhere/film.bin"; }},
        {"odd width", [](auto& s) { s.mWidth = 321; }},
        {"too wide", [](auto& s) { s.mWidth = 8194; }},
        {"too low", [](auto& s) { s.mHeight = 30; }},
        {"level above all", [](auto& s) { s.mLevel = 70; }},
        {"level too low for the size", [](auto& s) { s.mLevel = 10; }},
        {"no rate", [](auto& s) { s.mFrameRate = {}; }},
        {"bit rate beyond 32 bits", [](auto& s) { s.mAvgBitrate = s.mMaxBitrate = 1 << 22; }},
    };
    // One encoder serves all cases, so each start also shows that the refusal before it left
    // nothing behind.
    const auto encoder = Make(HwAccCodecType::H264);
    for (const auto& c : cases) {
        const auto settings = MakeSettings(HwAccCodecType::H264, path);
        c.change(*settings);
        ASSERT_EQ(encoder->PutSettings(settings), 0);
        refusals.Take();
        EXPECT_EQ(encoder->StartEncode(), EncoderStatus::kFailed) << c.name;
        EXPECT_THAT(refusals.Take(), testing::SizeIs(1)) << c.name;
        EXPECT_TRUE(encoder->IsAvailable());
        EXPECT_EQ(encoder->FinishEncode(), 0);
    }
    EXPECT_EQ(encoder->StartEncode(), EncoderStatus::kFailed) << "settings serve one start";
    refusals.Take();
    // Settings of the wrong codec, or none, are refused right here, while bad values pass
    // PutSettings and fail only at StartEncode.
    EXPECT_EQ(encoder->PutSettings(MakeSettings(HwAccCodecType::HEVC, path)),
              EncoderStatus::kWrongState);
    EXPECT_EQ(encoder->PutSettings(nullptr), EncoderStatus::kWrongState);
    EXPECT_THAT(refusals.Take(), testing::SizeIs(2));
    EXPECT_EQ(EncodeTools::Encode(*encoder, MakeSettings(HwAccCodecType::H264, path), 5), 0);
    ExpectFilm(5, false);
}

TEST_P(NvidiaEncoder, ARunningSessionKeepsItsSettingsAndRefusesOtherPictures) {
    const auto encoder = Make(HwAccCodecType::HEVC);
    const auto settings = MakeSettings(HwAccCodecType::HEVC, path);
    settings->mProfile = 1;
    const auto first = EncodeTools::DrawPicture(*settings, 0);
    EXPECT_EQ(EncodeTools::Push(*encoder, first), EncoderStatus::kFailed) << "no session";
    ASSERT_EQ(encoder->PutSettings(settings), 0);
    ASSERT_EQ(encoder->StartEncode(), 0);
    EXPECT_FALSE(encoder->IsAvailable());
    // Popping from an empty stack gives this error, so StartEncode must have left no context
    // current on this thread.
    EXPECT_EQ(cuCtxPopCurrent_v2(nullptr), CUDA_ERROR_INVALID_CONTEXT)
        << "the host's thread has another current context";

    const uint8_t* const pixels = first.view.planes[0];
    const auto rowBytes = int32_t(first.view.rowSteps[0]);
    // Each row is wrong in one point. A row of rowBytes - 1 is refused, so a row must hold at
    // least all its samples, two bytes each in 10 bits.
    const struct {
        const void* pixels;
        int32_t rowBytes, width, height;
    } refused[] = {
        {nullptr, rowBytes, kWidth, kHeight},    {pixels, -rowBytes, kWidth, kHeight},
        {pixels, rowBytes - 1, kWidth, kHeight}, {pixels, kWidth, kWidth, kHeight}, // 8 bits
        {pixels, rowBytes, kWidth - 2, kHeight}, {pixels, rowBytes, kWidth, kHeight + 2},
    };
    // Every round mixes 6 bad pictures and 2 untimely calls, 8 refusals in all, with one good
    // push. The film must end up with just the 8 good pictures.
    for (int i = 0; i < 8; ++i) {
        refusals.Take();
        for (const auto& r : refused)
            EXPECT_EQ(encoder->PushSingleFrame(r.pixels, r.rowBytes, r.width, r.height),
                      EncoderStatus::kWrongState);
        EXPECT_EQ(encoder->PutSettings(MakeSettings(HwAccCodecType::HEVC, "/nowhere/film.bin")),
                  EncoderStatus::kWrongState);
        EXPECT_EQ(encoder->StartEncode(), EncoderStatus::kWrongState);
        EXPECT_THAT(refusals.Take(), testing::SizeIs(std::size(refused) + 2));
        EXPECT_EQ(encoder->Initialize(), 0) << "as when the manager registers it again";
        EXPECT_EQ(EncodeTools::Push(*encoder, EncodeTools::DrawPicture(*settings, i)), 0);
    }
    EXPECT_EQ(encoder->FinishEncode(), 0);
    ExpectFilm(8, true);
}

TEST_P(NvidiaEncoder, ReadsRowsWithAndWithoutPadding) {
    constexpr int kRowBytes = kWidth + 74, kRows = kHeight * 3 / 2;
    const auto settings = MakeSettings(HwAccCodecType::H264, path);
    const auto encoder = Make(HwAccCodecType::H264);
    ASSERT_EQ(encoder->PutSettings(settings), 0);
    ASSERT_EQ(encoder->StartEncode(), 0);
    const auto first = EncodeTools::DrawPicture(*settings, 0);
    // The last row has no padding, so reading a full kRowBytes there would run 74 bytes past the
    // end. The 0xAA filler would show in the picture if padding were taken for samples.
    Bytes padded(size_t(kRowBytes) * (kRows - 1) + kWidth, 0xAA); // ends with the last sample
    for (int y = 0; y < kRows; ++y)
        std::copy_n(first.view.planes[0] + ptrdiff_t(kWidth) * y, kWidth,
                    padded.data() + ptrdiff_t(kRowBytes) * y);
    EXPECT_EQ(encoder->PushSingleFrame(padded.data(), kRowBytes, kWidth, kHeight), 0);
    const auto second = EncodeTools::DrawPicture(*settings, 1);
    // A row size of 0 stands for rows without padding.
    EXPECT_EQ(encoder->PushSingleFrame(second.view.planes[0], 0, kWidth, kHeight), 0);
    EXPECT_EQ(encoder->FinishEncode(), 0);
    ExpectFilm(2, false);
}

TEST_P(NvidiaEncoder, TwoOfAGenerationAtATime) {
    std::shared_ptr<EncoderNvidia> first, second, third;
    const auto create = [](std::shared_ptr<EncoderNvidia>& encoder, HwAccCodecType codec) {
        return CreateNvidiaEncoder(GetParam().sdk, codec, encoder);
    };
    EXPECT_EQ(create(third, HwAccCodecType(2)), EncoderStatus::kUnknownCodec);
    EXPECT_EQ(create(first, HwAccCodecType::H264), 0);
    EXPECT_EQ(create(second, HwAccCodecType::HEVC), 0);
    EXPECT_EQ(create(third, HwAccCodecType::H264), EncoderStatus::kWrongState);
    EXPECT_EQ(third, nullptr);
    EXPECT_THAT(refusals.Take(), testing::SizeIs(2));
    // A place comes back when an encoder is destroyed, as here, or terminated, as the second one
    // below. After that the third and the new first hold both places, so the last create is
    // refused.
    first.reset();
    EXPECT_EQ(create(third, HwAccCodecType::H264), 0);
    EXPECT_EQ(second->Terminate(), 0); // somebody still has it, but nothing of the card's
    EXPECT_EQ(create(first, HwAccCodecType::HEVC), 0);
    EXPECT_EQ(create(second, HwAccCodecType::HEVC), EncoderStatus::kWrongState);
}

// "Fast" presets are worth their name from one card on; large pictures take one that is faster.
TEST(NvidiaEncoderPreset, FollowsQualityCardAndSize) {
    // A higher preset is slower. Quality 1 gets preset 1 from compute capability 7 on, but 4 at 6.
    // Quality 23 drops from 6 to 5 at 3840 x 2160, yet not two rows below that, nor at capability
    // 6. Quality 4 gives 5 although 1 and 7 give 1 and 2, so presets aren't scaled from the
    // quality.
    const struct {
        int32_t quality;
        int computeCapability;
        int32_t height;
        int preset;
    } cases[] = {
        {1, 7, 1080, 1},  {1, 6, 1080, 4},  {7, 7, 1080, 2},  {7, 0, 1080, 4},  {15, 0, 1080, 5},
        {23, 7, 2160, 5}, {23, 7, 2158, 6}, {23, 6, 2160, 6}, {30, 7, 1080, 7}, {4, 7, 1080, 5},
    };
    for (const auto& c : cases) {
        HEVCEncodeSettings settings;
        settings.mQuality = c.quality;
        settings.mWidth = 3840;
        settings.mHeight = c.height;
        EXPECT_EQ(ToRequest(settings, c.computeCapability).preset, c.preset)
            << c.quality << ", " << c.computeCapability << ", " << c.height;
    }
}
