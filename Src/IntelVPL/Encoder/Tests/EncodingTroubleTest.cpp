// What the runtime may answer, and what becomes of the stream.
#include "IntelVPL/BusyWait.h"
#include "PipelineEncodes.h"

#include <gmock/gmock.h>

#include <chrono>

using namespace Wendrix;
using namespace std::chrono_literals;
using testing::ElementsAreArray;

namespace {

// The pipeline therefore has to wait for finished pictures during the stream, and not just while
// draining.
constexpr int kPictures = 16; // more than the ring holds
constexpr char kEncode[] = "MFXVideoENCODE_EncodeFrameAsync";
constexpr char kProcess[] = "MFXVideoVPP_RunFrameVPPAsync";
constexpr char kWait[] = "MFXVideoCORE_SyncOperation";

// A source of twice the size in both directions sends every frame through the scaler; without it
// the troubles of kProcess would have no call to strike.
EncodeParams Scaled(EncodeParams params) {
    params.Width = uint16_t(params.DstWidth * 2);
    params.Height = uint16_t(params.DstHeight * 2);
    return params;
}

} // namespace

TEST_F(PipelineTest, PatienceChangesNothing) {
    // Calls are numbered from 1. An encode without trouble uses one encoder call per picture, so
    // call kPictures + 1 is the first of the drain. A run of 40 needs many retries, more than a
    // fixed handful would cover.
    const struct {
        const char* name;
        const char* entry;
        Calls::Run run;
        std::optional<int64_t> answer; // else it only takes longer
    } cases[] = {
        {"busy encoder", kEncode, {.call = 2, .count = 40}, MFX_WRN_DEVICE_BUSY},
        {"busy in the drain", kEncode, {.call = kPictures + 1, .count = 40}, MFX_WRN_DEVICE_BUSY},
        {"another warning", kEncode, {.call = 3, .count = 2}, MFX_WRN_VIDEO_PARAM_CHANGED},
        {"more room at first", kEncode, {.call = 1, .count = 3}, MFX_ERR_NOT_ENOUGH_BUFFER},
        {"more room at the end", kEncode, {.call = kPictures + 1}, MFX_ERR_NOT_ENOUGH_BUFFER},
        {"busy scaler", kProcess, {.call = 2, .count = 40}, MFX_WRN_DEVICE_BUSY},
        {"scaler without output", kProcess, {.call = 3, .count = 2}, MFX_ERR_MORE_SURFACE},
        {"slow encoder", VPLRuntime::kEncodePicture, {.call = 1, .count = Calls::kEvery}, {}},
    };
    for (const uint32_t codec : {MFX_CODEC_AVC, MFX_CODEC_HEVC}) {
        const EncodeParams params = Scaled(MakeParams(codec));
        Calls::Reset();
        ASSERT_EQ(Encode(params, kPictures), MFX_ERR_NONE);
        // The undisturbed stream is the measure. Comparing bytes shows that a retry neither drops
        // nor repeats a picture, nor changes how one is coded.
        const Bytes expected = ReadStream();
        for (const auto& trouble : cases) {
            SCOPED_TRACE(trouble.name);
            // Removes the trouble of the case before, and starts the numbering of calls again so
            // that .call means the same in each case.
            Calls::Reset();
            if (trouble.answer)
                Calls::Fail(trouble.entry, trouble.run, trouble.answer);
            else
                Calls::Delay(trouble.entry, trouble.run, 3ms);
            EXPECT_EQ(Encode(params, kPictures), MFX_ERR_NONE);
            EXPECT_EQ(ReadStream(), expected);
        }
    }
}

// The scaler has taken the frame, and nothing comes of it: no surface is encoded that nobody wrote.
TEST_F(PipelineTest, AFrameMayBecomeNoPicture) {
    const EncodeParams params = Scaled(MakeParams(MFX_CODEC_AVC));
    Calls::Fail(kProcess, {.call = 3}, MFX_ERR_MORE_DATA);
    EXPECT_EQ(Encode(params, 5), MFX_ERR_NONE);
    // The third call of the scaler belongs to picture 2, which is missing here, while those after
    // it are encoded as usual.
    EXPECT_THAT(ReadNumbers(params), ElementsAreArray({0, 1, 3, 4}));
}

TEST_F(PipelineTest, EndsWhenTheGPUStaysBusy) {
    // Shortens the patience of the busy loops for this test, so that giving up takes about 30 ms
    // per case. The old limit is put back at the end; the checks between are EXPECTs, so a failed
    // one doesn't skip that line.
    const auto limit = IntelVPL::busyLimit.exchange(30ms);
    // Answers that are worth a retry for a while. When they never stop, each has to end as
    // MFX_ERR_DEVICE_FAILED and not in an endless loop.
    const std::pair<const char*, mfxStatus> answers[] = {{kEncode, MFX_WRN_DEVICE_BUSY},
                                                         {kProcess, MFX_WRN_DEVICE_BUSY},
                                                         {kProcess, MFX_ERR_MORE_SURFACE},
                                                         {kWait, MFX_WRN_IN_EXECUTION}};
    for (const auto& [entry, answer] : answers) {
        SCOPED_TRACE(entry);
        Calls::Reset();
        Calls::Fail(entry, {.count = Calls::kEvery}, answer);
        EXPECT_EQ(Encode(Scaled(MakeParams(MFX_CODEC_HEVC)), 1), MFX_ERR_DEVICE_FAILED);
    }
    IntelVPL::busyLimit = limit;
}

// Either somebody hears of it, or it makes no difference; and the next encode is sound.
TEST_F(PipelineTest, AFailureIsToldOrMended) {
    const EncodeParams params = Scaled(MakeParams(MFX_CODEC_AVC));
    // The first encode creates what outlives a pipeline. It would otherwise be counted in the
    // second one and look like a leak in the comparison of living objects.
    ASSERT_EQ(Encode(params, kPictures), MFX_ERR_NONE); // IVFA stays from here on
    Calls::Reset();
    ASSERT_EQ(Encode(params, kPictures), MFX_ERR_NONE);
    const Bytes expected = ReadStream();
    // A copy, since the loop below goes through it while Calls::Reset clears the counters.
    const auto counts = Calls::CallCounts();
    const std::map<std::string, int64_t> alive = Calls::AliveCounts();
    // Every entry that a sound encode uses fails once at its first, middle and last call. For 17
    // calls these are 1, 9 and 17; for a single call all three are 1, as rounding up keeps the
    // middle from being 0.
    for (const auto& [entry, count] : counts)
        for (const uint64_t call : {uint64_t(1), (count + 1) / 2, count}) {
            SCOPED_TRACE(entry + " " + std::to_string(call) + " of " + std::to_string(count));
            Calls::Reset();
            Calls::Fail(entry, {.call = call});
            const mfxStatus status = Encode(params, kPictures);
            // A failure that isn't reported must have left no trace in the stream. If it is
            // reported, the contents of the file don't matter.
            if (status == MFX_ERR_NONE) {
                EXPECT_EQ(ReadStream(), expected);
            }
            if (entry.starts_with("cl")) { // OpenCL is only the faster way
                EXPECT_EQ(status, MFX_ERR_NONE);
            }
            // Whatever the status, each object made on the way to the failure has to be released
            // again.
            EXPECT_EQ(Calls::AliveCounts(), alive);
        }
    Calls::Reset();
    EXPECT_EQ(Encode(params, kPictures), MFX_ERR_NONE);
    EXPECT_EQ(ReadStream(), expected);
}
