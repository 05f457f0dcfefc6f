// The runtime's record of an encode, from what the encoders ask for.
#include "IntelVPL/Encoder/EncodeRequest.h"
#include "IntelVPL/Encoder/EncodeDefaults.h"
#include "Wendrix/ConsoleOutput.h"
#include "Wendrix/IntelD3D11Context.h"

#include <gmock/gmock.h>
#include <vpl/mfxjpeg.h>
#include <vpl/mfxvideo.h>

#include <functional>

using namespace Wendrix;
using namespace Wendrix::ISW;
using testing::HasSubstr;

namespace {

// Collects what the code prints, so that tests can compare messages.
class EncodeRequestTest : public testing::Test {
protected:
    EncodeRequestTest() {
        SetConsoleOutput([this](std::string_view text) { mConsole += text; });
    }
    // The output function holds `this`, so it has to go before the fixture does; otherwise later
    // output would reach a dead object.
    ~EncodeRequestTest() override { SetConsoleOutput({}); }

    // Empties the text as well, so each check sees just what was printed since the one before.
    std::string TakeConsole() { return std::exchange(mConsole, {}); }

private:
    std::string mConsole;
};

// A request that is accepted as it stands. Tests change single fields of a copy; fields not named
// here keep the defaults of EncodeRequest.
const EncodeRequest kRequest{.outputPath = u"film",
                             .width = 1920,
                             .height = 1080,
                             .bitrateMbps = 10,
                             .maxBitrateMbps = 20,
                             .frameRate = 25,
                             .gopSize = 12,
                             .memType = D3D11_MEMORY};

// Runs the conversion on a changed copy of kRequest and checks its result code. The record comes
// back even after a refusal, and callers that expect one ignore it.
EncodeParams Make(const std::function<void(EncodeRequest&)>& change,
                  IEError expected = eIEError_None) {
    EncodeRequest request = kRequest;
    change(request);
    EncodeParams params;
    EXPECT_EQ(MakeEncodeParams(request, params), expected);
    return params;
}

// What a tool would hand to the check.
EncodeParams MakeChecked() {
    // The least that CheckEncodeParams accepts: a codec, both sizes and a destination. The first
    // case of the table below shows that it passes unchanged.
    EncodeParams params;
    params.CodecId = MFX_CODEC_AVC;
    params.Width = 1920;
    params.Height = 1080;
    params.DstFiles = {u"film"};
    return params;
}

} // namespace

// Constant rate ignores the requested maximum and repeats the average. Variable rate cuts the
// average down to the maximum, 30 to 20, and keeps a maximum of 0 as none. Rates become whole
// kbit/s by cutting, so 0.0009 Mbit/s is 0 and, like a negative rate, gets the default.
TEST_F(EncodeRequestTest, RatesAndBufferAreSettledTogether) {
    constexpr auto kConstant = RateControl::Constant, kVariable = RateControl::Variable;
    // Calculated with the size and frame rate of kRequest, so the cases without a usable rate
    // follow the default formula instead of repeating its result.
    const uint32_t standard =
        CalculateDefaultBitrate(MFX_CODEC_AVC, MFX_TARGETUSAGE_BALANCED, 1920, 1080, 25);
    // Without a limit the buffer, in KB, is the larger of 3/16 of the average and 1/8 of the
    // maximum. 10000 and 20000 give 2500, since 1875 is less; 1899 and 2000 give 356, since 250 is
    // less. Small and Large yield less here: 1750 instead of 1875, and 2625 instead of 3750.
    const struct {
        RateControl control;
        float average, highest; // Mbit/s
        BufferLimit limit;
        uint32_t bitRate, maxBitRate, bufferSize;
    } cases[] = {
        {kConstant, 10, 20, BufferLimit::None, 10000, 10000, 1875},
        {kConstant, 20, 0, BufferLimit::Large, 20000, 20000, 2625},
        {kConstant, 10, 20, BufferLimit::Small, 10000, 10000, 1750},
        {kVariable, 30, 20, BufferLimit::None, 20000, 20000, 3750},
        {kVariable, 10, 20, BufferLimit::None, 10000, 20000, 2500},
        {kVariable, 10, 0, BufferLimit::None, 10000, 0, 1875}, // no maximum
        {kVariable, 8, 10, BufferLimit::Rates, 6200, 6200, 1162},
        {kVariable, 1.8994f, 2, BufferLimit::None, 1899, 2000, 356},
        {kVariable, 0.0009f, 0, BufferLimit::None, standard, 0, standard * 3 / 16},
        {kConstant, -1, 0, BufferLimit::None, standard, standard, standard * 3 / 16},
        {kConstant, 4000, 0, BufferLimit::None, 4000000, 4000000,
         750000}, // beyond 32 bits a second
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.average << ", " << c.highest);
        const EncodeParams params = Make([&](EncodeRequest& request) {
            request.rateControl = c.control;
            request.bitrateMbps = c.average;
            request.maxBitrateMbps = c.highest;
            request.bufferLimitMode = c.limit;
        });
        EXPECT_EQ(params.BitRate, c.bitRate);
        EXPECT_EQ(params.MaxBitRate, c.maxBitRate);
        EXPECT_EQ(params.BufferSizeKB, c.bufferSize);
    }
}

// More than 16 bits hold.
TEST_F(EncodeRequestTest, TheDefaultRateIsWhole) {
    // A rate of 0 asks for the default. Quality 30 means target usage 1, for which this size and
    // frame rate give 480000 kbit/s; cut to 16 bits that would be 21248, and the check below would
    // fail.
    const EncodeParams params = Make([](EncodeRequest& request) {
        request.codec = OutputCodec::HEVC;
        request.hevcQuality = 30;
        request.width = 3840;
        request.height = 2160;
        request.frameRate = 60;
        request.bitrateMbps = 0;
    });
    EXPECT_GT(params.BitRate, 65535u);
}

// Numbers without a counterpart become 0 and don't refuse the request, as Make expects no error
// here. The high tier adds 256 to an HEVC level, 51 + 256 = 307, while the H.264 case with a tier
// gets its plain level. Level 16 stands for 1b in H.264.
TEST_F(EncodeRequestTest, ProfilesAndLevelsHaveTheRuntimesCodes) {
    const struct {
        OutputCodec codec;
        int32_t profile, level, tier;
        int expectedProfile, expectedLevel;
    } cases[] = {
        {OutputCodec::H264, 1, 41, 0, MFX_PROFILE_AVC_BASELINE, 41},
        {OutputCodec::H264, 4, 16, 1, MFX_PROFILE_AVC_HIGH, MFX_LEVEL_AVC_1b},
        {OutputCodec::H264, 6, 14, 0, MFX_PROFILE_AVC_CONSTRAINED_HIGH, 0},
        {OutputCodec::H264, 7, 52, 0, MFX_PROFILE_AVC_PROGRESSIVE_HIGH, 52},
        {OutputCodec::H264, 8, 100, 0, 0, 0},
        {OutputCodec::HEVC, 2, 51, 1, MFX_PROFILE_HEVC_MAIN10, 307},
        {OutputCodec::HEVC, 4, 62, 0, MFX_PROFILE_HEVC_REXT, 62},
        {OutputCodec::HEVC, 0, 32, 0, 0, 0},
        {OutputCodec::MPEG2, 3, 2, 0, MFX_PROFILE_MPEG2_HIGH, MFX_LEVEL_MPEG2_HIGH},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << int(c.codec) << ", " << c.profile << ", " << c.level);
        const EncodeParams params = Make([&](EncodeRequest& request) {
            request.codec = c.codec;
            request.profile = c.profile;
            request.level = c.level;
            request.highTier = c.tier;
        });
        EXPECT_EQ(params.CodecProfile, c.expectedProfile);
        EXPECT_EQ(params.CodecLevel, c.expectedLevel);
    }
}

// Zeros stand for "not chosen". The frame rate becomes 30 and the GOP size follows it with 30
// pictures, while a picStruct of 8 falls back to progressive. The output size is taken from the
// input.
TEST_F(EncodeRequestTest, WhatIsLeftOpenIsSettled) {
    EncodeParams params = Make([](EncodeRequest& request) {
        request.gopSize = 0;
        request.frameRate = 0;
        request.picStruct = 8;
    });
    EXPECT_EQ(params.FrameRate, 30);
    EXPECT_EQ(params.GopPicSize, 30);
    EXPECT_EQ(params.PicStruct, MFX_PICSTRUCT_PROGRESSIVE);
    EXPECT_EQ(params.TargetUsage, MFX_TARGETUSAGE_BALANCED);
    EXPECT_EQ(params.DstWidth, 1920);
    EXPECT_EQ(params.DstHeight, 1080);
    EXPECT_EQ(params.UseFixedFunctionEncode, -1);
    EXPECT_EQ(params.VideoSignalInfoPresent, 0);

    // A GOP has at least one picture, even with a negative size and less than one frame a second.
    params = Make([](EncodeRequest& request) {
        request.gopSize = -3;
        request.frameRate = 0.4f;
    });
    EXPECT_EQ(params.GopPicSize, 1);
    // Covers both conversions: settling open values prints nothing.
    EXPECT_EQ(TakeConsole(), "");
}

// Reducing comes first: 826 / 567 shares the factor 7 and becomes 118 / 81, and a million to a
// million is 1 / 1 without loss. What is still too large is scaled so that the larger side is
// 65535: 131074 / 65539 becomes 65535 / 32768. The smaller side doesn't drop below 1, but 0 / 0
// stays as it is.
TEST_F(EncodeRequestTest, PixelAspectIsReducedAndScaledInto16Bits) {
    const struct {
        uint32_t numerator, denominator;
        int expectedNumerator, expectedDenominator;
    } cases[] = {
        {826, 567, 118, 81},       {1000000, 1000000, 1, 1},  {131074, 65539, 65535, 32768},
        {4000000000, 1, 65535, 1}, {1, 4000000000, 1, 65535}, {0, 0, 0, 0},
    };
    for (const auto& c : cases) {
        const EncodeParams params = Make([&](EncodeRequest& request) {
            request.parNumerator = c.numerator;
            request.parDenominator = c.denominator;
        });
        EXPECT_EQ(params.ParNumerator, c.expectedNumerator) << c.numerator;
        EXPECT_EQ(params.ParDenominator, c.expectedDenominator) << c.numerator;
    }
}

TEST_F(EncodeRequestTest, RefusesWhatCannotBeCoded) {
    // These formats have an error code of their own, different from that for bad sizes. The last
    // one is a number passed by cast.
    for (const auto format : {InputFormat::YV12, InputFormat::YUY2, InputFormat::P8,
                              InputFormat::P8Texture, InputFormat(8)})
        Make([=](EncodeRequest& request) { request.inputFormat = format; },
             eIEError_UnsupportedFormat);
    // Zero, an odd size, and sizes beyond 16 bits. Cut to 16 bits, 65538 would be 2 and 0xFFFFFF00
    // would be 65280, both even and plausible, so the test has to come before any narrowing.
    for (const uint32_t size : {0u, 1919u, 65538u, 131072u, 0xFFFFFF00u}) {
        Make([=](EncodeRequest& request) { request.width = size; }, eIEError_InvalidParams);
        Make([=](EncodeRequest& request) { request.height = size; }, eIEError_InvalidParams);
    }
    // Throws away what the refusals above may have printed, so the next check concerns the codec
    // alone.
    TakeConsole();
    Make([](EncodeRequest& request) { request.codec = OutputCodec::VC1; }, eIEError_InvalidParams);
    EXPECT_THAT(TakeConsole(), HasSubstr("Error: Unknown codec\n\nOptions: \n"));
}

// Each case starts from a fresh MakeChecked record and breaks one rule, so the reason printed can
// come from that rule alone. Where a case sets more fields, they satisfy the other rules or make
// up the forbidden combination.
TEST_F(EncodeRequestTest, TheCheckSaysWhatDoesNotGoTogether) {
    const struct {
        const char* reason; // null: accepted
        std::function<void(EncodeParams&)> change;
    } cases[] = {
        {nullptr, [](auto&) {}},
        {"Destination file name not found", [](auto& p) { p.DstFiles.clear(); }},
        {"-w, -h must be specified", [](auto& p) { p.Height = 0; }},
        {"Unknown codec", [](auto& p) { p.CodecId = MFX_CODEC_VC1; }},
        {"Angles other than 180 degrees are not supported.", [](auto& p) { p.RotationAngle = 90; }},
        {"-q option is supported only for JPEG encoder", [](auto& p) { p.JpegQuality = 80; }},
        {nullptr,
         [](auto& p) {
             p.CodecId = MFX_CODEC_JPEG;
             p.JpegQuality = 80;
         }},
        {"-u and -b options are supported only for H.264, MPEG2 and MVC encoders. For JPEG "
         "encoder use -q",
         [](auto& p) {
             p.CodecId = MFX_CODEC_JPEG;
             p.BitRate = 1;
         }},
        {"Only 2 views are supported right now in this sample.",
         [](auto& p) { p.MvcFlags = EncodeParams::kMultiView; }},
        {nullptr,
         [](auto& p) {
             // The same flag as in the case before, now with two sources, which is the number the
             // check wants.
             p.MvcFlags = EncodeParams::kMultiView;
             p.SourceList.resize(2);
         }},
        {"Look ahead BRC is supported only with -hw option!", [](auto& p) { p.LookAheadBrc = 1; }},
        {"Look ahead BRC is supported only with H.264 encoder!",
         [](auto& p) {
             p.CodecId = MFX_CODEC_HEVC;
             // Hardware is set so that the codec is the reason, not the missing -hw.
             p.ImplType = MFX_IMPL_HARDWARE;
             p.LookAheadDepth = 10;
         }},
        {"Unsupported value of -lad parameter, must be in range [10, 100]!",
         [](auto& p) {
             // Hardware with H.264 is allowed, which leaves the depth, one above the limit of 100,
             // as the reason.
             p.ImplType = MFX_IMPL_HARDWARE;
             p.LookAheadDepth = 101;
         }},
        {nullptr, [](auto& p) { p.RotationAngle = 180; }},
        {"Some of the command line options are not supported with rotation plugin!",
         [](auto& p) {
             // Rotation by 180 degrees passes in the case before; together with D3D11 memory it is
             // refused.
             p.RotationAngle = 180;
             p.MemType = D3D11_MEMORY;
         }},
    };
    for (const auto& c : cases) {
        EncodeParams params = MakeChecked();
        c.change(params);
        SCOPED_TRACE(c.reason ? c.reason : "accepted");
        // -3 stands for a refusal with a printed reason, 0 for acceptance.
        EXPECT_EQ(CheckEncodeParams(&params), c.reason ? -3 : 0);
        // A refusal prints the title, then the reason. The empty prefix matches any text, so
        // accepted cases say nothing about the console, but TakeConsole still clears it for the
        // next case.
        EXPECT_THAT(TakeConsole(),
                    c.reason ? testing::StartsWith("Intel(R) VPL Encoding Sample\n\nError: " +
                                                   std::string(c.reason) + "\n\n")
                             : testing::StartsWith(""));
    }
    // A null record has its own code, -2, and prints nothing. The loop has left the console text
    // empty, so the check after this one sees this call alone.
    EXPECT_EQ(CheckEncodeParams(nullptr), -2);
    EXPECT_EQ(TakeConsole(), "");
}

TEST_F(EncodeRequestTest, QualityBecomesTargetUsage) {
    // The scales run against each other: high quality numbers give low target usages, where 1 is
    // the best quality and 7 the fastest. 10 isn't one of the known qualities and gives 0.
    const std::pair<int, int> kHEVC[] = {{30, 1}, {23, 2}, {15, 4}, {7, 6}, {1, 7}, {10, 0}};
    for (const auto& [quality, usage] : kHEVC)
        EXPECT_EQ(Make([quality = quality](EncodeRequest& request) {
                      request.codec = OutputCodec::HEVC;
                      request.hevcQuality = quality;
                  }).TargetUsage,
                  usage);
}

TEST_F(EncodeRequestTest, TheUsageTextNamesEveryOption) {
    // Null means that there is no error to report, so the options follow the title at once.
    PrintUsage(nullptr);
    const std::string text = TakeConsole();
    EXPECT_THAT(text,
                testing::StartsWith("Intel(R) VPL Encoding Sample\n\nOptions: \n   [-nv12] - "));
    EXPECT_THAT(text, testing::EndsWith("\n\n"));
    // Moves on with each find, so the options have to appear in the order of the list, and those
    // of the user module after their heading.
    size_t place = 0;
    for (const char* const option :
         {"[-nv12]", "[-tff|bff]", "[-f frameRate]", "[-b bitRate]", "[-u speed|quality|balanced]",
          "[-q quality]", "[-la]", "[-lad depth]", "[-dstw width]", "[-dsth height]", "[-hw]",
          "[-d3d]", "[-d3d11]", "[-viewoutput]", "User module options: \n", "[-angle 180]",
          "[-opencl]"}) {
        place = text.find(option, place);
        // Stops the test at the first gap, because a search that starts at npos finds nothing and
        // would fail for the remaining options too.
        ASSERT_NE(place, std::string::npos) << option;
    }
}
