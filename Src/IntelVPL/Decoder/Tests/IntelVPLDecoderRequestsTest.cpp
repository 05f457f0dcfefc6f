// What becomes of a request when runtime, GPU, stream or caller misbehave.
#include "Decodes.h"
#include "IntelVPL/BusyWait.h"
#include "IntelVPL/Decoder/SurfacePool.h"

#include <Dravik/SoftwareDevice.h>
#include <Tarvel/Frames.h>

#include <gmock/gmock.h>
#include <vpl/mfxdefs.h>

#include <atomic>
#include <random>

using namespace FFmpegBridge;
using namespace quonmediatypes;
using namespace Wendrix;
using enum VideoCodec;
using enum CodecErrorType;

namespace {

const Film& IntraFilm() {
    static const Film film = [] {
        VideoSettings settings = DecodeTools::SmallFilm(H264);
        settings.keyDistance = 1;
        return MakeFilm(settings, 6);
    }();
    return film;
}

class IntelDecoderRequests : public testing::WithParamInterface<Road>, public IntelDecoderTest {
protected:
    IntelDecoderRequests() : IntelDecoderTest(GetParam()) {}

    static Frame MakeFrame(const PixelFormat& format = kPixelFormat_nv12) {
        return {format, DecodeTools::kWidth, DecodeTools::kHeight};
    }
    static bool IsRight(const Frame& frame, size_t number) {
        return frame.Contents() == ExpectFrame(IntraFilm().pictures[number].view, frame);
    }
};

INSTANTIATE_TEST_SUITE_P(Roads, IntelDecoderRequests, testing::ValuesIn(kRoads),
                         [](const auto& road) { return std::string(road.param.name); });

class BusyLimit {
public:
    explicit BusyLimit(std::chrono::milliseconds limit)
        : mFormer(IntelVPL::busyLimit.exchange(limit)) {}
    ~BusyLimit() { IntelVPL::busyLimit = mFormer; }

private:
    const std::chrono::milliseconds mFormer;
};

class IntelDecoderCard : public IntelDecoderTest {
protected:
    static Frame MakeFrame() {
        return {kPixelFormat_nv12, DecodeTools::kWidth, DecodeTools::kHeight};
    }
};

} // namespace

// The first and the last call of every entry that a film needs.
TEST_P(IntelDecoderRequests, EachCallFailsOnce) {
    const Film& film = IntraFilm();
    FailureTraces traces;
    // Whether every frame was answered and every picture that counts as good is so.
    const auto decodeFilm = [&](bool expectsAll) {
        mReports = {};
        const CodecErrorType begun = Begin(film, kPixelFormat_nv12);
        if (begun != None) {
            EXPECT_THAT(begun, testing::AnyOf(InvalidArgument, LimitReached));
            EXPECT_EQ(traces.Take().size(), 1u);
            return;
        }
        size_t taken = 0, good = 0;
        std::vector<Frame> frames; // until the end: reports know them by their handles
        for (size_t i = 0; i < film.pictures.size(); ++i) {
            const Frame& frame = frames.emplace_back(MakeFrame());
            if (Decode(film, i, frame) != None)
                continue;
            ASSERT_TRUE(mReports.Wait(++taken));
            if (mReports.Has(frame, None)) {
                ++good;
                EXPECT_TRUE(IsRight(frame, i)) << i;
            }
        }
        EXPECT_EQ(mReports.Count(), taken);
        EXPECT_GE(good, film.pictures.size() - (expectsAll ? 0 : 1));
        EXPECT_EQ(traces.Take().size(), film.pictures.size() - good);
    };
    decodeFilm(true); // makes what the process keeps
    mDecoder.reset();
    Calls::Reset();
    decodeFilm(true);
    mDecoder.reset();
    const std::map<std::string, uint64_t> calls = Calls::CallCounts();
    ASSERT_GT(calls.size(), 10u);
    for (const auto& [entry, count] : calls)
        for (const uint64_t call : std::set<uint64_t>{1, count}) {
            SCOPED_TRACE(testing::Message() << entry << " " << call << " of " << count);
            Calls::Reset();
            Calls::Fail(entry, {.call = call});
            decodeFilm(false);
            Calls::Reset();
            decodeFilm(true);
            mDecoder.reset();
            EXPECT_EQ(Calls::AliveCount("VPL session"), 0);
        }
}

TEST_P(IntelDecoderRequests, FramesThatCantTakeAPictureAreAnswered) {
    ASSERT_EQ(Begin(IntraFilm(), kPixelFormat_nv12), None);
    const Frame frames[]{MakeFrame(kPixelFormat_bgra), MakeFrame(kPixelFormat_v210),
                         MakeFrame(kPixelFormat_Y210), {kPixelFormat_nv12, 168, 90},
                         {kPixelFormat_nv12, 81, 90},  {kPixelFormat_nv12, 2, 2}};
    for (size_t i = 0; i < std::size(frames); ++i) {
        ASSERT_EQ(Decode(IntraFilm(), i, frames[i]), None);
        ASSERT_TRUE(mReports.Wait(i + 1));
        EXPECT_TRUE(mReports.Has(frames[i], Failed)) << i;
        EXPECT_TRUE(frames[i].Contents() ==
                    Frame(frames[i].Format(), frames[i].Width(), frames[i].Height()).Contents());
    }
    const Frame frame = MakeFrame();
    ASSERT_EQ(Decode(IntraFilm(), 0, frame), None);
    ASSERT_TRUE(mReports.Wait(std::size(frames) + 1));
    EXPECT_TRUE(IsRight(frame, 0));
}

TEST_F(IntelDecoderCard, CallersMistakes) {
    const Film& film = IntraFilm();
    const Frame frame = MakeFrame();
    const auto samples = DecodeTools::ToSamples(film.stream.samples);
    const auto decode = [&](const DecompressorBase::Completion& completion,
                            const CompressedSamples& given, const std::vector<KPixHand>& frames) {
        return mDecoder->DecompressPixelsMultipleSamplesAsync(completion, given, 162, 90, {},
                                                              frames, {});
    };
    FailureTraces traces;
    const auto isRefused = [&](const DecompressorBase::Completion& completion,
                               const CompressedSamples& given) {
        return decode(completion, given, {frame.Handle()}) == Failed && traces.Take().size() == 1;
    };
    mDecoder = Make(CodecType::H264);
    EXPECT_TRUE(isRefused(mReports.Completion(), {samples[0]}));
    ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
    EXPECT_TRUE(isRefused({}, {samples[0]}));
    EXPECT_TRUE(isRefused(mReports.Completion(), {}));
    EXPECT_TRUE(isRefused(mReports.Completion(), samples));
    EXPECT_TRUE(isRefused(mReports.Completion(), {nullptr}));
    EXPECT_EQ(decode(mReports.Completion(), {nullptr}, {nullptr}), None);
    EXPECT_EQ(decode({}, {samples[0]}, {nullptr}), None); // nobody would be called
    EXPECT_EQ(mReports.Count(), 0u);
}

// A run ends at the sample without a picture, and by then the frames before are there.
TEST_F(IntelDecoderCard, AFailedRunLeavesNoFrameBehind) {
    const Film& film = IntraFilm();
    VideoSettings larger = film.settings;
    larger.width = 320;
    const Film other = MakeFilm(larger, 1);
    CompressedSamples samples = DecodeTools::ToSamples(film.stream.samples);
    samples[4] = DecodeTools::ToMemory(other.stream.samples[0].data);
    ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
    Calls::Delay(VPLRuntime::kDecodePicture, {.count = Calls::kEvery},
                 std::chrono::milliseconds(20));
    std::vector<Frame> frames;
    std::vector<KPixHand> pixels;
    for (size_t i = 0; i < samples.size(); ++i)
        pixels.push_back(frames.emplace_back(MakeFrame()).Handle());
    EXPECT_EQ(mDecoder->DecompressPixelsMultipleSamplesAsync(mReports.Completion(), samples, 162,
                                                             90, {}, pixels, {}),
              Failed);
    EXPECT_EQ(mReports.Count(), 4u);
    for (size_t i = 0; i < 4; ++i)
        EXPECT_TRUE(frames[i].Contents() == ExpectFrame(film.pictures[i].view, frames[i])) << i;
}

TEST_F(IntelDecoderCard, SamplesThatNobodyNeedsAreLeftOut) {
    VideoSettings settings = DecodeTools::SmallFilm(H264);
    settings.rateControl = RateControl::ConstantQuality;
    settings.bPictures = 2;
    settings.keyDistance = 0;
    const Film film = MakeFilm(settings, 13);
    const std::vector<KPixHand> nobody(13, nullptr);
    for (const CodecType type : {CodecType::H264, CodecType::AVCIntra}) {
        mDecoder = Make(type);
        ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
        Calls::Reset();
        EXPECT_EQ(Decode(film, 0, nobody), None);
        const uint64_t calls = Calls::CallCount("MFXVideoDECODE_DecodeFrameAsync");
        EXPECT_EQ(calls < 13, type == CodecType::H264) << calls;
    }
    mDecoder.reset();
    EXPECT_EQ(mReports.Count(), 0u);
}

// Pictures before the first key picture have nothing to refer to.
TEST_F(IntelDecoderCard, BeginsInTheMiddle) {
    VideoSettings settings = DecodeTools::SmallFilm(HEVC);
    settings.keyDistance = 4;
    settings.bPictures = 0;
    const Film film = MakeFilm(settings, 8);
    ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
    std::vector<Frame> frames;
    for (size_t i = 1; i < 8; ++i) {
        const Frame& frame = frames.emplace_back(MakeFrame());
        ASSERT_EQ(Decode(film, i, frame), None) << i; // those behind it are taken, too
        ASSERT_TRUE(mReports.Wait(i));
        EXPECT_TRUE(mReports.Has(frame, i < 4 ? Failed : None)) << i;
        if (i >= 4) {
            EXPECT_TRUE(frame.Contents() == ExpectFrame(film.pictures[i].view, frame)) << i;
        }
    }
}

TEST_F(IntelDecoderCard, ABusyRuntimeIsWaitedForButNotForEver) {
    const Film& film = IntraFilm();
    ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
    Calls::Fail("MFXVideoDECODE_DecodeFrameAsync", {.count = 20}, MFX_WRN_DEVICE_BUSY);
    const Frame frame = MakeFrame();
    EXPECT_EQ(Decode(film, 0, frame), None);
    EXPECT_TRUE(mReports.Wait(1));

    for (const int64_t answer : {MFX_WRN_DEVICE_BUSY, MFX_WRN_VIDEO_PARAM_CHANGED}) {
        const BusyLimit limit(std::chrono::milliseconds(20));
        Calls::Fail("MFXVideoDECODE_DecodeFrameAsync", {.count = Calls::kEvery}, answer);
        EXPECT_EQ(Decode(film, 0, frame), Failed);
        Calls::Reset();
        EXPECT_EQ(Decode(film, 0, frame), Failed); // at once: the session has waited long enough
        EXPECT_EQ(Calls::CallCount("MFXVideoDECODE_DecodeFrameAsync"), 0u);
        ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
    }
    Calls::Fail("MFXVideoDECODE_DecodeFrameAsync", {.count = Calls::kEvery}, MFX_ERR_MORE_SURFACE);
    EXPECT_EQ(Decode(film, 0, frame), Failed);
}

// All pictures of a session share one limit: behind it nobody waits for the GPU once more.
TEST_F(IntelDecoderCard, AGPUThatStopsIsWaitedForOnce) {
    const Film& film = IntraFilm();
    ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
    const BusyLimit limit(std::chrono::seconds(1)); // enough to submit all samples
    Calls::Delay(VPLRuntime::kDecodePicture, {}, std::chrono::seconds(5));
    FailureTraces traces;
    std::atomic<uint64_t> callsBefore = 0;
    const auto completion = [&, report = mReports.Completion()](CodecErrorType answer,
                                                                KPixHand pixels) {
        uint64_t none = 0;
        callsBefore.compare_exchange_strong(none, Calls::CallCount("MFXVideoCORE_SyncOperation"));
        report(answer, pixels);
    };
    std::vector<Frame> frames;
    std::vector<KPixHand> pixels;
    for (size_t i = 0; i < 5; ++i)
        pixels.push_back(frames.emplace_back(MakeFrame()).Handle());
    auto samples = DecodeTools::ToSamples(film.stream.samples);
    samples.resize(frames.size());
    ASSERT_EQ(mDecoder->DecompressPixelsMultipleSamplesAsync(completion, samples, 162, 90, {},
                                                             pixels, {}),
              None);
    ASSERT_TRUE(mReports.Wait(frames.size()));
    for (const Frame& frame : frames)
        EXPECT_TRUE(mReports.Has(frame, Failed));
    EXPECT_LT(Calls::CallCount("MFXVideoCORE_SyncOperation") - callsBefore, frames.size());
    EXPECT_EQ(traces.Take().size(), frames.size());
    EXPECT_EQ(Decode(film, 0, frames[0]), Failed);
    ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
    EXPECT_EQ(Decode(film, 0, frames[0]), None);
}

// Whatever the GPU still does.
TEST_F(IntelDecoderCard, AnEndDoesntWaitForAGPUThatHasStopped) {
    const Film& film = IntraFilm();
    ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
    const BusyLimit limit(std::chrono::hours(1));
    Calls::Fail("MFXVideoCORE_SyncOperation", {.count = Calls::kEvery}, MFX_WRN_IN_EXECUTION);
    const Frame frame = MakeFrame();
    ASSERT_EQ(Decode(film, 0, frame), None);
    mDecoder.reset();
    EXPECT_EQ(mReports.Count(), 0u);
}

// The host's device is gone, the runtime's still works: pictures come by the processor.
TEST_F(IntelDecoderCard, ALostDeviceCostsNoPicture) {
    const Film& film = IntraFilm();
    ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
    for (size_t i = 0; i < 3; ++i) {
        if (i == 1) // within a session
            GPU()->SetUsable(false);
        if (i == 2) {
            Calls::Reset();
            ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
            EXPECT_EQ(Calls::CallCount("clCreateFromD3D11Texture2DKHR"), 0u);
        }
        const Frame frame = MakeFrame();
        ASSERT_EQ(Decode(film, i, frame), None);
        ASSERT_TRUE(mReports.Wait(i + 1));
        EXPECT_TRUE(frame.Contents() == ExpectFrame(film.pictures[i].view, frame)) << i;
    }
    GPU()->SetUsable(true);
}

TEST_F(IntelDecoderCard, WithoutAFreeSurfaceSoftwareHasToHelp) {
    const Film& film = IntraFilm();
    ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
    IntelVPL::surfacePasses = 100;
    Calls::Delay("MFXVideoCORE_SyncOperation", {}, std::chrono::seconds(2));
    const Frame frame = MakeFrame();
    CodecErrorType answer = None;
    size_t taken = 0;
    for (; taken < 30 && answer == None; ++taken)
        answer = Decode(film, 0, frame);
    EXPECT_EQ(answer, FallBackToSoftware);
    EXPECT_LT(taken, 30u);
    EXPECT_TRUE(mReports.Wait(taken - 1));
}

// As a GPU's first one, which waits for its kernel.
TEST_F(IntelDecoderCard, ASlowCopyIsWaitedFor) {
    const Film& film = IntraFilm();
    ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
    Calls::Delay("clEnqueueReadImage", {}, std::chrono::milliseconds(1200));
    std::vector<Frame> frames;
    for (size_t i = 0; i < 12; ++i)
        ASSERT_EQ(Decode(film, i % 6, frames.emplace_back(MakeFrame())), None) << i;
    EXPECT_TRUE(mReports.Wait(12));
}

// A run that fails waits for its pictures, also where completion functions make it: more of them
// than there are threads.
TEST_F(IntelDecoderCard, CompletionsMayMakeRunsThatFail) {
    const Film& film = IntraFilm();
    ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
    constexpr size_t kCount = 60;
    std::vector<Frame> frames;
    for (size_t i = 0; i < 3 * kCount; ++i)
        frames.push_back(MakeFrame());
    const auto sample = DecodeTools::ToMemory(film.stream.samples[0].data);
    std::atomic<size_t> ended = 0, failed = 0;
    std::atomic<size_t> next = kCount;
    const auto tryOn = [&](CodecErrorType, KPixHand) {
        const size_t first = next.fetch_add(2);
        failed += mDecoder->DecompressPixelsMultipleSamplesAsync(
                      mReports.Completion(), {sample, nullptr}, 162, 90, {},
                      {frames[first].Handle(), frames[first + 1].Handle()}, {}) == Failed;
        ++ended;
        ended.notify_all();
    };
    Calls::Fail("MFXVideoCORE_SyncOperation");
    for (size_t i = 0; i < kCount; ++i)
        ASSERT_EQ(mDecoder->DecompressPixelsMultipleSamplesAsync(tryOn, {sample}, 162, 90, {},
                                                                 {frames[i].Handle()}, {}),
                  None);
    for (size_t count = ended; count < kCount; count = ended)
        ended.wait(count);
    EXPECT_EQ(failed, kCount);
    EXPECT_EQ(mReports.Count(), kCount);
}

// Changed and cut samples, and samples of the other codec.
TEST_F(IntelDecoderCard, EveryDamagedSampleThatIsTakenIsAnsweredOnce) {
    std::mt19937 random(19);
    const Film films[]{MakeFilm(DecodeTools::SmallFilm(H264), 12),
                       MakeFilm(DecodeTools::SmallFilm(HEVC), 12)};
    for (size_t which = 0; which < 2; ++which)
        for (int round = 0; round < 15; ++round) {
            Film film = films[which];
            for (int change = 0; change < 40; ++change) {
                Bytes& data = film.stream.samples[random() % 12].data;
                if (change == 0)
                    data = films[1 - which].stream.samples[random() % 12].data;
                else if (change % 10 == 0)
                    data.resize(1 + random() % data.size());
                else
                    data[random() % data.size()] ^= uint8_t(1u << random() % 8);
            }
            mDecoder.reset();
            mReports = {};
            ASSERT_EQ(Begin(film, kPixelFormat_nv12), None);
            std::vector<Frame> frames;
            size_t taken = 0;
            for (size_t i = 0; i < 12; ++i)
                taken += Decode(film, i, frames.emplace_back(MakeFrame())) == None;
            EXPECT_TRUE(mReports.Wait(taken));
            EXPECT_EQ(mReports.Count(), taken);
        }
}
