// What a decoder needs to begin, and what is left when it can't.
#include "DecoderTest.h"
#include "Wendrix/HWDecoderLimits.h"

#include <AMF/Result.h>
#include <quoncore/modules.h>

#include <gmock/gmock.h>

using namespace Wendrix;
using namespace quonmediatypes;
using testing::HasSubstr;
using testing::IsEmpty;
using enum CodecErrorType;

namespace {

// Covers the life of a decoder session: making the decoder, beginning with a size, format and
// properties, and ending. Sessions draw on a count of hardware decoders shared by all decoders of
// the vendor, so the tests read it after successes and failures alike to find slots that were not
// given back. Failures are planned in Calls before the step they should hit, and the reasons are
// then read from mTraces.
class AMFDecoderSessions : public TracedDecoderTest {
protected:
    // UHD sessions and smaller ones are counted apart, so both have to be asked to know that
    // nothing is held.
    static int Count(bool isUHD) { return GetHWDecoderCount(CodecVendor::AMD, isUHD); }
};

CodecErrorType BeginSession(DecompressorBase& decoder, int width, int height,
                            const quonmediatypes::PixelFormat& format = kPixelFormat_nv12,
                            const quoncore::proplist::PropList& properties = {}) {
    return decoder.BeginDecompression(width, height, format, {}, properties);
}

// The call field picks which call of the entry fails, counted from 1; report is the start of the
// line, to which the test adds the error number.
struct FailingCall {
    const char* entry;
    uint64_t call;
    CodecErrorType answer;
    const char* report;
};

} // namespace

TEST_F(AMFDecoderSessions, DecoderIsRegisteredForItsCodecs) {
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::AMFDecoder"), 4u);
    for (const CodecType type : {CodecType::H264, CodecType::AVC, CodecType::M4V,
                                 CodecType::AVCIntra, CodecType::HEVC, CodecType::HEVCIntra}) {
        const auto decoder = MakeDecoder(type);
        ASSERT_TRUE(decoder);
        EXPECT_EQ(decoder->GetCodecVendor(), CodecVendor::AMD);
        EXPECT_EQ(BeginSession(*decoder, 64, 48), None);
    }
}

// Formats are judged per codec: p010 is refused for H264 but accepted for HEVC.
TEST_F(AMFDecoderSessions, FormatsOfTheHardware) {
    const quonmediatypes::PixelFormat kRefused[] = {
        kPixelFormat_bgra, kPixelFormat_vuya, kPixelFormat_uyvy,   kPixelFormat_VUya,
        kPixelFormat_v210, kPixelFormat_sv22, kPixelFormat_GPU16f, {}};
    for (const CodecType type : {CodecType::H264, CodecType::HEVC})
        for (const auto& format : kRefused)
            EXPECT_EQ(BeginSession(*MakeDecoder(type), 1920, 1080, format), Failed) << format;
    // A 1920x1080 session takes a slot, so a refused one that kept it would show here.
    EXPECT_EQ(Count(false), 0);
    EXPECT_EQ(BeginSession(*MakeDecoder(CodecType::H264), 1920, 1080, kPixelFormat_p010), Failed);
    for (const auto& format : {kPixelFormat_p010, kPixelFormat_P0i0, kPixelFormat_PO1f})
        EXPECT_EQ(BeginSession(*MakeDecoder(CodecType::HEVC), 1920, 1080, format), None);
}

// Before a session the first output has neither width nor format; afterwards the entries follow
// the session.
TEST_F(AMFDecoderSessions, QueriesTellWhatComes) {
    const auto decoder = MakeDecoder(CodecType::HEVC);
    DecompressorOutputs outputs;
    EXPECT_EQ(decoder->GetSupportedOutputs(outputs), None);
    ASSERT_EQ(outputs.size(), 2u);
    EXPECT_EQ(outputs[0].width, 0);
    EXPECT_EQ(outputs[0].format, quonmediatypes::PixelFormat());

    quoncore::proplist::PropList properties;
    // The first output keeps the stream's 1920, while the second follows this property: half of
    // 1280 is 640, and half of 1080 is 540.
    properties.SetValue("DecodeWidth", int32_t(1280));
    ASSERT_EQ(BeginSession(*decoder, 1920, 1080, kPixelFormat_p010, properties), None);
    outputs.clear();
    EXPECT_EQ(decoder->GetSupportedOutputs(outputs), None);
    ASSERT_EQ(outputs.size(), 2u);
    EXPECT_EQ(outputs[0].width, 1920);
    EXPECT_EQ(outputs[0].format, kPixelFormat_P010);
    EXPECT_EQ(outputs[1].width, 640);
    EXPECT_EQ(outputs[1].height, 540);
    EXPECT_EQ(outputs[1].format, kPixelFormat_p010);
}

// HEVC costs twice as much as H264 at the same size, 1280x720 costs nothing, and a portrait
// picture counts like a landscape one.
TEST_F(AMFDecoderSessions, SizesCountTowardsTheLimit) {
    const struct {
        CodecType type;
        int width, height, uhd, hd;
    } kCases[] = {{CodecType::H264, 1280, 720, 0, 0},  {CodecType::H264, 1920, 1080, 0, 1},
                  {CodecType::H264, 1080, 1920, 0, 1}, {CodecType::HEVC, 2560, 1440, 0, 2},
                  {CodecType::H264, 3840, 2160, 1, 0}, {CodecType::HEVC, 3840, 2160, 2, 0}};
    for (const auto& [type, width, height, uhd, hd] : kCases) {
        const auto decoder = MakeDecoder(type);
        ASSERT_EQ(BeginSession(*decoder, width, height), None);
        // Without the end of the former session the counts below would be doubled.
        ASSERT_EQ(BeginSession(*decoder, width, height), None); // ends the first one
        EXPECT_EQ(Count(true), uhd) << width;
        EXPECT_EQ(Count(false), hd) << width;
        decoder->EndDecompression();
        // A second end must not give back the slot again, which would take the sum below zero.
        decoder->EndDecompression();
        EXPECT_EQ(Count(true) + Count(false), 0) << width;
    }
}

// The vector keeps four UHD sessions alive, which fills the limit; a fifth is refused unless this
// property is false, and it is then counted beyond the limit.
TEST_F(AMFDecoderSessions, NoMoreThanTheLimitUnlessTheHostInsists) {
    std::vector<std::shared_ptr<DecompressorBase>> decoders;
    for (int i = 0; i < 4; ++i) {
        decoders.push_back(MakeDecoder(CodecType::H264));
        ASSERT_EQ(BeginSession(*decoders.back(), 3840, 2160), None);
    }
    const auto decoder = MakeDecoder(CodecType::H264);
    EXPECT_EQ(BeginSession(*decoder, 3840, 2160), Failed);
    EXPECT_THAT(mTraces, HasSubstr("Instance count has exceeded the maximum number, instance "
                                   "count: 4 maximum number:4\r\n"));
    quoncore::proplist::PropList insists;
    insists.SetValue("HEVCRoyaltyCodecEnabled", false);
    // The decoder that was just refused is used again, so the refusal must leave it fit to begin.
    EXPECT_EQ(BeginSession(*decoder, 3840, 2160, kPixelFormat_nv12, insists), None);
    EXPECT_EQ(Count(true), 5);
}

// Breaks the start at successive steps. One decoder goes through all rows, so leftovers of a
// failed start would disturb the next.
TEST_F(AMFDecoderSessions, FailedStartLeavesNothing) {
    // The first component made is the decoder and the second the converter, so the call number
    // decides which one fails.
    const FailingCall kCalls[] = {
        {"Factory.CreateComponent", 1, InvalidArgument, "CreateComponent() for decoder failed"},
        {"Factory.CreateComponent", 2, InvalidArgument, "CreateComponent() for converter failed"},
        {"Context.AllocBuffer", 1, LimitReached, "AllocBuffer() failed"},
        {"Decoder.Init", 1, InvalidArgument, "Decoder Init() failed"},
        {"Converter.Init", 1, InvalidArgument, "Converter Init() failed"}};
    const CodecParameters parameters{0, 0, 0, 1, 9};
    const auto decoder = MakeDecoder(CodecType::H264);
    for (const auto& [entry, call, answer, report] : kCalls) {
        mTraces.clear();
        Calls::Fail(entry, {.call = call}, 7);
        EXPECT_EQ(decoder->BeginDecompression(1920, 1080, kPixelFormat_nv12, parameters, {}),
                  answer)
            << entry;
        // Equality shows that one failure gives one line, with the planned 7 as its error number.
        EXPECT_EQ(mTraces, std::string(report) + ", AMFError: 7\r\n") << entry;
        EXPECT_EQ(Count(false), 0) << entry;
    }
    // In the third row the stream's size is good and the DecodeWidth of 0 is what must be refused.
    const struct {
        int width, height, decodeWidth;
    } kSizes[] = {{0, 1080, 64}, {1920, 0, 64}, {1920, 1080, 0}, {-5, 1080, 64}, {5000, 3000, 64}};
    for (const auto& [width, height, decodeWidth] : kSizes) {
        quoncore::proplist::PropList properties;
        properties.SetValue("DecodeWidth", int32_t(decodeWidth));
        EXPECT_EQ(BeginSession(*decoder, width, height, kPixelFormat_nv12, properties),
                  InvalidArgument)
            << width;
        EXPECT_EQ(Count(false) + Count(true), 0) << width;
    }
    // After ten failed starts the same decoder must still begin.
    EXPECT_EQ(BeginSession(*decoder, 1920, 1080), None);
}

TEST_F(AMFDecoderSessions, MachinesWithoutRuntimeOrDevice) {
    // The decoder is destroyed within the expression, so nothing of it remains for the next step.
    const auto canMake = [] { return MakeDecoder(CodecType::H264) != nullptr; };
    EXPECT_TRUE(canMake());
    Calls::Fail("Context.InitDX11");
    EXPECT_TRUE(canMake()); // DirectX 9 is enough

    Calls::Reset();
    // With DirectX 9 failing as well there is no device left to fall back on, and making a decoder
    // must fail.
    Calls::Fail("Context.InitDX11", {.count = Calls::kEvery});
    Calls::Fail("Context.InitDX9", {.count = Calls::kEvery});
    for (int i = 0; i < 2; ++i) { // the first one must not leave its context behind
        mTraces.clear();
        EXPECT_FALSE(canMake());
        EXPECT_THAT(mTraces, HasSubstr("AMF runtime failed to Initialize DX11, AMFError: "));
    }
    Calls::Reset();
    Calls::Fail("Factory.CreateContext");
    EXPECT_FALSE(canMake());
    EXPECT_THAT(mTraces, HasSubstr("AMF runtime failed to create Context, AMFError: "));

    runtime.reset();
    EXPECT_FALSE(canMake());
    EXPECT_THAT(mTraces, HasSubstr("AMF runtime failed to initialize, Expression: false\r\n"));
    runtime.emplace(AMFRuntime::kSecondLibraryName);
    EXPECT_TRUE(canMake());
    // The decoder made in the line above is gone, and the library must be unloaded with it.
    EXPECT_EQ(quoncore::utility::ModuleLoadCount(AMFRuntime::kSecondLibraryName), 0u);
    EXPECT_THAT(Calls::AliveCounts(), IsEmpty());
}

TEST_F(AMFDecoderSessions, DecodersShareOneContext) {
    auto first = MakeDecoder(CodecType::H264), second = MakeDecoder(CodecType::HEVC);
    EXPECT_EQ(Calls::AliveCount("AMF context"), 1);
    // The decoder made first goes first, so the context must not depend on the one that brought it
    // into being; it ends with the last user.
    first.reset();
    EXPECT_EQ(Calls::AliveCount("AMF context"), 1);
    second.reset();
    EXPECT_EQ(Calls::AliveCount("AMF context"), 0);
    EXPECT_EQ(quoncore::utility::ModuleLoadCount(AMFRuntime::kLibraryName), 0u);
}
