// What becomes of a request when runtime, stream or caller misbehave.
#include "DecoderTest.h"

#include "Hardware/HWDecoderSlot.h"

#include <AMF/Result.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>
#include <random>

using namespace Wendrix;
using namespace quonmediatypes;
using namespace FFmpegBridge;
using namespace TestFilms;
using enum VideoCodec;
using enum CodecErrorType;

namespace {

// Sends samples to an AMF decoder under planned runtime failures, damaged streams and wrong
// arguments, and checks what becomes of the requests. A request has two results: the value the
// call returns, and the answer its completion gives later, gathered in mAnswers. The tests
// therefore wait for as many answers as there were calls returning None before they look at a
// picture. Calls holds the planned failures and the call counts until it is reset, and mTraces
// collects the report lines, so tests with several rounds clear these between rounds.
class AMFDecoderRequests : public TracedDecoderTest {
protected:
    // Hands over one sample of the current stream with one output at the stream's own size. None
    // means that the sample was taken; whether the picture came out is known after
    // mAnswers.Wait().
    CodecErrorType DecodeOne(size_t sample, const Picture& picture) {
        const KPixHand output = picture.Handle();
        return Decode(sample, {&output, 1}, mSettings.width, mSettings.height);
    }
};

// One row of the table below: SubmitInput gives result for count calls in a row, and the decode
// call must then return answer.
struct PlannedAnswer {
    const char* name;
    amf::AMFResult result;
    uint64_t count;
    CodecErrorType answer;
    // Compared for equality with the whole trace, so the empty default demands that nothing is
    // reported.
    const char* report = "";
    // A second runtime entry that fails as well, for rows where the handling of the first result
    // makes a further call.
    const char* alsoFails = nullptr;
};

// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of
// PlannedAnswer. Without it a failing row would be printed as raw bytes.
void PrintTo(const PlannedAnswer& planned, std::ostream* stream) {
    *stream << planned.name;
}

class AMFRuntimeAnswers : public AMFDecoderRequests,
                          public testing::WithParamInterface<PlannedAnswer> {};

} // namespace

// Plays one planned row against a single sample, then decodes the same sample again to show that
// the session survives both a success and a refusal.
TEST_P(AMFRuntimeAnswers, SampleIsTakenOrRefused) {
    const PlannedAnswer& planned = GetParam();
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), 2));
    Calls::Fail("Decoder.SubmitInput", {.count = planned.count}, planned.result);
    if (planned.alsoFails)
        Calls::Fail(planned.alsoFails);
    const Picture picture = MakePicture();
    EXPECT_EQ(DecodeOne(0, picture), planned.answer);
    EXPECT_EQ(mTraces, planned.report);
    // A refused sample gets no completion, so waiting here for one would run into the time limit
    // of the wait or hang.
    if (planned.answer == None) {
        ASSERT_TRUE(mAnswers.Wait(1));
        EXPECT_EQ(mAnswers.Of(picture), std::vector{None});
        EXPECT_EQ(ReadPictureNumber(ViewOf(picture)), 0);
        // The decoder must offer the sample again after each planned result and stop once it is
        // taken: 999 full answers make 1000 calls.
        EXPECT_EQ(Calls::CallCount("Decoder.SubmitInput"), planned.count + 1);
    }
    Calls::Reset(); // the next one goes well, and nobody waits for the one that was refused
    const Picture next = MakePicture();
    EXPECT_EQ(DecodeOne(0, next), None);
    // Answers add up over both requests: two if the first was taken, one if it was refused.
    ASSERT_TRUE(mAnswers.Wait(planned.answer == None ? 2 : 1));
    EXPECT_EQ(mAnswers.Of(next), std::vector{None});
}

// 999 and 1000 full answers mark the edge where the decoder gives up. A changed resolution as the
// 1000th result must still be followed by another attempt, so that row expects None after 1001
// calls. The names become part of the test names, so they must be unique and made of letters,
// digits or underscores.
INSTANTIATE_TEST_SUITE_P(
    Answers, AMFRuntimeAnswers,
    testing::Values(
        PlannedAnswer{"AlmostAlwaysFull", amf::AMF_INPUT_FULL, 999, None},
        PlannedAnswer{"AlwaysFull", amf::AMF_INPUT_FULL, 1000, Failed,
                      "Decoder SubmitInput() failed, AMFError: 25\r\n"},
        PlannedAnswer{"NoFreeSurfaces", amf::AMF_DECODER_NO_FREE_SURFACES, 3, None},
        PlannedAnswer{"NewSize", amf::AMF_RESOLUTION_CHANGED, 1, None},
        PlannedAnswer{"NewSizeUnknown", amf::AMF_RESOLUTION_CHANGED, 1, None, "",
                      "Decoder.GetProperty"},
        PlannedAnswer{"NewSizeAtTheLastAttempt", amf::AMF_RESOLUTION_CHANGED, 1000, None},
        PlannedAnswer{"NewSizeRefused", amf::AMF_RESOLUTION_CHANGED, 1, FallBackToSoftware,
                      "ReInit() failed, Expression: false\r\n", "Decoder.ReInit"},
        PlannedAnswer{"NeedsMore", amf::AMF_NEED_MORE_INPUT, 1, FallBackToSoftware,
                      "need more input, should not happen, Expression: false\r\n"},
        PlannedAnswer{"Failed", amf::AMF_FAILED, 1, Failed,
                      "Decoder SubmitInput() failed, AMFError: 7\r\n"}),
    [](const auto& planned) { return std::string(planned.param.name); });

// Results of QueryOutput that mean "nothing yet" may repeat 700 times, and even a plain failure
// may repeat 100 times, without harm to a picture. A failure that stays must reach the requests
// already taken as BackEndFailed.
TEST_F(AMFDecoderRequests, ErrorsOfTheOutputPassOrStay) {
    constexpr size_t kFrames = 3;
    const struct {
        amf::AMFResult result;
        uint64_t count;
        const char* report; // empty when it passes
    } kCases[] = {
        {amf::AMF_REPEAT, 700, ""},
        {amf::AMF_NEED_MORE_INPUT, 700, ""},
        {amf::AMF_END_OF_STREAM, 700, ""},
        {amf::AMF_FAILED, 100, ""},
        {amf::AMF_FAILED, Calls::kEvery, "Decoder QueryOutput() failed, AMFError: 7\r\n"},
    };
    for (const auto& [result, count, report] : kCases) {
        SCOPED_TRACE(result);
        const bool passes = std::string_view(report).empty();
        ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), 8));
        // Begin is called anew for each row, and pictures or reports of the former row must not
        // count towards this one.
        mAnswers = {};
        mTraces.clear();
        // Counted in calls, not in samples: one picture may see many of these results while the
        // output is polled.
        Calls::Fail("Decoder.QueryOutput", {.count = count}, result);
        const Picture pictures[kFrames] = {MakePicture(), MakePicture(), MakePicture()};
        size_t taken = 0;
        // Stops at the first refusal, so taken is both the number of answers to expect and the
        // index of the first picture that was not accepted.
        while (taken < kFrames && DecodeOne(taken, pictures[taken]) == None)
            ++taken;
        EXPECT_TRUE(taken == kFrames || !passes); // a busy machine may find the error first
        ASSERT_TRUE(mAnswers.Wait(taken));
        // StartsWith allows further lines after the first, but an empty report matches anything;
        // the next check is what demands silence when the error passes.
        EXPECT_THAT(mTraces, testing::StartsWith(report));
        EXPECT_EQ(mTraces.empty(), passes) << mTraces;
        // Accepted requests must be answered exactly once even when the card fails for good, or
        // their callers would wait forever.
        for (size_t i = 0; i < taken; ++i)
            EXPECT_EQ(mAnswers.Of(pictures[i]), std::vector{passes ? None : BackEndFailed});
        // Of a card that was lost the session's thread may tell before the call does.
        const CodecErrorType next = DecodeOne(kFrames, pictures[0]);
        // A refusal is accepted here just for the lasting failure; after an error that passed, the
        // session has to go on taking samples.
        EXPECT_TRUE(next == None || (next == Failed && !passes)) << int(next);
        // With three taken and a fourth accepted this waits for 4 answers, with the fourth refused
        // for 3.
        ASSERT_TRUE(mAnswers.Wait(taken + (next == None)));
        if (next == None) {
            // pictures[0] may have been used before, so the last of its answers belongs to this
            // request.
            EXPECT_EQ(mAnswers.Of(pictures[0]).back(), passes ? None : BackEndFailed);
        }
        // The decoder goes while its planned failure is still in force; the reset then clears the
        // plan, so the next Begin starts without it.
        mDecoder.reset();
        Calls::Reset();
    }
}

// The decoder's category has one line for each, which says why.
TEST_F(AMFDecoderRequests, RefusalsTellTheirReasonOnce) {
    // Three samples, which the row with two frames relies on for its message.
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), 3));
    const auto completion = mAnswers.Completion();
    const Picture picture = MakePicture();
    // Begins on a new decoder, so a refused beginning leaves the session of mDecoder untouched for
    // the later rows.
    const auto begin = [&](int width, int height, const quonmediatypes::PixelFormat& format) {
        return MakeDecoder(CodecType::H264)->BeginDecompression(width, height, format, {}, {});
    };
    const auto decode = [&](DecompressorBase& decoder, const auto& tell, const Bytes& sample) {
        KPixHand output = picture.Handle();
        return decoder.DecompressPixelsAsync(tell, sample.data(), sample.size(), 162, 90, mFormat,
                                             output, {});
    };
    // A count and a handle make a vector of that many copies of the handle, not a list of two
    // entries.
    const auto decodeAll = [&](const auto& tell, size_t frames) {
        return mDecoder->DecompressPixelsMultipleSamplesAsync(
            tell, ToSamples(mStream.samples), 162, 90, mFormat, {frames, picture.Handle()}, {});
    };
    // This request is accepted and fails later, so its completion's answer is returned in place of
    // the call's, and the table can treat it like the other rows.
    const auto hear = [&](const Bytes& sample) {
        const size_t before = mAnswers.Count();
        EXPECT_EQ(decode(*mDecoder, completion, sample), None);
        EXPECT_TRUE(mAnswers.Wait(before + 1));
        return mAnswers.Of(picture).back();
    };
    const Bytes& sample = mStream.samples[0].data;
    const DecompressorBase::Completion nobody;
    const struct {
        std::function<CodecErrorType()> request;
        CodecErrorType answer;
        const char* reason;
    } kCases[] = {
        {[&] { return begin(162, 90, kPixelFormat_bgra); }, Failed, "unsupported format"},
        {[&] { return begin(162, 90, kPixelFormat_p010); }, Failed, "unsupported format"},
        {[&] { return begin(0, 90, mFormat); }, InvalidArgument, "no size"},
        {[&] { return begin(5000, 90, mFormat); }, InvalidArgument, "Resolution Not Supported"},
        {[&] {
             // The slots are held until the lambda returns, which is after begin has run. A
             // 1920x1080 session then finds 12 of 12 taken, and the slots are free again for the
             // next row.
             const auto others = Hardware::HWDecoderSlot::Take(CodecVendor::AMD, false, 12);
             return begin(1920, 1080, mFormat);
         },
         Failed, "instance count: 12 maximum number:12"},
        {[&] { return decode(*MakeDecoder(CodecType::H264), completion, sample); }, InvalidArgument,
         "decompression hasn't begun"},
        {[&] { return decode(*mDecoder, nobody, sample); }, InvalidArgument, "no completion"},
        {[&] { return decode(*mDecoder, completion, {}); }, InvalidArgument, "an empty sample"},
        {[&] {
             KPixHand output = picture.Handle();
             return mDecoder->DecompressPixels(sample.data(), sample.size(), 162, 90, mFormat,
                                               output, {});
         },
         Failed, "through completions alone"},
        {[&] { return decodeAll(nobody, 3); }, InvalidArgument, "no completion"},
        {[&] { return decodeAll(completion, 2); }, Failed, "3 samples, but 2 frames"},
        {[&] { return hear(mStream.parameterSets); }, BackEndFailed, "The sample has no picture"},
    };
    for (const auto& [request, answer, reason] : kCases) {
        // Cleared per row, because the newline count below covers the whole trace.
        mTraces.clear();
        EXPECT_EQ(request(), answer) << reason;
        EXPECT_THAT(mTraces, testing::HasSubstr(reason));
        // One newline means one line: the reason must not be reported again by a caller further
        // up.
        EXPECT_EQ(std::ranges::count(mTraces, '\n'), 1) << mTraces;
    }
}

// What the card answers to a context from before is no failure, unless it is still away.
TEST_F(AMFDecoderRequests, ABeginningLooksForTheCardAnew) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), 1));
    const auto begin = [&] { return mDecoder->BeginDecompression(162, 90, mFormat, {}, {}); };
    // The session is ended first, so the removal meets a decoder that holds a context but decodes
    // nothing.
    mDecoder->EndDecompression();
    {
        // The device is away until the end of this block, so both an existing decoder and the
        // making of a new one must fail.
        const AMFRuntime::DeviceRemoval removal;
        EXPECT_EQ(begin(), Failed);
        EXPECT_EQ(mTraces, "AMF runtime failed to Initialize DX11, AMFError: 6\r\n");
        EXPECT_FALSE(MakeDecoder(CodecType::H264));
    }
    mTraces.clear();
    // The first round begins after the removal in the block above, the second after the one at the
    // end of the first round. Both must find a working device without a report.
    for (int absence = 0; absence < 2; ++absence) {
        EXPECT_EQ(begin(), None);
        mDecoder->EndDecompression();
        // Declared last, it is destroyed at once at the end of the round: the device goes and
        // returns between two sessions.
        const AMFRuntime::DeviceRemoval unnoticed;
    }
    EXPECT_EQ(mTraces, "");
}

// The calls accept these outputs, and the fault shows in the completion. One bad picture must not
// spoil the following ones, so the good one comes last.
TEST_F(AMFDecoderRequests, PicturesThatCannotBeDelivered) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), 4));
    const int width = mSettings.width, height = mSettings.height;
    const auto request = [&](const Picture& picture, int requestWidth) {
        KPixHand output = picture.Handle();
        const auto& sample = mStream.samples[0].data;
        return mDecoder->DecompressPixelsAsync(mAnswers.Completion(), sample.data(), sample.size(),
                                               requestWidth, height, mFormat, output, {});
    };
    // The loop depends on this order: index 4 is a fitting picture whose conversion is made to
    // fail, index 5 is the one that must succeed.
    const Picture kFrames[] = {{mFormat, width - 1, height},       // too small
                               {mFormat, width, height - 1},       //
                               {kPixelFormat_uyvy, width, height}, // another layout
                               {kPixelFormat_nv11, width, height}, // another matrix
                               {mFormat, width, height},           MakePicture()};
    for (size_t i = 0; i < std::size(kFrames); ++i) {
        if (i == 4)
            Calls::Fail("Converter.SubmitInput");
        const bool isGood = i == 5;
        // Index 4 asks for half the width, so that the converter is needed and its planned failure
        // is met.
        EXPECT_EQ(request(kFrames[i], i == 4 ? width / 2 : width), None);
        ASSERT_TRUE(mAnswers.Wait(i + 1));
        EXPECT_EQ(mAnswers.Of(kFrames[i]), std::vector{isGood ? None : Failed}) << i;
        const Bytes contents = kFrames[i].Contents();
        // A failed picture must keep the fill value in each of its bytes, so partial writes are
        // caught too. For the good one at least one byte has to differ.
        EXPECT_EQ(std::ranges::all_of(contents, [](uint8_t b) { return b == Picture::kUnwritten; }),
                  !isGood)
            << i;
    }
}

TEST_F(AMFDecoderRequests, RefusedSizeLeavesTheFormerOne) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), 4));
    const Picture picture = MakePicture();
    const KPixHand output = picture.Handle();
    // Zero, negative and too large widths are turned down by the call itself, so none of them may
    // leave an answer behind.
    for (const int width : {0, -7, 100000})
        EXPECT_EQ(Decode(0, {&output, 1}, width, 40), InvalidArgument) << width;
    EXPECT_EQ(Decode(0, {&output, 1}, mSettings.width / 2, mSettings.height / 2), None);
    ASSERT_TRUE(mAnswers.Wait(1));
    // The same picture served four requests and has one answer, that of the half-size request.
    EXPECT_EQ(mAnswers.Of(picture), std::vector{None});
}

TEST_F(AMFDecoderRequests, OnlyDuringASession) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), 3));
    const Picture picture = MakePicture();
    // Two states without a session are tried: one that has ended, and a new decoder that has not
    // begun.
    mDecoder->EndDecompression();
    EXPECT_EQ(DecodeOne(0, picture), InvalidArgument);
    mDecoder = MakeDecoder(CodecType::H264);
    EXPECT_EQ(DecodeOne(0, picture), InvalidArgument);
    ASSERT_NO_FATAL_FAILURE(BeginDecoder(CodecType::H264));
    EXPECT_EQ(mDecoder->DecompressPixelsMultipleSamplesAsync(mAnswers.Completion(),
                                                             ToSamples(mStream.samples), 162, 90,
                                                             mFormat, {picture.Handle()}, {}),
              Failed); // fewer frames than samples
    // Three null frames match the three samples, so the missing completion is the fault left to
    // find.
    EXPECT_EQ(mDecoder->DecompressPixelsMultipleSamplesAsync({}, ToSamples(mStream.samples), 162,
                                                             90, mFormat, {3, nullptr}, {}),
              InvalidArgument); // nobody to tell
    // Refused requests are told by the return value alone; a completion as well would answer them
    // twice.
    EXPECT_EQ(mAnswers.Count(), 0u);
}

// Null data with no output asks the decoder to give out what it holds. Doing so after each of six
// samples also shows that decoding goes on after a drain.
TEST_F(AMFDecoderRequests, EmptySampleDrains) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), 6));
    KPixHand none = nullptr;
    std::vector<Picture> pictures;
    for (size_t i = 0; i < 6; ++i) {
        const Picture& picture = pictures.emplace_back(MakePicture());
        ASSERT_EQ(DecodeOne(i, picture), None);
        const auto drain = [&](KPixHand& output) {
            return mDecoder->DecompressPixelsAsync(mAnswers.Completion(), nullptr, 0, 162, 90,
                                                   mFormat, output, {});
        };
        KPixHand output = picture.Handle();
        EXPECT_EQ(drain(none), None);
        // A drain makes no picture of its own, so an output given with an empty sample is an
        // error.
        EXPECT_EQ(drain(output), InvalidArgument);
        ASSERT_TRUE(mAnswers.Wait(i + 1));
        EXPECT_EQ(mAnswers.Of(picture), std::vector{None}) << i;
    }
}

// With null outputs the decoder may leave out samples that no other picture depends on; the B
// pictures set here provide them.
TEST_F(AMFDecoderRequests, SamplesThatNobodyNeedsAreLeftOut) {
    VideoSettings settings = SmallFilm(H264);
    settings.rateControl = RateControl::ConstantQuality;
    settings.bPictures = 2;
    settings.keyDistance = 0;
    ASSERT_NO_FATAL_FAILURE(Begin(settings, 13));
    const std::vector<KPixHand> nobody(13, nullptr);
    // The reset follows BeginDecoder, so the count covers the submissions of this one decode call.
    const auto submitted = [&](CodecType type) {
        BeginDecoder(type);
        Calls::Reset();
        EXPECT_EQ(Decode(0, nobody, 162, 90), None);
        return Calls::CallCount("Decoder.SubmitInput");
    };
    // A busy decoder is offered a sample again, which counts once more.
    uint64_t count = 13;
    // Starting at 13 lets the loop run at least once; it ends at the first count below 13, or
    // after five tries.
    for (int tries = 0; tries < 5 && count >= 13; ++tries)
        count = submitted(CodecType::H264);
    EXPECT_LT(count, 13u);
    // MatchesRegex covers the whole trace, so other reports fail here, while the repetition allows
    // one line per try.
    EXPECT_THAT(mTraces,
                testing::MatchesRegex("(Skipped Decoding for [0-9]+ frames out of 13\r\n)+"));
    // The same stream opened as AVCIntra must be submitted in full; repeated offers can push the
    // count above 13.
    EXPECT_GE(submitted(CodecType::AVCIntra), 13u);
}

// What the decoder has to guess is no picture, and its neighbours are unharmed.
TEST_F(AMFDecoderRequests, HalfASampleHasNoPicture) {
    for (const VideoCodec codec : {H264, HEVC}) {
        VideoSettings settings = SmallFilm(codec);
        // Makes the pictures independent of each other, so damage to the middle one has no way to
        // spread.
        settings.keyDistance = 1;
        ASSERT_NO_FATAL_FAILURE(Begin(settings, 3));
        // Cut after Begin, since DecodeOne reads from mStream at the time of the request.
        Bytes& cut = mStream.samples[1].data;
        cut.resize(cut.size() / 2);
        mAnswers = {};
        const Picture pictures[] = {MakePicture(), MakePicture(), MakePicture()};
        // The damage is not seen at submission: all three samples are taken, and the middle one
        // fails in its completion.
        for (size_t i = 0; i < 3; ++i)
            ASSERT_EQ(DecodeOne(i, pictures[i]), None);
        ASSERT_TRUE(mAnswers.Wait(3));
        for (size_t i = 0; i < 3; ++i)
            EXPECT_EQ(mAnswers.Of(pictures[i]), std::vector{i == 1 ? BackEndFailed : None}) << i;
    }
}

// Two thousand changes in samples, cuts, and samples of the other codec.
TEST_F(AMFDecoderRequests, EveryDamagedSampleThatIsTakenIsAnsweredOnce) {
    // The fixed seed gives the same damage in each run, so a failing round can be repeated.
    std::mt19937 random(16);
    // Indexed by whether the codec is HEVC: an H264 stream gets entry 0, HEVC samples, and an HEVC
    // stream entry 1, H264 samples.
    const VideoSamples foreign[] = {MakeVideoSamples(SmallFilm(HEVC), 12),
                                    MakeVideoSamples(SmallFilm(H264), 12)};
    size_t pictures = 0, failures = 0;
    for (const VideoCodec codec : {H264, HEVC}) {
        ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(codec), 12));
        const VideoSamples whole = mStream;
        for (int round = 0; round < 25; ++round) {
            // Damage does not pile up over rounds; 2 codecs, 25 rounds and 40 changes give the
            // 2000.
            mStream = whole;
            for (int change = 0; change < 40; ++change) {
                // Change 0 replaces a sample, changes 10, 20 and 30 shorten one, and the other 36
                // flip a single bit. A cut leaves at least one byte, because an empty sample would
                // be a drain request and the next modulo would divide by zero.
                Bytes& data = mStream.samples[random() % 12].data;
                if (change == 0)
                    data = foreign[codec == HEVC].samples[random() % 12].data;
                else if (change % 10 == 0)
                    data.resize(1 + random() % data.size());
                else
                    data[random() % data.size()] ^= uint8_t(1u << random() % 8);
            }
            ASSERT_NO_FATAL_FAILURE(BeginDecoder(TypeOf(codec)));
            mAnswers = {};
            std::vector<Picture> frames;
            size_t taken = 0;
            for (size_t i = 0; i < 12; ++i) {
                frames.push_back(MakePicture());
                taken += DecodeOne(i, frames.back()) == None;
            }
            ASSERT_TRUE(mAnswers.Wait(taken)) << round;
            // Wait may return as soon as enough answers are there; ending the session first lets
            // the exact count below catch an extra one.
            mDecoder->EndDecompression();
            EXPECT_EQ(mAnswers.Count(), taken);
            for (const Picture& frame : frames)
                for (const CodecErrorType answer : mAnswers.Of(frame))
                    ++(answer == None ? pictures : failures);
        }
    }
    mDecoder.reset();
    // Out of at most 600 requests, both outcomes must be frequent, or the damage would be too mild
    // or too harsh to show anything.
    EXPECT_GT(pictures, 50u);
    EXPECT_GT(failures, 50u);
    EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
}
