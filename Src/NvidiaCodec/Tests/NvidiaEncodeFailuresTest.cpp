// What becomes of an encode when disk, driver or card fail on its way.
#include "EncoderMachine.h"

#include <algorithm>

using namespace Wendrix;
using namespace Wendrix::NvidiaCodec;
using EncodeTools::MakeSettings;

using NvidiaEncodeFailures = EncoderMachine;
FOR_BOTH_GENERATIONS(NvidiaEncodeFailures);

TEST_P(NvidiaEncodeFailures, AFullDiskIsNoSuccess) {
    // /dev/full can be opened, but writing to it fails for lack of space. The file's buffer hides
    // that until its bytes are flushed.
    const auto settings = MakeSettings(HwAccCodecType::H264, "/dev/full");
    for (const int pictures : {1, 60}) { // less and more than the file's buffer holds
        const auto encoder = Make(HwAccCodecType::H264);
        ASSERT_EQ(encoder->PutSettings(settings), 0);
        ASSERT_EQ(encoder->StartEncode(), 0);
        int32_t answer = 0;
        for (int i = 0; i < pictures; ++i) {
            const int32_t next =
                EncodeTools::Push(*encoder, EncodeTools::DrawPicture(*settings, i, 60));
            EXPECT_TRUE(answer == 0 || next == answer) << "a success after a failure";
            answer = next;
        }
        // One picture stays in the buffer and its push answers 0, so only FinishEncode meets the
        // full disk. Sixty overflow the buffer, so a push tells the failure first and FinishEncode
        // tells it again.
        EXPECT_EQ(answer, pictures == 1 ? 0 : EncoderStatus::kWriteFailed);
        EXPECT_EQ(encoder->FinishEncode(), EncoderStatus::kWriteFailed);
        EXPECT_TRUE(encoder->IsAvailable());
    }
}

// The host's end doesn't wait for its exports, which ask for the result later.
TEST_P(NvidiaEncodeFailures, AnEncodeThatTerminateEndsTellsItsFailure) {
    const auto settings = MakeSettings(HwAccCodecType::H264, "/dev/full");
    const auto encoder = Make(HwAccCodecType::H264);
    ASSERT_EQ(encoder->PutSettings(settings), 0);
    ASSERT_EQ(encoder->StartEncode(), 0);
    ASSERT_EQ(EncodeTools::Push(*encoder, EncodeTools::DrawPicture(*settings, 0)), 0);
    // Terminate answers 0 although the write fails. The status is kept for the next FinishEncode,
    // which hands it out once; the one after that has nothing left to tell.
    EXPECT_EQ(encoder->Terminate(), 0);
    EXPECT_EQ(encoder->FinishEncode(), EncoderStatus::kWriteFailed);
    EXPECT_EQ(encoder->FinishEncode(), 0);
}

// At its first call and at its last.
TEST_P(NvidiaEncodeFailures, EveryEntryMayFailOnce) {
    using namespace EncoderStatus;
    // The status of the whole encode when one driver entry fails at its first or at its last call.
    // Where an entry is called just once, both are the same call and the two values must agree.
    struct Answers {
        int32_t atFirstCall;
        int32_t atLastCall;
    };
    const std::map<std::string, Answers, std::less<>> promised{
        {"cuInit", {kNoDevice, kNoDevice}},
        {"cuDeviceGet", {kNoDevice, kNoDevice}},
        {"cuCtxCreate_v2", {kNoDevice, kNoDevice}},
        {"cuCtxPopCurrent_v2", {kNoDevice, kSuccess}},
        {"cuCtxPushCurrent_v2", {kFailed, kSuccess}},
        {"cuMemAllocPitch_v2", {kFailed, kFailed}},
        {"cuMemcpy2D_v2", {kWrongState, kWrongState}},
        {"nvEncOpenEncodeSessionEx", {kFailed, kFailed}},
        {"nvEncGetEncodeCaps", {kFailed, kFailed}},
        {"nvEncGetEncodePresetConfig", {kFailed, kFailed}},
        {"nvEncInitializeEncoder", {kFailed, kFailed}},
        {"nvEncRegisterAsyncEvent", {kFailed, kFailed}},
        {"nvEncCreateBitstreamBuffer", {kFailed, kFailed}},
        {"nvEncRegisterResource", {kFailed, kFailed}},
        {"nvEncMapInputResource", {kFailed, kFailed}},
        {"nvEncEncodePicture", {kFailed, kFailed}}, // a picture, and the end of the stream
        {"nvEncLockBitstream", {kFailed, kFailed}},
        {NvidiaVideoSDK::kCodePicture, {kFailed, kFailed}},
    }; // the others only give something back, or help to choose a preset
    constexpr int kPictures = 7;
    const auto encoder = Make(HwAccCodecType::H264);
    const auto settings = MakeSettings(HwAccCodecType::H264, path);
    // Reset comes after Make, so the counts cover one good encode alone. They give the loop below
    // the number of each entry's last call: with a count of 7, call 7 is the one to fail.
    Calls::Reset();
    ASSERT_EQ(EncodeTools::Encode(*encoder, settings, kPictures), 0);
    const auto entries = Calls::CallCounts();
    for (const auto& [entry, answers] : promised)
        EXPECT_TRUE(entries.contains(entry)) << entry;

    // Goes through the entries that the good run called and not just through the table, so an
    // entry that is new to the encoder is tried as well. Without a row it must not spoil the
    // encode.
    for (const auto& [entry, count] : entries) {
        // What these two leave alive when they fail can't be ended by anybody.
        if (entry == "nvEncDestroyEncoder" || entry == "cuCtxDestroy_v2")
            continue;
        const auto row = promised.find(entry);
        const Answers answers = row != promised.end() ? row->second : Answers{kSuccess, kSuccess};
        for (const bool isLast : {false, true}) {
            SCOPED_TRACE(entry + (isLast ? ", last call" : ", first call"));
            Calls::Reset();
            Calls::Fail(entry, {.call = isLast ? count : 1});
            refusals.Take();
            const int32_t answer = EncodeTools::Encode(*encoder, settings, kPictures);
            EXPECT_EQ(answer, isLast ? answers.atLastCall : answers.atFirstCall);
            if (answer != 0) {
                EXPECT_THAT(refusals.Take(), testing::SizeIs(1));
            }
            EXPECT_TRUE(encoder->IsAvailable());
            EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
        }
    }
    Calls::Reset();
    // After all those failures the same encoder must still write a whole film. The file is emptied
    // first, so that ExpectFilm can't judge what an earlier try left.
    std::filesystem::resize_file(path, 0);
    ASSERT_EQ(EncodeTools::Encode(*encoder, settings, kPictures), 0);
    ExpectFilm(kPictures, false);
}

TEST_P(NvidiaEncodeFailures, NobodyWaitsTwiceForAPictureThatDoesNotCome) {
    using namespace std::chrono_literals;
    EncodeLibrary library;
    ASSERT_EQ(library.Load(GetParam().sdk), 0);
    CudaContext::Failure failure{};
    const auto settings = MakeSettings(HwAccCodecType::H264, path);
    // The 20 ms given here are far shorter than the 1 s by which the coding is delayed below, so
    // the first wait must run out.
    const auto session = NvidiaEncodeSession::Start(
        library, GetParam().sdk, CudaContext::Create(failure),
        ToRequest(dynamic_cast<const H264EncodeSettings&>(*settings)), 20ms);
    ASSERT_TRUE(session);
    Calls::Delay(NvidiaVideoSDK::kCodePicture, {}, 1s);
    std::vector<int32_t> answers;
    // Pushes 0 to 3 answer without waiting. Push 4 is the first to wait and fails, and that
    // failure stays the answer of pushes 5 to 7 and of Finish.
    for (int i = 0; i < 8; ++i)
        answers.push_back(session->Push(EncodeTools::DrawPicture(*settings, i).view.planes[0], 0,
                                        EncodeTools::kWidth, EncodeTools::kHeight));
    // Five pictures are on their way before anybody waits for the first.
    EXPECT_THAT(answers,
                testing::ElementsAre(0, 0, 0, 0, EncoderStatus::kFailed, EncoderStatus::kFailed,
                                     EncoderStatus::kFailed, EncoderStatus::kFailed));
    EXPECT_EQ(session->Finish(), EncoderStatus::kFailed);
}

// Such an encoder isn't registered, and nothing of the driver's stays loaded.
TEST_P(NvidiaEncodeFailures, DriversWithoutAFittingEncoderLibrary) {
    using namespace quoncore::utility;
    constexpr const char* kName = NvidiaVideoSDK::kEncodeLibraryName;
    // Each case gets a new encoder. The load count is read before Terminate, so a failing
    // Initialize must itself let go of the library, and Terminate must still answer 0 afterwards.
    const auto expectStatus = [this](int32_t status, const NvidiaGeneration& generation) {
        EncoderNvidiaH264 encoder(generation);
        refusals.Take();
        EXPECT_EQ(encoder.Initialize(), status);
        EXPECT_THAT(refusals.Take(), testing::SizeIs(1));
        EXPECT_EQ(ModuleLoadCount(kName), 0u);
        EXPECT_EQ(encoder.Terminate(), 0);
    };
    HideModule(kName);
    expectStatus(EncoderStatus::kNoLibrary, GetParam().sdk);
    InstallModule(kName, {});
    expectStatus(EncoderStatus::kNoInterface, GetParam().sdk);
    // Entries of a V12 driver don't serve the V13 SDK. This case names that SDK itself, so it is
    // the same check for both parameters.
    InstallModule(kName,
                  NvidiaVideoSDK::EncodeLibraryEntries(NvidiaVideoSDK::DriverGeneration::V12));
    expectStatus(EncoderStatus::kNoInterface, kNvidiaSdkV13);
}
