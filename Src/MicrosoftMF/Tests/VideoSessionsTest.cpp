// What a decoder needs to begin, what it answers to callers, and what is left at the end.
#include "Machine.h"
#include "MicrosoftMF/MediaFoundationUse.h"
#include "Wendrix/HWDecoderLimits.h"

#include <quoncore/codeprofiler.h>
#include <quoncore/tracerecorder.h>

#include <gmock/gmock.h>
#include <Session/HostSession.h>

#include <atomic>
#include <climits>
#include <thread>

using namespace DecodeTools;
using namespace quonmediatypes;
using namespace Wendrix;
using testing::HasSubstr;
using enum CodecErrorType;

namespace {

// Tests of one decoder's life from begin to end. Sessions are counted across decoders, so a test
// that compares counts relies on the earlier ones having been ended or dropped.
class VideoSessions : public VideoTransformTest {
protected:
    // Open sessions of this vendor. Sessions that are UHD and those that aren't have separate
    // counts and separate limits.
    static int Count(bool isUHD) { return GetHWDecoderCount(CodecVendor::MediaFoundation, isUHD); }
    // Four pictures, encoded at the first call and then shared by the tests. A test that needs a
    // damaged film changes a copy.
    static const Film& FilmOnce() {
        static const Film film = MakeFilm(SmallFilm(FFmpegBridge::VideoCodec::H264), 4);
        return film;
    }
};

} // namespace

TEST_F(VideoSessions, DecoderIsRegisteredForItsCodecs) {
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::MFDecoderForH26x"), 4u);
    for (const CodecType type : kCodecTypes) {
        const auto decoder = Make(type);
        // Compares two conditions, so it fails both when H264 or HEVC gets no decoder and when
        // another type gets one.
        ASSERT_EQ(decoder != nullptr, type == CodecType::H264 || type == CodecType::HEVC);
        if (decoder) {
            EXPECT_EQ(decoder->GetCodecVendor(), CodecVendor::MediaFoundation);
        }
    }
}

TEST_F(VideoSessions, SizesAndFormats) {
    struct Case {
        CodecType type;
        int width, height, decodeWidth, decodeHeight;
        quonmediatypes::PixelFormat format;
        CodecErrorType answer;
        const char* trace;
    };
    using enum CodecType;
    // The first two numbers are the size of the frames, the next two the size to decode. 4096x2160
    // is the largest that begins; one column or one row more is refused. The trace is a part of
    // the expected text, so the empty one of the good HEVC rows matches anything.
    const Case kCases[] = {
        {H264, 64, 48, 4096, 2160, kPixelFormat_nv12, None,
         "Begin Decompression for MFT succeeded."},
        {H264, 64, 48, 4097, 2160, kPixelFormat_nv12, InvalidArgument, "height: 4097x2160"},
        {H264, 64, 48, 4096, 2161, kPixelFormat_nv12, InvalidArgument, "height: 4096x2161"},
        {H264, 64, 48, 0, 0, kPixelFormat_nv12, InvalidArgument, "Invalid width or height: 0x0"},
        {H264, 64, 48, -1, 48, kPixelFormat_nv12, InvalidArgument,
         "Unsupported codec type for MFT."},
        {H264, 0, 48, 64, 48, kPixelFormat_nv12, InvalidArgument, "mWidth: 0 mHeight: 48"},
        {H264, 64, INT_MIN, 64, 48, kPixelFormat_nv12, InvalidArgument, "mWidth: 64"},
        {H264, 64, 48, 64, 48, kPixelFormat_p010, InvalidArgument, "depth for H264 codec: 1"},
        {HEVC, 64, 48, 64, 48, kPixelFormat_PO1f, None, ""},
        {HEVC, 64, 48, 64, 48, kPixelFormat_nvi1, None, ""},
        {HEVC, 64, 48, 64, 48, kPixelFormat_Yvi7, InvalidArgument, "chroma:3 bit depth:0"},
        {HEVC, 64, 48, 64, 48, kPixelFormat_uyvy, InvalidArgument, "chroma:1 bit depth:0"},
        {HEVC, 64, 48, 64, 48, {}, InvalidArgument, "Unsupported format"},
    };
    for (const Case& one : kCases) {
        // Otherwise the message of an earlier row could satisfy this one.
        mTraces.clear();
        quoncore::proplist::PropList properties;
        properties.SetValue("DecodeWidth", one.decodeWidth);
        properties.SetValue("DecodeHeight", one.decodeHeight);
        const auto decoder = Make(one.type);
        EXPECT_EQ(decoder->BeginDecompression(one.width, one.height, one.format, {}, properties),
                  one.answer)
            << one.trace;
        EXPECT_THAT(mTraces, HasSubstr(one.trace));
        // Takes the count and sets it back to zero for the next row. The bool compares as 0 or 1,
        // so an error has to be announced exactly once and a success not at all.
        EXPECT_EQ(mFailures.exchange(0), one.answer != None) << one.trace;
        // One session while this decoder lives, none after a refusal. The first row decodes
        // 4096x2160 into 64x48 and still isn't counted as UHD, so the size to decode doesn't
        // decide that.
        EXPECT_EQ(Count(false), one.answer == None);
    }
    // Without DecodeWidth and DecodeHeight even a size and format that are otherwise accepted
    // can't begin.
    EXPECT_EQ(Make()->BeginDecompression(64, 48, kPixelFormat_nv12, {}, {}), InvalidArgument);
}

TEST_F(VideoSessions, NoMoreThanTheLimit) {
    for (const bool isUHD : {false, true}) {
        // One column separates the two kinds: 3839x2159 has 18 places, 3840x2159 has 8. The height
        // stays the same, so the width alone makes the difference.
        const int limit = isUHD ? 8 : 18, width = isUHD ? 3840 : 3839, height = 2159;
        // Keeps the decoders alive, and with them their sessions; a decoder dropped in the loop
        // would give its place back.
        std::vector<std::shared_ptr<DecompressorBase>> decoders;
        for (int i = 0; i < limit; ++i) {
            decoders.push_back(Make());
            ASSERT_EQ(Begin(*decoders.back(), width, height), None);
        }
        EXPECT_EQ(Begin(*Make(), width, height), Failed);
        // to_string turns the bool into 0 or 1. For the smaller size the text reads "UHD: 0,
        // Current count: 18, Max limit: 18": the refused session isn't in the count.
        EXPECT_THAT(mTraces,
                    HasSubstr("Instance count limit exceeded. UHD: " + std::to_string(isUHD) +
                              ", Current count: " + std::to_string(limit) +
                              ", Max limit: " + std::to_string(limit) + "\r\n"));
        // All places are taken here, so this can only succeed if the decoder's own place is freed
        // or used again.
        EXPECT_EQ(Begin(*decoders[0], width, height), None); // in the place of its former session
        // The second call finds no session and mustn't count down again: 18 becomes 17, not 16.
        decoders[1]->EndDecompression();
        decoders[1]->EndDecompression();
        EXPECT_EQ(Count(isUHD), limit - 1);
        // A refused begin has already ended the session before it, so the count falls once more,
        // from 17 to 16 or from 7 to 6.
        EXPECT_EQ(Begin(*decoders[2], 0, 0), InvalidArgument); // keeps none
        EXPECT_EQ(Count(isUHD), limit - 2);
    }
}

TEST_F(VideoSessions, WrongCalls) {
    const Film& film = FilmOnce();
    const Frame frame(kPixelFormat_nv12, kWidth, kHeight);
    // The session has to be open, or the refusals below would come from its absence and not from
    // the arguments.
    ASSERT_EQ(Begin(film), None);
    const auto samples = ToSamples(film.stream.samples);
    // Hands over the samples with the given number of frames, all of them the same frame, and
    // checks that a refusal counts as one failure and a success as none.
    const auto decode = [&](const CompressedSamples& run, size_t outputs, int width = kWidth) {
        const CodecErrorType answer = mDecoder->DecompressPixelsMultipleSamplesAsync(
            [](CodecErrorType, KPixHand) {}, run, width, kHeight, {},
            std::vector(outputs, frame.Handle()), {});
        EXPECT_EQ(mFailures.exchange(0), answer != None);
        return answer;
    };
    // An empty run is an error, not a success without work. So are four samples with three frames,
    // as each sample needs a frame of its own.
    EXPECT_EQ(decode({}, 0), Failed);
    EXPECT_EQ(decode(samples, 3), Failed);
    EXPECT_EQ(decode(samples, 4, -kWidth), InvalidArgument);
    // A missing sample and one of zero bytes get the same answer, and it differs from that for a
    // wrong number of frames.
    EXPECT_EQ(decode({nullptr}, 1), LimitReached);
    EXPECT_EQ(decode({quoncore::allocator::RecycledMemory::Create(0)}, 1), LimitReached);
    // The five refusals before it have left the session usable.
    EXPECT_EQ(decode(samples, 4), None);
    mDecoder->EndDecompression();
    // The same arguments that were just accepted now fail, because the session has ended. A cancel
    // has nothing to act on and returns false, and the call for a single sample is refused as
    // well.
    EXPECT_EQ(decode(samples, 4), Failed);
    EXPECT_FALSE(mDecoder->RequestCancel());
    KPixHand pixels = frame.Handle();
    EXPECT_EQ(mDecoder->DecompressPixels(samples[0]->Data(), samples[0]->Size(), kWidth, kHeight,
                                         kPixelFormat_nv12, pixels, {}),
              Failed);
}

TEST_F(VideoSessions, FramesThatCantTakeThePicture) {
    std::vector<std::string> assertions;
    // Collects the texts in a local vector by reference, so the sink is taken out again before the
    // test returns.
    quoncore::debug::SetAssertSink([&](const char*, int, const char*, const char*,
                                       std::string_view text) { assertions.emplace_back(text); });
    ASSERT_EQ(Begin(FilmOnce()), None);
    // Three formats that an nv12 picture isn't written to, then the right format with two columns
    // too many. Only the last is expected to raise the assertion about dimensions.
    const Frame frames[] = {{kPixelFormat_p010, kWidth, kHeight},
                            {kPixelFormat_Yvi7, kWidth, kHeight},
                            {kPixelFormat_bgra, kWidth, kHeight},
                            {kPixelFormat_nv12, kWidth + 2, kHeight}};
    for (size_t i = 0; i < 4; ++i) {
        const KPixHand pixels = frames[i].Handle();
        // The call itself succeeds, since the sample can be decoded. That the frame can't be
        // filled is told later, by the frame's own report.
        ASSERT_EQ(Decode(FilmOnce(), i, {&pixels, 1}), None);
    }
    // Waits for the reports, so that the sink is still there when the last frame is refused and
    // the checks below see all four.
    mDecoder->EndDecompression();
    quoncore::debug::SetAssertSink({});
    for (const Frame& frame : frames) {
        EXPECT_EQ(ReportsOf(frame), std::vector{BackEndFailed}) << frame.Format();
        // A new frame of the same format and size serves as the pattern: a refused frame must be
        // left as it was, not filled in part.
        EXPECT_EQ(frame.Contents(),
                  Frame(frame.Format(), frame.Width(), frame.Height()).Contents());
    }
    EXPECT_EQ(mFailures, 4);
    EXPECT_THAT(assertions, testing::ElementsAre(
                                "KPix dimensions should match the received output dimensions"));
}

TEST_F(VideoSessions, AnExceptionDoesntKeepAReportBack) {
    // Throws from within the filling of the frame, where the wrong width raises an assertion. The
    // report has to come out all the same, or the owner of the frame would wait for it without
    // end.
    quoncore::debug::SetAssertSink([](const char*, int, const char*, const char*,
                                      std::string_view) { throw std::bad_alloc(); });
    ASSERT_EQ(Begin(FilmOnce()), None);
    const Frame frame(kPixelFormat_nv12, kWidth + 2, kHeight);
    const KPixHand pixels = frame.Handle();
    ASSERT_EQ(Decode(FilmOnce(), 0, {&pixels, 1}), None);
    mDecoder->EndDecompression();
    quoncore::debug::SetAssertSink({});
    EXPECT_EQ(ReportsOf(frame), std::vector{BackEndFailed});
    EXPECT_EQ(mFailures, 1);
}

// Whoever gets an error may dispose of the frames at once.
TEST_F(VideoSessions, AFailedRunHasReportedItsFrames) {
    ASSERT_EQ(Begin(FilmOnce()), None);
    // Makes each Map slow, so that earlier pictures are still being copied when the run meets the
    // damaged sample.
    Calls::Delay("ID3D11DeviceContext.Map", {.count = Calls::kEvery},
                 std::chrono::milliseconds(20));
    // A copy, because the shared film has to stay whole for the other tests.
    Film damaged = FilmOnce();
    damaged.stream.samples[3].data.clear();
    const Frame frames[] = {{kPixelFormat_nv12, kWidth, kHeight},
                            {kPixelFormat_nv12, kWidth, kHeight},
                            {kPixelFormat_nv12, kWidth, kHeight},
                            {kPixelFormat_nv12, kWidth, kHeight}};
    std::vector<KPixHand> pixels;
    for (const Frame& frame : frames)
        pixels.push_back(frame.Handle());
    // The fourth sample is empty and ends the run with an error, while the three before it are
    // already on their way.
    EXPECT_EQ(Decode(damaged, 0, pixels), LimitReached);
    // Read straight after the call, without an EndDecompression: the failing run itself has to
    // wait for the three reports. The fourth frame gets none.
    EXPECT_EQ(mReports.size(), 3u);
}

TEST_F(VideoSessions, AnEndReportsWhatAReleaseDrops) {
    for (const bool isEnded : {true, false}) {
        const auto reports = std::make_shared<std::atomic<int>>(0); // one may still be on its way
        ASSERT_EQ(Begin(FilmOnce()), None);
        // Four copies at 50 ms each leave work undone when the decoder is dropped below.
        Calls::Delay("ID3D11DeviceContext.Map", {.count = Calls::kEvery},
                     std::chrono::milliseconds(50));
        const std::vector<Frame> frames(4, {kPixelFormat_nv12, kWidth, kHeight});
        std::vector<KPixHand> pixels;
        for (const Frame& frame : frames)
            pixels.push_back(frame.Handle());
        ASSERT_EQ(mDecoder->DecompressPixelsMultipleSamplesAsync(
                      [reports](CodecErrorType, KPixHand) { ++*reports; },
                      ToSamples(FilmOnce().stream.samples), kWidth, kHeight, {}, pixels, {}),
                  None);
        // An end waits until all four frames are reported. A mere release doesn't wait and drops
        // those that haven't been started.
        if (isEnded)
            mDecoder->EndDecompression();
        mDecoder.reset();
        // Expects four reports after an end and any other number after a release.
        EXPECT_EQ(*reports == 4, isEnded);
    }
}

// One for all sessions, until the process ends; also where COM runs in another mode.
TEST_F(VideoSessions, PlatformIsStartedOnce) {
    using namespace MFT;
    // Earlier tests may have left the platform running; the counts below need to begin at zero.
    ShutdownMediaFoundation();
    const auto starts = [] {
        return std::pair(Calls::AliveCount("COM start"),
                         Calls::AliveCount("Media Foundation start"));
    };
    ASSERT_EQ(starts(), std::pair(0l, 0l));
    // Whichever of the two starts fails, the other mustn't stay behind, which is why both counts
    // are zero after the two attempts.
    Calls::Fail("MFStartup");
    EXPECT_EQ(Begin(*Make(), 64, 48), Failed);
    Calls::Fail("CoInitializeEx");
    EXPECT_EQ(Begin(*Make(), 64, 48), Failed);
    EXPECT_EQ(starts(), std::pair(0l, 0l));

    std::vector<std::jthread> threads;
    // Four threads try to be the first. Both counts must still be one, though the threads that
    // asked are gone by then.
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([] { EXPECT_EQ(Begin(*Make(), 64, 48), None); });
    // Destroying the threads joins them, so the counts are read after the last begin.
    threads.clear();
    EXPECT_EQ(starts(), std::pair(1l, 1l));
    ShutdownMediaFoundation();
    // A second shutdown has nothing to end and mustn't take the counts below zero.
    ShutdownMediaFoundation();
    EXPECT_EQ(starts(), std::pair(0l, 0l));

    // Puts this thread into a mode that the platform can't change. Media Foundation still starts
    // once for the three sessions, but no COM start is held for it, hence the pair 0 and 1.
    ASSERT_EQ(CoInitializeEx(nullptr, MediaFoundation::kSingleThreaded), S_OK);
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(Begin(*Make(), 64, 48), None);
    EXPECT_EQ(starts(), std::pair(0l, 1l));
    ShutdownMediaFoundation();
    // A new thread has no mode yet, so this time COM is started too. It is joined before the
    // counts are read.
    std::jthread([] { StartupMediaFoundation(); }).join();
    EXPECT_EQ(starts(), std::pair(1l, 1l));
    ShutdownMediaFoundation(); // ends the other thread's mode, not this one's
    EXPECT_EQ(starts(), std::pair(0l, 0l));
    // The refusal proves that this thread is still in its first mode; S_OK would mean that the
    // shutdown had ended it. A refused call needs no counterpart, so one CoUninitialize is enough.
    EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), MediaFoundation::kOtherMode);
    CoUninitialize();
}

TEST_F(VideoSessions, TimesAreTaken) {
    auto& manager = quoncore::debug::CodeProfilerManager::Instance();
    // Has to be on before the decoder works. The logs are looked up with the same 6 further down.
    manager.SetConditional(true, 6);
    quoncore::debug::tracerecorder::StartRecording();
    ASSERT_EQ(Begin(FilmOnce()), None);
    // The upper half of the number is 5, the lower 32 bits are 7. Events are expected under tag 7,
    // so only the lower half gets there.
    mDecoder->SetTraceIdentifier(0x500000007);
    const Frame frame(kPixelFormat_nv12, kWidth, kHeight);
    ASSERT_EQ(Decode(FilmOnce(), 0, frame), None);
    // Filling the frame may still be going on; its event and times are complete only after the
    // end.
    mDecoder->EndDecompression();
    manager.SetConditional(false, 0);
    std::vector<std::string> begun;
    for (const auto& event : quoncore::debug::tracerecorder::StopRecording())
        if (event.begins && event.tag == 7)
            begun.push_back(event.sink->name + "/" + event.name);
    // One event for each step and none besides, in whatever order they began.
    EXPECT_THAT(begun, testing::UnorderedElementsAre(
                           "import.H26xDecoder.Sample-decode/MF Sample Decode: ",
                           "import.H26xDecoder.Frame-decode/MF Frame Decode: ",
                           "import.H26xDecoder.Populate-KPix/MF Populate KPix: "));
    // Asking for a log by a known name gives the one that was written to. A count of one shows
    // that each step was timed once for the one sample.
    for (const char* step :
         {"Total time to decompress sample", "Time taken to decode a single frame",
          "Total time to fill kpix", "Mapping and copying time"})
        EXPECT_EQ(
            manager.CreateNewProfileDataLog(std::string("Wendrix.H26xMFDecompressor::") + step, 6)
                .count,
            1u)
            << step;
}

// Each is left with frames on their way.
TEST(VideoHostSessions, ADecoderServesTheNextOne) {
    // There is no fixture here, so the test makes its own machine. Being declared first, it is
    // destroyed last, after the decoder.
    const TransformMachine machine;
    const Film film = MakeFilm(SmallFilm(FFmpegBridge::VideoCodec::H264), 4);
    quoncore::proplist::PropList properties;
    properties.SetValue("DecodeWidth", kWidth);
    properties.SetValue("DecodeHeight", kHeight);
    // Lives outside the loop: the second session of the host begins it again instead of making
    // another.
    std::shared_ptr<DecompressorBase> decoder;
    for (int i = 0; i < 2; ++i) {
        const auto good = std::make_shared<std::atomic<int>>(0);
        std::vector<Samples::Picture> frames;
        std::vector<KPixHand> pixels;
        for (size_t picture = 0; picture < film.stream.samples.size(); ++picture)
            pixels.push_back(frames.emplace_back(kPixelFormat_nv12, kWidth, kHeight).Handle());
        Calls::Delay("ID3D11DeviceContext.Map", {.count = Calls::kEvery},
                     std::chrono::milliseconds(20));
        {
            // Closing this at the end of the block has to bring in the reports, as nobody calls
            // EndDecompression.
            const Session::HostSession session;
            if (!decoder)
                CodecFactory::MakeDecompressor(CodecType::H264, decoder,
                                               CodecVendor::MediaFoundation);
            ASSERT_EQ(
                decoder->BeginDecompression(kWidth, kHeight, kPixelFormat_nv12, {}, properties),
                None);
            ASSERT_EQ(decoder->DecompressPixelsMultipleSamplesAsync(
                          [good](CodecErrorType answer, KPixHand) { *good += answer == None; },
                          ToSamples(film.stream.samples), kWidth, kHeight, {}, pixels, {}),
                      None);
        }
        // Read right after the session has closed, with no other wait. All four frames must be
        // reported as good, in the first round and in the second.
        EXPECT_EQ(*good, 4);
        Calls::Reset();
    }
}
