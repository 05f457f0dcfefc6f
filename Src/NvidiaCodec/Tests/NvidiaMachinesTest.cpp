// What the host finds on different machines.
#include "Wendrix/EncoderManager.h"
#include "Wendrix/Wendrix.h"

#include <CUDA/Driver.h>
#include <DecodeTools.h>
#include <EncodeTools.h>
#include <FailureTraces.h>
#include <NvidiaVideoSDK/DecodeLibrary.h>
#include <NvidiaVideoSDK/Machine.h>

#include <gmock/gmock.h>

using namespace Wendrix;
using namespace quoncore::utility;
using quoncore::config::InitializerOutcome;

namespace {

struct MachineCase {
    const char* name;
    std::optional<OSComponentVersion> driver; // none: no card
    std::string registered;                   // the end of the generation's decoder registrar
    // Of one of the driver's libraries.
    std::string missingEntry = {};
};

void PrintTo(const MachineCase& machine, std::ostream* output) {
    *output << machine.name;
}

// The builds 6999 and 7000 stand on either side of the border between the generations. The last
// two machines have a V13 driver from which one entry is taken, first in the decoder's library and
// then in CUDA's.
const MachineCase kMachines[] = {
    {"NoCard", std::nullopt, "V12"},
    {"LastDriverOfV12", OSComponentVersion{32, 0, 15, 6999}, "V12"},
    {"FirstDriverOfV13", OSComponentVersion{32, 0, 15, 7000}, "V13"},
    {"NoDecodeStatus", OSComponentVersion{32, 0, 15, 7000}, "V13", "cuvidGetDecodeStatus"},
    {"NoCopies", OSComponentVersion{32, 0, 15, 7000}, "V13", "cuMemcpy2D_v2"},
};

// Sets up a machine and then a host session on it. The session is declared after the machine and
// so ends before it.
class NvidiaMachines : public testing::TestWithParam<MachineCase> {
protected:
    void SetUp() override {
        const auto& [name, driver, registered, missingEntry] = GetParam();
        if (driver)
            mMachine.emplace(NvidiaVideoSDK::MachineSettings{.driver = *driver});
        ModuleEntries decoder =
            NvidiaVideoSDK::DecodeLibraryEntries(NvidiaVideoSDK::DriverGeneration::V13);
        ModuleEntries cuda = CUDA::DriverEntries();
        // Erasing tells whether the library had the entry, so only the library that loses
        // something is installed anew, over the machine's own. For "cuMemcpy2D_v2" that is
        // nvcuda.dll, and the decoder's library stays as it was.
        if (decoder.erase(missingEntry))
            InstallModule(NvidiaVideoSDK::kDecodeLibraryName, decoder);
        if (cuda.erase(missingEntry))
            InstallModule("nvcuda.dll", cuda);
        // Comes last, because the initializers that the test lists have to meet the finished
        // machine.
        mSession.emplace();
    }

private:
    std::optional<NvidiaVideoSDK::Machine> mMachine;
    std::optional<Session::HostSession> mSession;
};

} // namespace

INSTANTIATE_TEST_SUITE_P(Of, NvidiaMachines, testing::ValuesIn(kMachines),
                         [](const auto& machine) { return std::string(machine.param.name); });

// Checks first which initializers ran, then what the factories hand out. Registration follows the
// driver's version alone, while making a decoder also needs every entry of the libraries.
TEST_P(NvidiaMachines, OneGenerationRegistersAndWorksWhereItCan) {
    std::vector<std::string> completed, skipped;
    for (const auto& info : quoncore::config::ListInitializers())
        if (info.name.starts_with("Wendrix::Nvidia")) {
            EXPECT_EQ(info.flags, 4u);
            (info.outcome == InitializerOutcome::Completed ? completed : skipped)
                .push_back(info.name);
            EXPECT_NE(info.outcome, InitializerOutcome::Failed);
        }
    std::vector<std::string> v12{"Wendrix::NvidiaDecoderV12", "Wendrix::NvidiaHWEncoder"};
    std::vector<std::string> v13{"Wendrix::NvidiaDecoderV13", "Wendrix::NvidiaHWEncoderV13"};
    // A machine without a card counts as V12 here: that pair completes and the V13 pair is
    // skipped.
    const bool isV13 = GetParam().registered == "V13";
    EXPECT_THAT(completed, testing::UnorderedElementsAreArray(isV13 ? v13 : v12));
    EXPECT_THAT(skipped, testing::UnorderedElementsAreArray(isV13 ? v12 : v13));

    // True for the two machines that have a driver with nothing missing. The other three must
    // refuse every decoder.
    const bool isWhole = GetParam().driver && GetParam().missingEntry.empty();
    FailureTraces refusals{"NvidiaDecoder" + GetParam().registered};
    for (const CodecType type : {CodecType::H264, CodecType::AVC, CodecType::M4V,
                                 CodecType::AVCIntra, CodecType::HEVC, CodecType::HEVCIntra}) {
        std::shared_ptr<DecompressorBase> decoder;
        // Holds on every machine, even without a card, since the answer comes from the
        // registration. Only the attempt to make a decoder shows what is missing.
        EXPECT_TRUE(CodecFactory::IsDecompressorAvailable(type, CodecVendor::NVIDIA));
        EXPECT_EQ(CodecFactory::MakeDecompressor(type, decoder, CodecVendor::NVIDIA),
                  isWhole ? CodecErrorType::None : CodecErrorType::Failed);
        EXPECT_EQ(decoder != nullptr, isWhole);
    }
    // Each of the six codec types leaves one trace when it is refused, so a refusal is neither
    // silent nor reported twice.
    EXPECT_THAT(refusals.Take(), testing::SizeIs(isWhole ? 0 : 6));
    // Nothing stays loaded of a library that lacks something.
    if (!isWhole) {
        EXPECT_EQ(ModuleLoadCount("nvcuda.dll"), 0u);
    }
    // CUDA's library was checked above for each refusing machine. The decoder's own library is
    // checked only where the missing entry is one of its own.
    if (GetParam().missingEntry.starts_with("cuvid")) {
        EXPECT_EQ(ModuleLoadCount(NvidiaVideoSDK::kDecodeLibraryName), 0u);
    }
    // Encoders need the driver but neither of the entries taken away, so "NoDecodeStatus" and
    // "NoCopies" still get theirs.
    for (const HwAccCodecType codec : {HwAccCodecType::H264, HwAccCodecType::HEVC})
        EXPECT_EQ(EncoderManager::GetEncoder(CodecVendor::NVIDIA, codec) != nullptr,
                  GetParam().driver.has_value());
}

namespace {

// Decodes a film of one picture in the given format and returns the first refusal, or the answer
// to the decoding. The decoder may have been used before, as each call begins anew.
CodecErrorType DecodeAPicture(DecompressorBase& decoder,
                              const quonmediatypes::PixelFormat& format) {
    using namespace DecodeTools;
    // The film's depth follows the output format: p010 gets a film of 10 bits, nv12 one of 8.
    const bool isDeep = format.Depth() == quonmediatypes::SampleDepth::Bits10;
    FFmpegBridge::VideoSettings settings = SmallFilm(FFmpegBridge::VideoCodec::H264);
    settings.bits = isDeep ? 10 : 8;
    const auto film = TestFilms::MakeVideoSamples(settings, 1);
    const CodecErrorType begun = decoder.BeginDecompression(kWidth, kHeight, format, {}, {});
    if (begun != CodecErrorType::None)
        return begun;
    const Picture frame(format, kWidth, kHeight);
    const CodecErrorType answer = decoder.DecompressPixelsMultipleSamplesAsync(
        {}, ToSamples(film.samples), kWidth, kHeight, format, {frame.Handle()}, {});
    // The pixels are compared only after a success. A refusal is left to the caller, who may
    // expect it.
    EXPECT_TRUE(answer != CodecErrorType::None ||
                PlanesOf(frame) == DecodeAlone(film, FFmpegBridge::VideoCodec::H264).front());
    return answer;
}

} // namespace

// Cards and drivers come and go between them, and hosts keep what they should have dropped.
TEST(NvidiaSessions, EachFindsWhatTheMachineHas) {
    constexpr OSComponentVersion kLastOfV12{32, 0, 15, 6999}, kFirstOfV13{32, 0, 15, 7000};
    // The order brings a card after none, a newer driver after an older one and the reverse, and
    // the same driver twice running. In the second and fourth sessions the card leaves first.
    const struct {
        std::optional<OSComponentVersion> driver; // none: no card
        bool leavesBeforeTheEnd = false;
    } sessions[] = {{}, {kLastOfV12, true}, {kFirstOfV13}, {kFirstOfV13, true},
                    {}, {kFirstOfV13},      {kLastOfV12},  {kLastOfV12}};
    // Both lists outlive all the sessions, so codecs of ended sessions are still held while later
    // ones run, and are released when no session or machine is left.
    std::vector<std::shared_ptr<DecompressorBase>> decoders;
    std::vector<std::shared_ptr<Encoder>> encoders;
    const TemporaryFile file(".bin", {});
    for (const auto& [driver, leavesBeforeTheEnd] : sessions) {
        // Each round adds one element, null or not, so the size is the number of the session, from
        // 0.
        SCOPED_TRACE("session " + std::to_string(decoders.size()));
        std::optional<NvidiaVideoSDK::Machine> machine;
        if (driver)
            machine.emplace(NvidiaVideoSDK::MachineSettings{.driver = *driver});
        // Declared after the machine, so it ends first unless the machine is reset at the bottom
        // of the loop.
        const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});

        std::shared_ptr<DecompressorBase>& decoder = decoders.emplace_back();
        EXPECT_EQ(CodecFactory::MakeDecompressor(CodecType::H264, decoder, CodecVendor::NVIDIA),
                  driver ? CodecErrorType::None : CodecErrorType::Failed);
        if (decoder) {
            // H.264 of 10 bits works only with the V13 driver. On V12 the refusal must leave the
            // decoder fit for the 8-bit picture that follows.
            EXPECT_EQ(DecodeAPicture(*decoder, quonmediatypes::kPixelFormat_p010),
                      driver == kFirstOfV13 ? CodecErrorType::None : CodecErrorType::Failed);
            EXPECT_EQ(DecodeAPicture(*decoder, quonmediatypes::kPixelFormat_nv12),
                      CodecErrorType::None);
        }
        for (const HwAccCodecType codec : {HwAccCodecType::H264, HwAccCodecType::HEVC}) {
            const auto encoder = EncoderManager::GetEncoder(CodecVendor::NVIDIA, codec);
            ASSERT_EQ(encoder != nullptr, driver.has_value());
            if (encoder) {
                EXPECT_EQ(
                    EncodeTools::Encode(*encoder, EncodeTools::MakeSettings(codec, file.Path()), 3),
                    0);
            }
            encoders.push_back(encoder);
        }
        // Takes the card away while the session is still open, so the session has to end without
        // it.
        if (leavesBeforeTheEnd)
            machine.reset();
    }
}

// Static objects end after those of the main thread.
TEST(NvidiaProcess, MayEndWithADecoderOpen) {
    // In this style the child process runs the test binary afresh instead of going on from a fork,
    // so the statics below are first made there.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [] {
        // Statics are destroyed in reverse order during the exit, so the decoder goes before the
        // machine it was made on.
        static const NvidiaVideoSDK::Machine machine;
        static std::shared_ptr<DecompressorBase> decoder;
        // std::exit doesn't unwind the stack, so this session never ends and the decoder is
        // released with it still open.
        const Session::HostSession session;
        CodecFactory::MakeDecompressor(CodecType::H264, decoder, CodecVendor::NVIDIA);
        std::exit(DecodeAPicture(*decoder, quonmediatypes::kPixelFormat_nv12) ==
                          CodecErrorType::None
                      ? 0
                      : 1);
    };
    // Code 0 needs both a right picture and an orderly end: a crash while the statics are
    // destroyed would fail here too.
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}
