/*
 * Puts Intel decoders under load from several threads and checks that pictures still arrive in the
 * right frames. A film of twelve pictures per codec is made once and shared by all tests.
 * BeginWith opens a session, Run::Decode hands in the whole film, the Reports object gathers the
 * completions, and CountWrong reads the picture numbers back out of the frames. A new BeginWith on
 * a running decoder, or dropping it, ends what was under way, and several tests rest on that
 * instead of on a Wait. Frames have to outlive whatever may still write to them.
 */
#include "Decodes.h"

#include <TestFilms/MovingPicture.h>

#include <quoncore/threads.h>
#include <quoncore/utility.h>

#include <atomic>
#include <latch>
#include <semaphore>
#include <thread>

using namespace FFmpegBridge;
using namespace TestFilms;
using namespace quonmediatypes;
using namespace Wendrix;
using namespace std::chrono_literals;

namespace {

class IntelDecoderThreads : public testing::WithParamInterface<Road>, public IntelDecoderTest {
protected:
    // WithOneThread has to be static: it runs before the base class exists, when no member
    // function of the object may be called yet.
    IntelDecoderThreads() : IntelDecoderTest(WithOneThread(GetParam())) {}

    // Eight decoders keep the machine busy enough.
    static Road WithOneThread(Road road) {
        // The road came by value, so the shared entry in kRoads keeps its own number of threads.
        road.machine.mostThreads = 1;
        return road;
    }

    static const Film& FilmOf(VideoCodec codec) {
        // The first call makes both films, whichever codec it asks for. Threads that call
        // meanwhile wait until the static array is complete.
        static const Film films[]{MakeFilm(DecodeTools::SmallFilm(VideoCodec::H264), 12),
                                  MakeFilm(DecodeTools::SmallFilm(VideoCodec::HEVC), 12)};
        // The comparison is the index: 1 for HEVC, 0 for H.264 and anything else.
        return films[codec == VideoCodec::HEVC];
    }

    // The film in one run, into frames that live as long as somebody may write there.
    struct Run {
        std::vector<Frame> frames;
        std::vector<KPixHand> pixels;
        Reports reports;

        Run() {
            // Twelve as in FilmOf: there has to be a frame for each sample, and CountWrong takes
            // the sample with the frame's index. pixels[i] is the handle of frames[i].
            for (int i = 0; i < 12; ++i)
                pixels.push_back(
                    frames
                        .emplace_back(kPixelFormat_nv12, DecodeTools::kWidth, DecodeTools::kHeight)
                        .Handle());
        }
        // Returns once the samples are taken, which can be before the pictures are there. Read the
        // frames only after a Wait or a new beginning.
        CodecErrorType Decode(DecompressorBase& decoder, const Film& film) {
            return decoder.DecompressPixelsMultipleSamplesAsync(
                reports.Completion(), DecodeTools::ToSamples(film.stream.samples), 162, 90, {},
                pixels, {});
        }
        int CountWrong(const Film& film) const {
            int wrong = 0;
            // Frame i belongs to sample i in decoding order, but the number drawn in it is that of
            // display. That is why it is compared with the sample's displayNumber and not with i.
            for (size_t i = 0; i < frames.size(); ++i)
                wrong += ReadPictureNumber(DecodeTools::ViewOf(frames[i])) !=
                         film.stream.samples[i].displayNumber;
            return wrong;
        }
    };

    // Serves for the first session as well as for a new one on a decoder that is still at work.
    CodecErrorType BeginWith(DecompressorBase& decoder, const Film& film) const {
        quoncore::proplist::PropList properties;
        properties.SetValue("UseSystemMemory", mUsesSystemMemory);
        const auto& sets = film.stream.parameterSets;
        return decoder.BeginDecompression(162, 90, kPixelFormat_nv12, {sets.begin(), sets.end()},
                                          properties);
    }
};

} // namespace

TEST_P(IntelDecoderThreads, EightDecodersWhileTheInstanceForCopiesIsDropped) {
    // Called for its side effect: both films are ready before the terminator starts, so none is
    // made while the library is being terminated.
    FilmOf(VideoCodec::H264);
    std::atomic<int> wrong = 0;
    std::atomic<bool> isDone = false;
    // Drops the shared instance about every 20 ms while the sessions start, decode and end.
    std::jthread terminator([&] {
        while (!isDone) {
            IVFA::Terminate();
            std::this_thread::sleep_for(20ms);
        }
    });
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&, i] {
            // Odd threads decode HEVC and even ones H.264, so four of each run side by side.
            const VideoCodec codec = i % 2 ? VideoCodec::HEVC : VideoCodec::H264;
            const Film& film = FilmOf(codec);
            const auto decoder = Make(DecodeTools::TypeOf(codec));
            // The second session reuses the decoder with new frames. The first Run may go at the
            // end of its round because its twelve reports were waited for.
            for (int session = 0; session < 2; ++session) {
                Run run;
                // Each failed step adds one and the thread carries on, so 0 at the end means that
                // all sessions of all threads went well.
                wrong += BeginWith(*decoder, film) != CodecErrorType::None;
                wrong += run.Decode(*decoder, film) != CodecErrorType::None;
                wrong += !run.reports.Wait(run.frames.size());
                wrong += run.CountWrong(film);
            }
        });
    // Joins the eight decoder threads. isDone may be set only afterwards, or the terminator would
    // stop while they still decode; and it has to be set before the function ends, because the
    // terminator's destructor joins as well.
    threads.clear();
    isDone = true;
    EXPECT_EQ(wrong, 0);
}

// More tasks than the executor has threads, and each waits there for its pictures: first the task
// itself, then the decoder.
TEST_P(IntelDecoderThreads, TasksOfTheHostMayWaitForTheirPictures) {
    const Film& film = FilmOf(VideoCodec::H264);
    constexpr int kMostDecoders = 16;
    // Twice the larger of the two numbers: 32 tasks with 8 processors, 48 with 24.
    const int count = 2 * std::max(kMostDecoders, int(quoncore::utility::CPUCount()));
    // At most sixteen tasks have a decoder at a time. The others block in acquire, and in doing so
    // occupy threads of the executor.
    std::counting_semaphore<kMostDecoders> places(kMostDecoders);
    std::atomic<int> right = 0;
    std::latch ended(count);
    for (int i = 0; i < count; ++i)
        ASSERT_TRUE(quoncore::threads::CreatePreTerminationExecutor()->CallAsync([&] {
            places.acquire();
            {
                // Declared ahead of the decoder, so the decoder is destroyed first and the frames
                // are still there until it is gone.
                Run first, second;
                const auto decoder = Make(CodecType::H264);
                // The chain stops at the first failure. The first run is waited for by the task;
                // the second has no Wait, so the last BeginWith has to bring its pictures before
                // CountWrong reads them.
                const bool isDecoded = BeginWith(*decoder, film) == CodecErrorType::None &&
                                       first.Decode(*decoder, film) == CodecErrorType::None &&
                                       first.reports.Wait(first.frames.size()) &&
                                       BeginWith(*decoder, film) == CodecErrorType::None &&
                                       second.Decode(*decoder, film) == CodecErrorType::None &&
                                       BeginWith(*decoder, film) == CodecErrorType::None;
                right += isDecoded && first.CountWrong(film) + second.CountWrong(film) == 0;
            }
            // Comes after the inner block, so the place is free only when this task's decoder has
            // been destroyed.
            places.release();
            // The last step of the task: the semaphore, the counters and the latch live on the
            // test's stack, which the test leaves once all tasks have counted down.
            ended.count_down();
        }));
    ended.wait();
    EXPECT_EQ(right, count);
}

// An ordinary one, and a completion function is waiting for it.
TEST_P(IntelDecoderThreads, MayBeDroppedUnderALockThatItsCompletionTakes) {
    // Held by shared_ptr, and the completion has its own reference, so a call that runs on after
    // the decoder is gone still finds the mutex and the counters.
    struct Host {
        std::mutex mutex;
        std::atomic<int> begun = 0, ended = 0;
    };
    const Film& film = FilmOf(VideoCodec::H264);
    const auto host = std::make_shared<Host>();
    const auto completion = [host](CodecErrorType, KPixHand) {
        // Announced before the lock is asked for. The test holds the mutex and could not learn
        // otherwise that a completion has come this far.
        ++host->begun;
        host->begun.notify_all();
        const std::scoped_lock lock(host->mutex);
        ++host->ended;
        host->ended.notify_all();
    };
    auto decoder = Make(CodecType::H264);
    ASSERT_EQ(BeginWith(*decoder, film), CodecErrorType::None);
    {
        const Run run;
        // Taken before decoding starts, so that no completion can get past its own lock until this
        // block ends.
        const std::scoped_lock lock(host->mutex);
        ASSERT_EQ(decoder->DecompressPixelsMultipleSamplesAsync(
                      completion, DecodeTools::ToSamples(film.stream.samples), 162, 90, {},
                      run.pixels, {}),
                  CodecErrorType::None);
        // Goes on as soon as the first completion has begun, which then stands at the mutex that
        // this thread holds.
        host->begun.wait(0);
        // Has to return although that completion is stuck. If it waited for the completion to end,
        // both threads would wait for each other for ever.
        decoder.reset();
        EXPECT_EQ(host->ended, 0);
    }
    // The mutex is free again, so completions that have begun can end. With begun at 1 and ended
    // at 0 this sleeps until ended is no longer 0, then compares again.
    for (int ended = host->ended; ended < host->begun; ended = host->ended)
        host->ended.wait(ended);
}

// A sample that is taken while another thread begins anew has its picture reported.
TEST_P(IntelDecoderThreads, ANewBeginningAnswersAllThatWasTaken) {
    const Film& film = FilmOf(VideoCodec::H264);
    const auto sample = DecodeTools::ToMemory(film.stream.samples[0].data);
    mDecoder = Make(CodecType::H264);
    std::atomic<bool> isOver = false;
    std::vector<Frame> frames;
    // Needs no atomic: the host thread alone writes it, and the test reads it after the join.
    size_t taken = 0;
    std::jthread host([&] {
        while (!isOver) {
            // A new frame for each attempt, kept until the test ends, since a picture that was
            // taken may be written later.
            const Frame& frame =
                frames.emplace_back(kPixelFormat_nv12, DecodeTools::kWidth, DecodeTools::kHeight);
            // Only accepted samples count. A refusal, as may happen between two sessions, must not
            // lead to a report that the final comparison expects.
            if (mDecoder->DecompressPixelsMultipleSamplesAsync(mReports.Completion(), {sample}, 162,
                                                               90, {}, {frame.Handle()},
                                                               {}) == CodecErrorType::None)
                ++taken;
            else
                std::this_thread::sleep_for(1ms);
        }
    });
    for (int round = 0; round < 40; ++round)
        ASSERT_EQ(BeginWith(*mDecoder, film), CodecErrorType::None);
    isOver = true;
    host.join();
    // Answers what the host handed in after the last round. It has to follow the join, or further
    // samples could be taken after it.
    ASSERT_EQ(BeginWith(*mDecoder, film), CodecErrorType::None);
    EXPECT_EQ(mReports.Count(), taken);
}

// The frames are gone right after the decoder. A completion function that has begun may still run.
TEST_P(IntelDecoderThreads, ADroppedDecoderWritesNowhere) {
    const Film& film = FilmOf(VideoCodec::H264);
    for (int round = 0; round < 10; ++round) {
        Run run;
        auto decoder = Make(CodecType::H264);
        ASSERT_EQ(BeginWith(*decoder, film), CodecErrorType::None);
        ASSERT_EQ(run.Decode(*decoder, film), CodecErrorType::None);
        // Odd rounds drop the decoder after a first report, in the midst of its work; even rounds
        // drop it at once.
        if (round % 2)
            run.reports.Wait(1);
        decoder.reset();
        // Taken after the decoder is gone: whatever changes from here on was written too late.
        std::vector<Bytes> contents;
        for (const Frame& frame : run.frames)
            contents.push_back(frame.Contents());
        // Gives a late writer a moment to show itself before the comparison.
        std::this_thread::sleep_for(1ms);
        for (size_t i = 0; i < contents.size(); ++i)
            EXPECT_TRUE(run.frames[i].Contents() == contents[i]) << i;
    }
}

TEST_P(IntelDecoderThreads, ANewBeginningLetsPicturesArriveFirst) {
    const Film& film = FilmOf(VideoCodec::HEVC);
    mDecoder = Make(CodecType::HEVC);
    for (int round = 0; round < 4; ++round) {
        Run run;
        ASSERT_EQ(BeginWith(*mDecoder, film), CodecErrorType::None);
        ASSERT_EQ(run.Decode(*mDecoder, film), CodecErrorType::None);
        // There is no Wait in this test. This call itself has to bring all twelve pictures before
        // it returns, and the lines below check both the reports and the contents.
        ASSERT_EQ(BeginWith(*mDecoder, film), CodecErrorType::None);
        EXPECT_EQ(run.reports.Count(), run.frames.size());
        EXPECT_EQ(run.CountWrong(film), 0);
    }
}

// Another run, a new beginning, the last reference.
TEST_P(IntelDecoderThreads, CompletionsMayUseTheirDecoder) {
    const Film& film = FilmOf(VideoCodec::H264);
    for (int round = 0; round < 4; ++round) {
        Run run, inner;
        std::atomic<int> wrong = 0;
        std::atomic<bool> isDone = false;
        // A pointer to the pointer: the completion shares the outer one, so it can reset the inner
        // one, and with it drop the decoder, while the outer one stays valid.
        const auto owner =
            std::make_shared<std::shared_ptr<DecompressorBase>>(Make(CodecType::H264));
        ASSERT_EQ(BeginWith(**owner, film), CodecErrorType::None);
        std::atomic_flag isFirst;
        const auto completion = [&, owner](CodecErrorType, KPixHand) {
            // The sequence below may run once only, since it ends by emptying the pointer that it
            // uses.
            if (isFirst.test_and_set())
                return;
            // Decodes on the session that is calling, begins anew, and decodes once more into the
            // same frames. These runs report to inner.reports and not to this completion, so
            // nothing recurses.
            wrong += inner.Decode(**owner, film) != CodecErrorType::None;
            wrong += BeginWith(**owner, film) != CodecErrorType::None;
            wrong += inner.Decode(**owner, film) != CodecErrorType::None;
            owner->reset();
            isDone = true;
            isDone.notify_all();
        };
        ASSERT_EQ((*owner)->DecompressPixelsMultipleSamplesAsync(
                      completion, {DecodeTools::ToMemory(film.stream.samples[0].data)}, 162, 90, {},
                      {run.pixels[0]}, {}),
                  CodecErrorType::None);
        // Keeps run, inner and the flags alive until the completion has dropped the decoder, since
        // it refers to them on this stack.
        isDone.wait(false);
        EXPECT_EQ(wrong, 0);
    }
}

// Runs every test above once for each entry in kRoads and puts the entry's name into the test's
// name.
INSTANTIATE_TEST_SUITE_P(Roads, IntelDecoderThreads, testing::ValuesIn(kRoads),
                         [](const auto& road) { return std::string(road.param.name); });
