// What BeginDecompression answers, and what it leaves behind.
#include "Decodes.h"
#include "Hardware/HWDecoderSlot.h"

#include <quoncore/config.h>
#include <quoncore/debug.h>
#include <Session/HostSession.h>

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

using namespace FFmpegBridge;
using namespace quonmediatypes;
using namespace Wendrix;
using enum VideoCodec;
using enum CodecErrorType;
using VPLRuntime::Platform;

namespace {

const Film& FilmOf(VideoCodec codec, int bits = 8,
                   FFmpegBridge::ChromaSampling chroma = FFmpegBridge::ChromaSampling::Quarter420) {
    static std::map<std::tuple<VideoCodec, int, FFmpegBridge::ChromaSampling>, Film> films;
    auto [film, isNew] = films.try_emplace({codec, bits, chroma});
    if (isNew) {
        VideoSettings settings = DecodeTools::SmallFilm(codec);
        settings.bits = bits;
        settings.chroma = chroma;
        film->second = MakeFilm(settings, 1);
    }
    return film->second;
}

class IntelDecoderStarts : public IntelDecoderTest {
protected:
    CodecErrorType Begin(CodecType type, const PixelFormat& format, const CodecParameters& sets,
                         int width = DecodeTools::kWidth, int height = DecodeTools::kHeight) {
        mDecoder = Make(type);
        return mDecoder->BeginDecompression(width, height, format, sets, {});
    }
    using IntelDecoderTest::Begin;

    static CodecParameters SetsOf(const Film& film) {
        return {film.stream.parameterSets.begin(), film.stream.parameterSets.end()};
    }
};

// Made within a test, for as long as a case takes.
class OtherMachine : public IntelDecoderTest {
public:
    explicit OtherMachine(const VPLRuntime::IntelMachineSettings& settings)
        : IntelDecoderTest({"", settings}) {}

    void ExpectStart(const Film& film, const PixelFormat& format, bool works) {
        mDecoder.reset();
        EXPECT_EQ(Begin(film, format), works ? None : InvalidArgument) << format;
    }
    void ExpectPicture(int bits, const PixelFormat& format, bool isCopiedByOpenCL) {
        const Film& film = FilmOf(HEVC, bits);
        mDecoder.reset();
        mReports = {};
        ASSERT_EQ(Begin(film, format), None);
        Calls::Reset();
        const Frame frame(format, film.settings.width, film.settings.height);
        ASSERT_EQ(Decode(film, 0, frame), None);
        ASSERT_TRUE(mReports.Wait(1));
        EXPECT_TRUE(frame.Contents() == ExpectFrame(film.pictures[0].view, frame));
        EXPECT_EQ(Calls::CallCount("ID3D11DeviceContext.Map") == 0, isCopiedByOpenCL) << bits;
    }

private:
    void TestBody() override {}
};

// Without any hardware.
class IntelDecoderWithoutGPU : public CodecTest {};

} // namespace

TEST_F(IntelDecoderWithoutGPU, IsRefused) {
    const auto& sets = FilmOf(H264).stream.parameterSets;
    FailureTraces traces;
    std::shared_ptr<DecompressorBase> decoder;
    ASSERT_EQ(CodecFactory::MakeDecompressor(CodecType::H264, decoder, CodecVendor::Intel), None);
    EXPECT_EQ(
        decoder->BeginDecompression(162, 90, kPixelFormat_nv12, {sets.begin(), sets.end()}, {}),
        InvalidArgument);
    EXPECT_THAT(traces.Take(), testing::ElementsAre(testing::HasSubstr("No Intel device")));
    EXPECT_EQ(GetHWDecoderCount(CodecVendor::Intel, false), 0);
}

// Each is left with pictures on their way.
TEST(IntelDecoderSessions, ADecoderServesTheNextHostSession) {
    constexpr size_t kPictures = 8;
    const IVFAMachine machine;
    const Film& film = FilmOf(H264);
    const auto& sets = film.stream.parameterSets;
    const CompressedSamples samples(kPictures, DecodeTools::ToMemory(film.stream.samples[0].data));
    std::shared_ptr<DecompressorBase> decoder;
    for (int i = 0; i < 2; ++i) {
        const Reports reports;
        std::vector<Samples::Picture> frames;
        std::vector<KPixHand> pixels;
        for (size_t picture = 0; picture < kPictures; ++picture)
            pixels.push_back(frames.emplace_back(kPixelFormat_nv12, 162, 90).Handle());
        Calls::Delay(VPLRuntime::kDecodePicture, {.count = Calls::kEvery},
                     std::chrono::milliseconds(20));
        {
            const Session::HostSession session;
            if (!decoder)
                CodecFactory::MakeDecompressor(CodecType::H264, decoder, CodecVendor::Intel);
            ASSERT_EQ(decoder->BeginDecompression(162, 90, kPixelFormat_nv12,
                                                  {sets.begin(), sets.end()}, {}),
                      None);
            ASSERT_EQ(decoder->DecompressPixelsMultipleSamplesAsync(reports.Completion(), samples,
                                                                    162, 90, {}, pixels, {}),
                      None);
        }
        for (const Samples::Picture& frame : frames)
            EXPECT_TRUE(reports.Has(frame, None) &&
                        frame.Contents() == ExpectFrame(film.pictures[0].view, frame));
        Calls::Reset();
    }
}

TEST_F(IntelDecoderStarts, RegistersAndNamesItsFormats) {
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::IntelVPLDecoder"), 4u);
    for (const CodecType type : {CodecType::H264, CodecType::AVC, CodecType::M4V,
                                 CodecType::AVCIntra, CodecType::HEVC, CodecType::HEVCIntra}) {
        const auto decoder = Make(type);
        ASSERT_TRUE(decoder);
        EXPECT_EQ(decoder->GetCodecVendor(), CodecVendor::Intel);
        EXPECT_EQ(decoder->BeginDecompression(0, 1080, kPixelFormat_nv12, {}, {}), InvalidArgument);
        DecompressorOutputs outputs;
        EXPECT_EQ(decoder->GetSupportedOutputs(outputs), None);
        ASSERT_EQ(outputs.size(), 2u);
        EXPECT_EQ(outputs[0].height, 1080);
        EXPECT_EQ(outputs[0].format, kPixelFormat_Yvi7);
        EXPECT_EQ(outputs[1].format, kPixelFormat_nvi2);
    }
}

TEST_F(IntelDecoderStarts, FormatsSizesAndHeaders) {
    const CodecParameters h264 = SetsOf(FilmOf(H264)), hevc = SetsOf(FilmOf(HEVC));
    const CodecParameters hevc422 = SetsOf(FilmOf(HEVC, 10, FFmpegBridge::ChromaSampling::Half422));
    const struct {
        const char* name;
        CodecType type;
        PixelFormat format;
        CodecParameters sets;
        CodecErrorType answer;
        int width = 162, height = 90;
    } cases[]{
        {"H.264", CodecType::H264, kPixelFormat_nv13, h264, None},
        {"H.264 with 10 bits", CodecType::H264, kPixelFormat_p010, h264, Failed},
        {"H.264 with 4:2:2", CodecType::H264, kPixelFormat_Y210, h264, Failed},
        {"HEVC with 10 bits", CodecType::HEVCIntra, kPixelFormat_p010, hevc, None},
        {"HEVC 4:2:2", CodecType::HEVC, kPixelFormat_Y210, hevc422, None},
        {"RGB", CodecType::HEVC, kPixelFormat_bgra, hevc, Failed},
        {"4:4:4", CodecType::HEVC, kPixelFormat_vuya, hevc, Failed},
        {"a format of nobody's", CodecType::HEVC, {}, hevc, Failed},
        {"4:2:0 stream, 4:2:2 wanted", CodecType::HEVC, kPixelFormat_Y210, hevc, InvalidArgument},
        {"4:2:2 stream, 4:2:0 wanted", CodecType::HEVC, kPixelFormat_p010, hevc422,
         InvalidArgument},
        {"no header", CodecType::H264, kPixelFormat_nv12, {}, InvalidArgument},
        {"three bytes", CodecType::H264, kPixelFormat_nv12, {0, 0, 1}, InvalidArgument},
        {"no start code", CodecType::H264, kPixelFormat_nv12, {0, 0, 2, 0x67}, InvalidArgument},
        {"the other codec's", CodecType::H264, kPixelFormat_nv12, hevc, InvalidArgument},
        {"without the last column", CodecType::H264, kPixelFormat_nv12, h264, None, 161, 90},
        {"coded size", CodecType::H264, kPixelFormat_nv12, h264, None, 176, 96},
        {"another size", CodecType::H264, kPixelFormat_nv12, h264, InvalidArgument, 81, 45},
        {"a large size", CodecType::H264, kPixelFormat_nv12, h264, InvalidArgument, 65535, 65535},
        {"no size", CodecType::H264, kPixelFormat_nv12, h264, InvalidArgument, 162, 0},
        {"a negative size", CodecType::H264, kPixelFormat_nv12, h264, InvalidArgument, -162, 90},
    };
    FailureTraces traces;
    for (const auto& [name, type, format, sets, answer, width, height] : cases) {
        SCOPED_TRACE(name);
        Calls::Reset();
        EXPECT_EQ(Begin(type, format, sets, width, height), answer);
        EXPECT_EQ(traces.Take().size(), answer == None ? 0u : 1u);
        EXPECT_EQ(GetHWDecoderCount(CodecVendor::Intel, false), answer == None ? 1 : 0);
        EXPECT_EQ(Calls::CallCount("ID3D11Device.CreateTexture2D") > 0, answer == None);
    }
}

// The generations of GPUs that can decode a stream.
TEST(IntelDecoderPlatforms, OldOnesLackFormats) {
    const struct {
        Platform platform;
        bool hasHEVC, has10Bits, has422;
    } cases[]{
        {Platform(6), false, false, false},        {Platform::Skylake, true, false, false},
        {Platform::ApolloLake, true, true, false}, {Platform::IceLake, true, true, false},
        {Platform::TigerLake, true, true, true},
    };
    for (const auto& [platform, hasHEVC, has10Bits, has422] : cases) {
        SCOPED_TRACE(int(platform));
        OtherMachine machine({.platform = platform, .hasOpenCL = false});
        machine.ExpectStart(FilmOf(H264), kPixelFormat_nv12, true);
        machine.ExpectStart(FilmOf(HEVC), kPixelFormat_nv12, hasHEVC);
        machine.ExpectStart(FilmOf(HEVC, 10), kPixelFormat_p010, has10Bits);
        machine.ExpectStart(FilmOf(HEVC, 10, FFmpegBridge::ChromaSampling::Half422),
                            kPixelFormat_Y210, has422);
    }
}

// Where driver or memory don't suffice for OpenCL, the processor copies.
TEST(IntelDecoderPlatforms, PoorOnesCopyByProcessor) {
    const struct {
        const char* name;
        VPLRuntime::IntelMachineSettings machine;
        bool usesOpenCL, usesOpenCLFor10Bits;
    } cases[]{
        {"enough memory", {.isIntegrated = true, .memorySize = uint64_t(5) << 30}, true, true},
        {"less memory", {.isIntegrated = true, .memorySize = uint64_t(4) << 30}, false, false},
        {"a card with less memory", {.memorySize = uint64_t(4) << 30}, true, true},
        {"driver for 8 bits", {.openCLDriver = "27.20.100.6286"}, true, false},
        {"an old driver", {.openCLDriver = "27.20.100.4403"}, false, false},
    };
    for (const auto& [name, machine, usesOpenCL, usesOpenCLFor10Bits] : cases) {
        SCOPED_TRACE(name);
        OtherMachine other(machine);
        other.ExpectPicture(8, kPixelFormat_nv12, usesOpenCL);
        other.ExpectPicture(10, kPixelFormat_p010, usesOpenCLFor10Bits);
    }
}

// A runtime of that age can't say whose GPU it is. The dispatcher wouldn't have taken it: it
// changes its mind after that.
TEST_F(IntelDecoderStarts, AnOldRuntimeHasNoHEVC) {
    for (const VideoCodec codec : {H264, HEVC}) {
        Calls::Reset();
        Calls::Delay("MFXVideoCORE_SetHandle", {.count = Calls::kEvery},
                     std::chrono::milliseconds(100)); // the dispatcher's last call
        std::jthread runtime([&] {
            while (Calls::CallCount("MFXVideoCORE_SetHandle") == 0)
                std::this_thread::yield();
            SetRuntimeVersion(1, 18);
        });
        mDecoder.reset();
        EXPECT_EQ(Begin(FilmOf(codec), kPixelFormat_nv12), codec == H264 ? None : InvalidArgument);
        runtime.join();
        SetRuntimeVersion(2, 8);
    }
}

TEST_F(IntelDecoderStarts, PlacesAreLimited) {
    using Hardware::HWDecoderSlot;
    const CodecParameters sets = SetsOf(FilmOf(H264));
    for (const bool isUHD : {false, true}) {
        const int width = isUHD ? 3840 : 162, limit = isUHD ? 8 : 18;
        std::vector<HWDecoderSlot> others;
        for (int i = 1; i < limit; ++i)
            others.push_back(HWDecoderSlot::Take(CodecVendor::Intel, isUHD));
        EXPECT_EQ(Begin(CodecType::H264, kPixelFormat_nv12, sets, width),
                  isUHD ? InvalidArgument : None); // no stream of that size
        others.push_back(HWDecoderSlot::Take(CodecVendor::Intel, isUHD));
        FailureTraces traces;
        EXPECT_EQ(Begin(CodecType::H264, kPixelFormat_nv12, sets, width), Failed);
        EXPECT_THAT(traces.Take(), testing::ElementsAre(testing::HasSubstr("limit")));
    }
    mDecoder.reset();
}

TEST_F(IntelDecoderStarts, OnRequestOnlyAFewBeginAtATime) {
    auto& database = quoncore::debug::DebugDatabase::Instance();
    const auto countRefused = [&] {
        std::atomic<int> refused = 0, others = 0;
        std::vector<std::jthread> threads;
        for (int i = 0; i < 12; ++i)
            threads.emplace_back([&] {
                const auto decoder = Make(CodecType::H264);
                const auto answer = decoder->BeginDecompression(162, 90, kPixelFormat_nv12,
                                                                SetsOf(FilmOf(H264)), {});
                refused += answer == LimitReached;
                others += answer != LimitReached && answer != None;
            });
        threads.clear();
        EXPECT_EQ(others, 0);
        return refused.load();
    };
    FilmOf(H264);
    Calls::Delay("MFXVideoDECODE_Init", {.count = Calls::kEvery}, std::chrono::milliseconds(300));
    EXPECT_EQ(countRefused(), 0);
    database.SetEntry("IntelVPLDecoder.useInstanceLimit", "true");
    EXPECT_GT(countRefused(), 0);
    database.ClearEntry("IntelVPLDecoder.useInstanceLimit");
}

// Cut anywhere, and with any bytes changed: a clean answer, and no more memory than the host's
// pictures need.
TEST_F(IntelDecoderStarts, DamagedHeaders) {
    uint32_t random = 1;
    for (const VideoCodec codec : {H264, HEVC}) {
        const CodecParameters sets = SetsOf(FilmOf(codec));
        size_t starts = 0;
        const auto begin = [&](const CodecParameters& damaged) {
            const CodecErrorType answer =
                Begin(DecodeTools::TypeOf(codec), kPixelFormat_nv12, damaged);
            EXPECT_THAT(answer, testing::AnyOf(None, InvalidArgument));
            starts += answer == None;
        };
        for (size_t size = 0; size < sets.size(); ++size)
            begin({sets.begin(), sets.begin() + long(size)});
        for (int round = 0; round < 300; ++round) {
            CodecParameters damaged = sets;
            for (int change = 0; change < 3; ++change) {
                random = random * 1664525 + 1013904223;
                damaged[(random >> 8) % damaged.size()] ^= uint8_t(1u << (random >> 4) % 8);
            }
            begin(damaged);
        }
        EXPECT_GT(starts, 10u);
    }
}
