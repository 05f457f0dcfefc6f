#include "AMDMediaFoundation/EncoderAMFImplH264.h"
#include "AMDMediaFoundation/EncoderAMFImplHEVC.h"
#include "DecoderTest.h"
#include "EncodeTools.h"
#include "Wendrix/HWDecoderLimits.h"

#include <quoncore/modules.h>

#include <atomic>
#include <thread>

using namespace Wendrix;
using namespace FFmpegBridge;
using namespace TestFilms;
using namespace std::chrono_literals;

namespace {

class AMFDecoderThreads : public DecoderTest {
protected:
    // What the decoder's queues hold at most.
    static constexpr size_t kMostInside = 12;

    static bool IsAllGone() {
        for (int i = 0; i < 5000; ++i) {
            if (Calls::AliveCounts().empty() &&
                quoncore::utility::ModuleLoadCount(AMFRuntime::kLibraryName) == 0)
                return true;
            std::this_thread::sleep_for(1ms);
        }
        return false;
    }
};

// Keeps so many frames on their way: each completion function submits the next sample. An ordinary
// lock guards everything, also during submissions.
class SteadyHost : public std::enable_shared_from_this<SteadyHost> {
public:
    SteadyHost(std::weak_ptr<DecompressorBase> decoder, const VideoSamples& stream)
        : mDecoder(std::move(decoder)), mSamples(ToSamples(stream.samples)) {
        for (size_t i = 0; i < mSamples.size(); ++i)
            mPictures.emplace_back(kFormat, DecodeTools::kWidth, DecodeTools::kHeight);
    }

    void Start(size_t frames = 8) {
        const auto lock = Lock();
        for (size_t i = 0; i < frames; ++i)
            SubmitNext();
    }

    // Until so many frames have been answered, or the decoder has refused one.
    void Wait(size_t count) {
        auto lock = Lock();
        EXPECT_TRUE(mChanged.wait_for(lock, 30s, [&] { return mAnswered >= count || mIsOver; }));
    }

    // How many were answered. All of them good ones, in the order of their samples.
    size_t Check(const VideoSamples& stream, const std::vector<Bytes>& expected) {
        const auto lock = Lock();
        for (size_t i = 0; i < mAnswered; ++i)
            EXPECT_TRUE(PlanesOf(mPictures[i]) == expected[size_t(stream.samples[i].displayNumber)])
                << i;
        return mAnswered;
    }

private:
    static constexpr auto& kFormat = quonmediatypes::kPixelFormat_nv12;

    std::unique_lock<std::mutex> Lock() {
        std::unique_lock lock(mMutex, std::try_to_lock);
        for (int i = 0; i < 20000 && !lock; ++i) {
            std::this_thread::sleep_for(1ms);
            lock.try_lock();
        }
        EXPECT_TRUE(lock) << "deadlock";
        return lock;
    }

    void SubmitNext() {
        const auto decoder = mDecoder.lock(); // here it may be the last reference
        if (!decoder || mNext == mSamples.size())
            return;
        const size_t number = mNext++;
        const auto completion = [self = shared_from_this(), number](CodecErrorType answer,
                                                                    KPixHand pixels) {
            self->Complete(number, answer, pixels);
        };
        mIsOver |= decoder->DecompressPixelsMultipleSamplesAsync(
                       completion, {mSamples[number]}, DecodeTools::kWidth, DecodeTools::kHeight,
                       kFormat, {mPictures[number].Handle()}, {}) != CodecErrorType::None;
    }

    void Complete(size_t number, CodecErrorType answer, KPixHand pixels) {
        const auto lock = Lock();
        EXPECT_EQ(number, mAnswered);
        EXPECT_EQ(answer, CodecErrorType::None) << number;
        EXPECT_EQ(pixels, mPictures[number].Handle());
        ++mAnswered;
        SubmitNext();
        mChanged.notify_all();
    }

    const std::weak_ptr<DecompressorBase> mDecoder;
    const CompressedSamples mSamples;
    std::vector<Samples::Picture> mPictures;
    std::mutex mMutex; // guards what follows
    std::condition_variable mChanged;
    size_t mNext = 0;
    size_t mAnswered = 0;
    bool mIsOver = false;
};

// Their decoders take one sample again and again.
class AMFDecoderHostSessions : public testing::Test {
protected:
    static constexpr auto& kFormat = quonmediatypes::kPixelFormat_nv12;

    std::shared_ptr<DecompressorBase> BeginDecoder() const {
        std::shared_ptr<DecompressorBase> decoder;
        CodecFactory::MakeDecompressor(CodecType::H264, decoder, CodecVendor::AMD);
        EXPECT_EQ(decoder->BeginDecompression(162, 90, kFormat, {}, {}), CodecErrorType::None);
        return decoder;
    }

    CodecErrorType Decode(DecompressorBase& decoder, const Samples::Picture& picture,
                          const DecompressorBase::Completion& completion) const {
        const Bytes& sample = mStream.samples[0].data;
        KPixHand output = picture.Handle();
        return decoder.DecompressPixelsAsync(completion, sample.data(), sample.size(), 162, 90,
                                             picture.Format(), output, {});
    }

    const AMFMachineForDecoding mMachine;
    const VideoSamples mStream = MakeVideoSamples(SmallFilm(VideoCodec::H264), 1);
    const Samples::Picture mPictures[2]{{kFormat, 162, 90}, {kFormat, 162, 90}};
    std::optional<Session::HostSession> mSession;
};

// What a completion function captures: counts when it goes, and when it has gone.
std::shared_ptr<void> MakeSlowCapture(std::atomic<int>& steps) {
    return {nullptr, [&](void*) {
                ++steps;
                steps.notify_all();
                std::this_thread::sleep_for(100ms);
                ++steps;
            }};
}

} // namespace

TEST_F(AMFDecoderThreads, CompletionsComeOneAfterTheOther) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(VideoCodec::H264), 60));
    const std::vector<Bytes> expected = DecodeAlone(mStream, VideoCodec::H264);
    for (const size_t frames : {size_t(8), 3 * kMostInside}) {
        BeginDecoder(CodecType::H264);
        const auto host = std::make_shared<SteadyHost>(mDecoder, mStream);
        host->Start(frames);
        host->Wait(60);
        mDecoder->EndDecompression();
        EXPECT_EQ(host->Check(mStream, expected), 60u);
    }
}

// Wherever the host is just then: what it has heard of is right, and it hears of nothing more.
TEST_F(AMFDecoderThreads, AnEndMayComeAtAnyTime) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(VideoCodec::H264), 60));
    const std::vector<Bytes> expected = DecodeAlone(mStream, VideoCodec::H264);
    for (size_t round = 0; round < 12; ++round) {
        BeginDecoder(CodecType::H264);
        const auto host = std::make_shared<SteadyHost>(mDecoder, mStream);
        host->Start(round % 3 ? 8 : 3 * kMostInside);
        host->Wait(round * 4);
        if (round % 2)
            mDecoder->EndDecompression();
        else
            mDecoder.reset(); // perhaps in a completion function, which ends it
        if (round % 2 == 0) {
            EXPECT_TRUE(IsAllGone());
        }
        const size_t answered = host->Check(mStream, expected);
        EXPECT_GE(answered, round * 4);
        std::this_thread::sleep_for(5ms);
        EXPECT_EQ(host->Check(mStream, expected), answered);
    }
}

// Pictures that were taken while a completion function submitted samples wait for it, and go when
// it ends the decoder itself.
TEST_F(AMFDecoderThreads, AnEndLosesNoPictureThatIsThere) {
    constexpr size_t kPictures = 2 * kMostInside + 1;
    enum class Ends { NotItself, First, Second };
    for (const Ends ends : {Ends::NotItself, Ends::First, Ends::Second}) {
        ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(VideoCodec::H264), kPictures));
        mAnswers = {};
        std::vector<Picture> pictures;
        std::vector<KPixHand> outputs;
        for (size_t i = 0; i < kPictures; ++i) {
            pictures.push_back(MakePicture());
            outputs.push_back(pictures.back().Handle());
        }
        std::atomic<bool> hasSubmitted = false;
        const auto completion = [&](CodecErrorType, KPixHand) {
            EXPECT_EQ(Decode(1, std::span(outputs).subspan(1), 162, 90), CodecErrorType::None);
            EXPECT_EQ(mAnswers.Count(), 0u);
            if (ends == Ends::First)
                mDecoder->EndDecompression();
            hasSubmitted = true;
            hasSubmitted.notify_all();
            std::this_thread::sleep_for(300ms); // the other thread has asked for the end
            if (ends == Ends::Second)
                mDecoder->EndDecompression();
            EXPECT_EQ(mAnswers.Count(), 0u);
        };
        const Bytes& sample = mStream.samples[0].data;
        ASSERT_EQ(mDecoder->DecompressPixelsAsync(completion, sample.data(), sample.size(), 162, 90,
                                                  mFormat, outputs[0], {}),
                  CodecErrorType::None);
        hasSubmitted.wait(false);
        mDecoder->EndDecompression();
        const size_t answered = mAnswers.Count();
        if (ends == Ends::NotItself) {
            EXPECT_GE(answered, kPictures - 1 - kMostInside);
        } else {
            EXPECT_EQ(answered, 0u);
        }
        for (size_t i = 1; i <= answered; ++i) {
            EXPECT_EQ(mAnswers.Of(pictures[i]), std::vector{CodecErrorType::None}) << i;
            EXPECT_EQ(ReadPictureNumber(ViewOf(pictures[i])), mStream.samples[i].displayNumber);
        }
        mDecoder.reset();
        EXPECT_TRUE(IsAllGone());
        EXPECT_EQ(mAnswers.Count(), answered);
    }
}

// The card is pulled out while frames are on their way, and plugged in again.
TEST_F(AMFDecoderThreads, ACardThatLeavesAnswersForAllItsFrames) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(VideoCodec::H264), 24));
    std::vector<Picture> pictures;
    for (size_t i = 0; i < 24; ++i)
        pictures.push_back(MakePicture());
    const auto decode = [&](size_t i) {
        const KPixHand output = pictures[i].Handle();
        return Decode(i, {&output, 1}, 162, 90);
    };
    size_t taken = 0;
    {
        std::optional<AMFRuntime::DeviceRemoval> removal;
        for (size_t i = 0; i < 24; ++i) {
            if (i == 12)
                removal.emplace();
            taken += decode(i) == CodecErrorType::None;
        }
        EXPECT_EQ(taken, 12u);
        ASSERT_TRUE(mAnswers.Wait(taken));
        EXPECT_EQ(decode(12), CodecErrorType::Failed);
        EXPECT_EQ(mDecoder->BeginDecompression(162, 90, mFormat, {}, {}), CodecErrorType::Failed);
    }
    mDecoder->EndDecompression();
    EXPECT_EQ(mAnswers.Count(), taken);
    bool isLost = false;
    for (size_t i = 0; i < taken; ++i) {
        const auto answers = mAnswers.Of(pictures[i]);
        ASSERT_EQ(answers.size(), 1u) << i;
        isLost |= answers[0] == CodecErrorType::BackEndFailed;
        EXPECT_EQ(answers[0], isLost ? CodecErrorType::BackEndFailed : CodecErrorType::None) << i;
        if (!isLost) {
            EXPECT_EQ(ReadPictureNumber(ViewOf(pictures[i])), mStream.samples[i].displayNumber);
        }
    }
    // Also when nobody has noticed.
    for (int absence = 0; absence < 2; ++absence) {
        mAnswers = {};
        ASSERT_EQ(mDecoder->BeginDecompression(162, 90, mFormat, {}, {}), CodecErrorType::None);
        EXPECT_EQ(decode(0), CodecErrorType::None);
        ASSERT_TRUE(mAnswers.Wait(1));
        EXPECT_EQ(mAnswers.Of(pictures[0]), std::vector{CodecErrorType::None});
        mDecoder->EndDecompression();
        const AMFRuntime::DeviceRemoval removal;
    }
}

TEST_F(AMFDecoderThreads, DecodersAndEncodersSideBySide) {
    const VideoSamples streams[] = {MakeVideoSamples(SmallFilm(VideoCodec::H264), 24),
                                    MakeVideoSamples(SmallFilm(VideoCodec::HEVC), 24)};
    std::atomic<int> wrong = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&, i] {
            const auto decoder = MakeDecoder(i % 2 ? CodecType::HEVC : CodecType::H264);
            const auto samples = ToSamples(streams[i % 2].samples);
            for (int session = 0; session < 3; ++session) {
                const int width = 162 >> session, height = 90 >> session;
                decoder->BeginDecompression(162, 90, quonmediatypes::kPixelFormat_nv12, {}, {});
                const Answers answers;
                std::vector<Picture> pictures;
                std::vector<KPixHand> outputs;
                for (size_t sample = 0; sample < samples.size(); ++sample) {
                    pictures.emplace_back(quonmediatypes::kPixelFormat_nv12, width, height);
                    outputs.push_back(pictures.back().Handle());
                }
                wrong +=
                    decoder->DecompressPixelsMultipleSamplesAsync(
                        answers.Completion(), samples, width, height,
                        quonmediatypes::kPixelFormat_nv12, outputs, {}) != CodecErrorType::None;
                wrong += !answers.Wait(samples.size());
                for (size_t sample = 0; sample < samples.size(); ++sample)
                    wrong += ReadPictureNumber(ViewOf(pictures[sample])) !=
                             streams[i % 2].samples[sample].displayNumber;
                decoder->EndDecompression();
            }
        });
    const TemporaryFile files[2] = {{".bin", {}}, {".bin", {}}};
    const auto encode = [&](auto encoder, const TemporaryFile& file) {
        wrong += encoder->Initialize() != 0;
        const auto settings = EncodeTools::MakeSettings(encoder->GetCodecType(), file.Path());
        wrong += EncodeTools::Encode(*encoder, settings, 24) != 0;
    };
    threads.emplace_back(encode, std::make_shared<EncoderAMFH264>(), std::cref(files[0]));
    threads.emplace_back(encode, std::make_shared<EncoderAMFHEVC>(), std::cref(files[1]));
    threads.clear();
    EXPECT_EQ(wrong, 0);
    EXPECT_TRUE(IsAllGone());
}

// On the decoder's own thread: more requests than its queue takes, another size, its end, a new
// beginning, the last reference.
TEST_F(AMFDecoderThreads, CompletionsMayUseTheirDecoder) {
    for (int round = 0; round < 10; ++round) {
        ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(VideoCodec::H264), 12));
        const auto samples = ToSamples(mStream.samples);
        const Picture picture = MakePicture();
        const std::vector<KPixHand> outputs(12, picture.Handle());
        std::atomic<int> wrong = 0;
        std::atomic<bool> isDone = false;
        const Answers inner;

        auto decoder = std::move(mDecoder);
        auto* const first = decoder.get();
        auto completion = [&, decoder, isFirst = true](CodecErrorType, KPixHand) mutable {
            if (!std::exchange(isFirst, false))
                return;
            const auto decode = [&](int width, int height) {
                return decoder->DecompressPixelsMultipleSamplesAsync(
                    inner.Completion(), samples, width, height, mFormat, outputs, {});
            };
            wrong += decode(162, 90) != CodecErrorType::None;
            wrong += decode(54, 30) != CodecErrorType::None;
            decoder->EndDecompression();
            wrong += decode(162, 90) != CodecErrorType::InvalidArgument;
            wrong += decoder->BeginDecompression(162, 90, mFormat, {}, {}) != CodecErrorType::None;
            wrong += decode(162, 90) != CodecErrorType::None;
            auto other = MakeDecoder(CodecType::HEVC);
            wrong += !other;
            other.reset();
            decoder.reset();
            isDone = true;
        };
        decoder.reset();
        KPixHand output = picture.Handle();
        ASSERT_EQ(first->DecompressPixelsAsync(
                      std::move(completion), mStream.samples[0].data.data(),
                      mStream.samples[0].data.size(), 162, 90, mFormat, output, {}),
                  CodecErrorType::None);
        for (int i = 0; i < 5000 && !isDone; ++i)
            std::this_thread::sleep_for(1ms);
        ASSERT_TRUE(isDone);
        EXPECT_EQ(wrong, 0);
        EXPECT_TRUE(IsAllGone());
        EXPECT_EQ(GetHWDecoderCount(CodecVendor::AMD, false), 0);
    }
}

// The host then frees what they use, and what they have captured.
TEST_F(AMFDecoderThreads, NoCompletionRunsBehindAnEnd) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(VideoCodec::H264), 1));
    const Picture picture = MakePicture();
    KPixHand output = picture.Handle();
    const Bytes& sample = mStream.samples[0].data;
    const auto decode = [&](const DecompressorBase::Completion& completion) {
        return mDecoder->DecompressPixelsAsync(completion, sample.data(), sample.size(), 162, 90,
                                               mFormat, output, {});
    };
    std::atomic<int> steps = 0;
    std::atomic<bool> isThrough = false;
    ASSERT_EQ(decode([&](CodecErrorType, KPixHand) {
                  decode([dropped = MakeSlowCapture(steps)](CodecErrorType, KPixHand) {});
                  mDecoder->EndDecompression();
                  std::this_thread::sleep_for(50ms);
                  isThrough = true;
              }),
              CodecErrorType::None);
    steps.wait(0);
    mDecoder->EndDecompression();
    EXPECT_TRUE(isThrough);
    EXPECT_EQ(steps, 2);
}

// The host may then unload them. Nobody else holds their decoder, and they may end the session.
TEST_F(AMFDecoderHostSessions, NoCompletionRunsBehindThem) {
    struct Captured {
        std::shared_ptr<DecompressorBase> decoder;
        std::shared_ptr<void> slow; // goes first
    };
    for (const bool dropsDecoder : {false, true})
        for (const bool endsSession : {false, true}) {
            mSession.emplace();
            auto decoder = BeginDecoder();
            std::atomic<int> steps = 0;
            std::atomic<bool> isAlone = false, isThrough = false;
            auto captured = std::make_shared<Captured>(Captured{decoder, MakeSlowCapture(steps)});
            auto completion = [&, captured = std::move(captured)](CodecErrorType, KPixHand) {
                isAlone.wait(false);
                if (dropsDecoder) {
                    thread_local const auto ofThisThread = captured;
                    captured->decoder.reset();
                }
                if (endsSession)
                    mSession.reset();
                isThrough = true;
                isThrough.notify_all();
            };
            ASSERT_EQ(Decode(*decoder, mPictures[0], std::move(completion)), CodecErrorType::None);
            decoder.reset();
            isAlone = true;
            isAlone.notify_all();
            isThrough.wait(false);
            if (endsSession)
                mSession.emplace(); // its end waits for the thread that has ended the former one
            mSession.reset();
            EXPECT_EQ(steps, 2) << dropsDecoder << endsSession;
        }
}

// Each completion lasts until the other decoder's next one has begun.
TEST_F(AMFDecoderHostSessions, EndWhileDecodersPlayOn) {
    mSession.emplace();
    const std::shared_ptr<DecompressorBase> decoders[] = {BeginDecoder(), BeginDecoder()};
    std::atomic<int> begun = 0;
    std::atomic<bool> isOver = false;
    const std::function<void(int)> play = [&](int i) {
        Decode(*decoders[i], mPictures[i], [&, i](CodecErrorType, KPixHand) {
            const int number = ++begun;
            begun.notify_all();
            if (isOver)
                return;
            play(i);
            begun.wait(number);
        });
    };
    play(0);
    play(1);
    begun.wait(0);
    mSession.reset();
    isOver = true;
    ++begun;
    begun.notify_all();
    for (const auto& decoder : decoders)
        decoder->EndDecompression();
}

// While the host begins anew, so does the last completion function of the former session.
TEST_F(AMFDecoderThreads, OfTwoBeginningsOneLasts) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(VideoCodec::H264), 1));
    const Picture picture = MakePicture();
    KPixHand output = picture.Handle();
    const auto begin = [&] { return mDecoder->BeginDecompression(162, 90, mFormat, {}, {}); };
    std::atomic<bool> isInside = false;
    std::atomic<CodecErrorType> inner = CodecErrorType::Failed;
    const auto completion = [&](CodecErrorType, KPixHand) {
        isInside = true;
        isInside.notify_all();
        KPixHand none = nullptr;
        const auto hasSession = [&] {
            return mDecoder->DecompressPixelsAsync(mAnswers.Completion(), nullptr, 0, 162, 90,
                                                   mFormat, none, {}) == CodecErrorType::None;
        };
        while (hasSession())
            std::this_thread::sleep_for(1ms);
        inner = begin();
    };
    const Bytes& sample = mStream.samples[0].data;
    ASSERT_EQ(mDecoder->DecompressPixelsAsync(completion, sample.data(), sample.size(), 162, 90,
                                              mFormat, output, {}),
              CodecErrorType::None);
    isInside.wait(false);
    EXPECT_EQ(begin(), CodecErrorType::None);
    EXPECT_EQ(inner, CodecErrorType::None);
    EXPECT_EQ(Decode(0, {&output, 1}, 162, 90), CodecErrorType::None);
    EXPECT_TRUE(mAnswers.Wait(1));
    mDecoder.reset();
    EXPECT_TRUE(IsAllGone());
}

TEST_F(AMFDecoderThreads, EndDropsWhatIsFarAway) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(VideoCodec::H264), 12));
    Calls::Fail("Decoder.QueryOutput", {.count = Calls::kEvery}, 20); // no output yet
    const Picture picture = MakePicture();
    ASSERT_EQ(Decode(0, std::vector(4, picture.Handle()), 162, 90), CodecErrorType::None);
    const auto start = std::chrono::steady_clock::now();
    mDecoder->EndDecompression();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
    mDecoder.reset();
    EXPECT_EQ(mAnswers.Count(), 0u);
    EXPECT_TRUE(IsAllGone());
}
