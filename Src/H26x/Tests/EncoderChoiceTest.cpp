// Who encodes, when some of the machine's encoders are busy, refuse or fail.
#include "ExportTest.h"

#include "Wendrix/EncoderManager.h"

#include <Calls/Calls.h>
#include <FileEncoder.h>
#include <Pelmora/Pelmora.h>
#include <quoncore/debug.h>

#include <array>

using namespace Wendrix;

namespace {

constexpr std::array kVendors{CodecVendor::NVIDIA, CodecVendor::AMD, CodecVendor::Intel};
constexpr const char* kSwitches[] = {"Pellock.Feature.Allow_Nvidia_HW_Export",
                                     "Pellock.Feature.Allow_AMD_HW_Export",
                                     "Pellock.Feature.Allow_Intel_HW_Export"};

enum class State { Free, Busy, Refusing, Failing, SwitchedOff };

struct Case {
    std::array<State, 3> states; // by vendor
    int encoder;                 // the number of the one that does the work; 3: software
};

class EncoderChoiceTest : public ExportTest, public testing::WithParamInterface<Case> {
protected:
    EncoderChoiceTest() { Pelmora::ForceGPUAcceleration(true); }
    ~EncoderChoiceTest() override {
        for (const char* const name : kSwitches)
            quoncore::debug::DebugDatabase::Instance().ClearEntry(name);
        EncoderManager::Terminate();
        Pelmora::ForceGPUAcceleration(std::nullopt);
    }

    static std::array<std::shared_ptr<FileEncoder>, 3> MakeEncoders(Codec codec) {
        std::array<std::shared_ptr<FileEncoder>, 3> encoders;
        for (size_t i = 0; i < kVendors.size(); ++i) {
            encoders[i] = std::make_shared<FileEncoder>(
                kVendors[i], codec == Codec::H264 ? HwAccCodecType::H264 : HwAccCodecType::HEVC);
            EncoderManager::RegisterEncoder(encoders[i]);
        }
        return encoders;
    }

    H26xSettings HardwareSettings(Codec codec) const {
        H26xSettings settings = Settings(codec);
        settings.mWidth = 320;
        settings.mHeight = 240;
        settings.mPixCreatorSuite = &Tarvel::GetKPixCreatorSuite();
        AddSound(settings, kAudioCodec_AAC);
        return settings;
    }
};

void Set(FileEncoder& encoder, State state, const char* switchName) {
    encoder.faults.isBusy = state == State::Busy;
    encoder.faults.refusesSettings = state == State::Refusing;
    encoder.faults.failsStart = state == State::Failing;
    if (state == State::SwitchedOff)
        quoncore::debug::DebugDatabase::Instance().SetEntry(switchName, "false");
}

} // namespace

TEST_P(EncoderChoiceTest, TheFirstThatCanDoesAndNobodyStaysBusy) {
    for (const Codec codec : {Codec::H264, Codec::HEVC}) {
        SCOPED_TRACE(codec == Codec::H264 ? "H.264" : "HEVC");
        const auto encoders = MakeEncoders(codec);
        for (size_t i = 0; i < encoders.size(); ++i)
            Set(*encoders[i], GetParam().states[i], kSwitches[i]);
        ASSERT_EQ(Export(codec, HardwareSettings(codec), NoisyFilm(20, 320, 240)), 0);
        auto video = Probe(File("film.mp4"), "v:0");
        EXPECT_EQ(video["nb_read_packets"], "20");
        EXPECT_NE(video["color_space"], "unknown"); // the stream is silent in H.264
        EXPECT_EQ(FilesLeft(), std::vector<std::string>{"film.mp4"});
        for (int i = 0; i < 3; ++i) {
            FileEncoder& encoder = *encoders[size_t(i)];
            EXPECT_EQ(encoder.EncodesStarted(), i == GetParam().encoder ? 1 : 0) << i;
            encoder.faults.isBusy = false;
            EXPECT_TRUE(encoder.IsAvailable()) << i;
        }
        EncoderManager::Terminate();
    }
}

using enum State;
INSTANTIATE_TEST_SUITE_P(All, EncoderChoiceTest,
                         testing::Values(Case{{Free, Free, Free}, 0}, Case{{Busy, Free, Free}, 1},
                                         Case{{Refusing, Free, Free}, 1},
                                         Case{{Failing, SwitchedOff, Free}, 2},
                                         Case{{SwitchedOff, Failing, Busy}, 3},
                                         Case{{SwitchedOff, SwitchedOff, SwitchedOff}, 3}));

using HardwareFailuresTest = EncoderChoiceTest;

// The stream is broken then, and no other encoder can take over.
TEST_F(HardwareFailuresTest, LostFramesFailTheExport) {
    for (const bool failsAtTheEnd : {false, true}) {
        const auto encoders = MakeEncoders(Codec::H264);
        encoders[0]->faults.failsPush = failsAtTheEnd ? 0 : 5;
        encoders[0]->faults.failsFinish = failsAtTheEnd;
        EXPECT_EQ(Export(Codec::H264, HardwareSettings(Codec::H264), NoisyFilm(10, 320, 240)),
                  kExport_EncodeError);
        EXPECT_TRUE(FilesLeft().empty());
        EXPECT_TRUE(encoders[0]->IsAvailable());
        EncoderManager::Terminate();
    }
}

// A bare stream is written again, with all of its headers.
TEST_F(HardwareFailuresTest, FullDisksLeaveNoHalfStream) {
    const auto encoders = MakeEncoders(Codec::H264);
    H26xSettings settings = HardwareSettings(Codec::H264);
    settings.mMuxType = MuxType::None;
    Calls::Fail("FileWriter::Flush", {.call = 1});
    EXPECT_EQ(Export(Codec::H264, settings, NoisyFilm(3, 320, 240)), kExport_MultiplexerFailed);
    Calls::Reset();
    EXPECT_TRUE(FilesLeft().empty());
}

// The session can't hand out weak references to itself.
TEST_F(HardwareFailuresTest, SessionsWithoutSharedOwnerLeaveTheEncoderFree) {
    const auto encoders = MakeEncoders(Codec::H264);
    H264Codec session;
    EXPECT_FALSE(session.Init(HardwareSettings(Codec::H264)));
    EXPECT_EQ(encoders[0]->EncodesStarted(), 1);
    EXPECT_TRUE(encoders[0]->IsAvailable());
    EXPECT_TRUE(FilesLeft().empty());
}

// 'nv13' is BT.601, which small pictures are signalled in.
TEST_F(HardwareFailuresTest, SmallFramesComeInTheColoursThatAreSignalled) {
    for (const Codec codec : {Codec::H264, Codec::HEVC}) {
        const auto encoders = MakeEncoders(codec);
        const auto session = MakeSession(codec);
        ASSERT_TRUE(session->Init(HardwareSettings(codec)));
        EXPECT_EQ(session->FinalPixelFormat(), quonmediatypes::kPixelFormat_nv13.code);
        EXPECT_EQ(session->Finish(1), 1);
        EncoderManager::Terminate();
    }
}
