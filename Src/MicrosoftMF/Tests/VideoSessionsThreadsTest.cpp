/*
 * Decodes from many threads at once, interrupts runs from outside, and uses a decoder from within
 * its own completion functions. The fixture makes one film of twelve pictures for a test, and
 * FilmRun decodes it into frames of its own and counts the reports. Reports come on another
 * thread, so results are read after EndDecompression or after waiting on an atomic. Latches, locks
 * and short sleeves of waiting bring about the overlaps that the tests are after.
 */
#include "Machine.h"
#include "Wendrix/HWDecoderLimits.h"

#include <TestFilms/MovingPicture.h>

#include <quoncore/threads.h>
#include <quoncore/utility.h>

#include <atomic>
#include <latch>
#include <semaphore>
#include <thread>

using namespace DecodeTools;
using namespace FFmpegBridge;
using namespace TestFilms;
using namespace Wendrix;
using quonmediatypes::kPixelFormat_nv12;
using enum CodecErrorType;

namespace {

constexpr size_t kPictures = 12;

// The film in one run, into frames of its own.
struct FilmRun {
    // Frame, handle and sample belong together by index; IsRight depends on that.
    std::vector<Samples::Picture> frames;
    std::vector<KPixHand> pixels;
    // Counts every report, with the failed ones among them.
    std::atomic<size_t> reported = 0, failed = 0;

    explicit FilmRun(int width = kWidth, int height = kHeight) {
        // The vector may move its pictures when it grows, so a handle taken earlier has to stay
        // good through a move.
        for (size_t i = 0; i < kPictures; ++i)
            pixels.push_back(frames.emplace_back(kPixelFormat_nv12, width, height).Handle());
    }

    // The completion function keeps a pointer to this object, so the run has to outlive its
    // reports. Its answer covers the run; single frames are judged by the counters.
    CodecErrorType Decode(DecompressorBase& decoder, const CompressedSamples& samples) {
        return decoder.DecompressPixelsMultipleSamplesAsync(
            [this](CodecErrorType answer, KPixHand) {
                // Comes before the count of reports: whoever sees twelve reports then also sees
                // all the failures.
                failed += answer != None;
                ++reported;
                reported.notify_all();
            },
            samples, frames[0].Width(), frames[0].Height(), {}, pixels, {});
    }
    // To be called when the reports are in. It reads the number shown in each picture, so it also
    // notices frames that were swapped or filled twice.
    bool IsRight(const Film& film) const {
        for (size_t i = 0; i < kPictures; ++i)
            if (ReadPictureNumber(ViewOf(frames[i])) != film.stream.samples[i].displayNumber)
                return false;
        return reported == kPictures && failed == 0;
    }
};

class VideoSessionsThreads : public VideoTransformTest {
protected:
    const Film mFilm = MakeFilm(SmallFilm(VideoCodec::H264), kPictures);
    const CompressedSamples mSamples = ToSamples(mFilm.stream.samples);
};

} // namespace

TEST_F(VideoSessionsThreads, EighteenOfNineteenHDSessionsBeginAtOnce) {
    std::atomic<int> begun = 0, right = 0;
    // Nobody goes on to end a session before all nineteen have tried. Otherwise an early end would
    // free a place, and the last one could begin as well.
    std::latch allHaveTried(19);
    std::vector<std::jthread> threads;
    for (int i = 0; i < 19; ++i)
        threads.emplace_back([&] {
            const auto decoder = Make();
            const bool hasBegun = Begin(*decoder, kWidth, kHeight) == None;
            begun += hasBegun;
            allHaveTried.arrive_and_wait();
            FilmRun run;
            // The thread that was refused decodes too and gets an error, which is why 18 runs are
            // right and not 19.
            const bool isDecoded = run.Decode(*decoder, mSamples) == None;
            decoder->EndDecompression();
            right += isDecoded && run.IsRight(mFilm);
        });
    threads.clear();
    EXPECT_EQ(begun, 18);
    EXPECT_EQ(right, 18);
}

// Whatever interrupts a run: it answers, its frames may go when it does or when the decoder has
// ended, and a frame that is reported as good is good.
TEST_F(VideoSessionsThreads, OthersMayCancelEndAndBegin) {
    mDecoder = Make();
    std::atomic<bool> isOver = false;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 2; ++i)
        threads.emplace_back([&, i] {
            while (!isOver) {
                // One thread asks for full size and the other for half of it in both directions,
                // so runs with and without scaling meet in one session.
                FilmRun run(kWidth >> i, kHeight >> i);
                // The answer is left open: the run may be cancelled or find no session.
                run.Decode(*mDecoder, mSamples);
                mDecoder->EndDecompression(); // the frames go now
                // An interrupted frame gets no report at all, rather than one with an error.
                EXPECT_EQ(run.failed, 0u);
            }
        });
    threads.emplace_back([&] {
        while (!isOver)
            mDecoder->RequestCancel();
    });
    for (int i = 0; i < 60; ++i) {
        // A begin must succeed whatever the other threads are doing to the same decoder.
        EXPECT_EQ(Begin(*mDecoder, kWidth, kHeight), None);
        FilmRun run;
        run.Decode(*mDecoder, mSamples);
        mDecoder->EndDecompression();
    }
    // The loops stop and are joined, and then an undisturbed run shows that the decoder has taken
    // no harm.
    isOver = true;
    threads.clear();
    ASSERT_EQ(Begin(*mDecoder, kWidth, kHeight), None);
    FilmRun run;
    EXPECT_EQ(run.Decode(*mDecoder, mSamples), None);
    mDecoder->EndDecompression();
    EXPECT_TRUE(run.IsRight(mFilm));
}

// Decode, cancel, end, begin anew, and drop the last reference, all on the thread that reports.
TEST_F(VideoSessionsThreads, CompletionsMayUseTheirDecoder) {
    for (int round = 0; round < 10; ++round) {
        auto decoder = Make();
        ASSERT_EQ(Begin(*decoder, kWidth, kHeight), None);
        FilmRun first, nested, renewed;
        std::atomic<bool> isDone = false;
        // The completion function may empty the owner while the call below is still going on, so
        // the call doesn't go through it.
        auto* const raw = decoder.get();
        const auto owner = std::make_shared<std::shared_ptr<DecompressorBase>>(std::move(decoder));
        const auto completion = [&, owner, isFirst = true](CodecErrorType, KPixHand) mutable {
            // Lets only the first report through, and none once the decoder has been dropped.
            if (!*owner || !std::exchange(isFirst, false))
                return;
            DecompressorBase& own = **owner;
            EXPECT_EQ(nested.Decode(own, mSamples), None);
            own.RequestCancel();
            // Waits for the twelve nested frames but not for the report it is called from, which
            // couldn't finish while it waits.
            own.EndDecompression();
            EXPECT_TRUE(nested.IsRight(mFilm));
            EXPECT_EQ(GetHWDecoderCount(CodecVendor::MediaFoundation, false), 0);
            EXPECT_EQ(Begin(own, kWidth, kHeight), None);
            EXPECT_EQ(renewed.Decode(own, mSamples), None);
            // Drops the decoder on its own reporting thread, with the renewed run just handed
            // over.
            owner->reset();
            isDone = true;
            isDone.notify_all();
        };
        EXPECT_EQ(raw->DecompressPixelsMultipleSamplesAsync(completion, {mSamples[0]}, kWidth,
                                                            kHeight, {}, {first.pixels[0]}, {}),
                  None);
        isDone.wait(false);
    }
}

// More tasks than the executors have threads, and each waits there for its frames: first the task
// itself, then the decoder.
TEST_F(VideoSessionsThreads, TasksOfTheHostMayWaitForTheirFrames) {
    using namespace quoncore::threads;
    constexpr int kMostDecoders = 18;
    // Twice the larger of the two numbers: 36 with 8 processors, 64 with 32.
    const int count = 2 * std::max(kMostDecoders, int(quoncore::utility::CPUCount()));
    for (const AsyncExecutorPtr& executor :
         {GetCPUBoundExecutor(), CreatePreTerminationExecutor()}) {
        // Keeps the tasks within the limit of sessions, so that no begin is refused. Those without
        // a place block a thread of the executor meanwhile.
        std::counting_semaphore<kMostDecoders> places(kMostDecoders);
        std::atomic<int> right = 0;
        std::latch ended(count);
        for (int i = 0; i < count; ++i)
            ASSERT_TRUE(executor->CallAsync([&] {
                places.acquire();
                {
                    FilmRun first, second;
                    const auto decoder = Make();
                    bool isDecoded = Begin(*decoder, kWidth, kHeight) == None &&
                                     first.Decode(*decoder, mSamples) == None;
                    // Wakes at each report and looks again until there are twelve. After a failed
                    // run it doesn't wait, since the rest may not come.
                    for (size_t reported = first.reported; isDecoded && reported < kPictures;
                         reported = first.reported)
                        first.reported.wait(reported);
                    isDecoded &= second.Decode(*decoder, mSamples) == None;
                    // Here the decoder does the waiting, for the second run. If reports needed a
                    // free thread of this executor, they would be stuck behind the waiting tasks.
                    decoder->EndDecompression();
                    right += isDecoded && first.IsRight(mFilm) && second.IsRight(mFilm);
                }
                places.release();
                ended.count_down();
            }));
        ended.wait();
        EXPECT_EQ(right, count);
    }
}

// An ordinary one, and a completion function is waiting for it.
TEST_F(VideoSessionsThreads, MayBeDroppedUnderALockThatItsCompletionTakes) {
    struct Host {
        std::mutex mutex;
        std::atomic<int> begun = 0, ended = 0;
    };
    // Shared with the completion function, which may still be using it after the test's own
    // reference is gone.
    const auto host = std::make_shared<Host>();
    const auto completion = [host](CodecErrorType, KPixHand) {
        // Announced before the lock is asked for, so the test knows that the function is under
        // way.
        ++host->begun;
        host->begun.notify_all();
        const std::scoped_lock lock(host->mutex);
        ++host->ended;
        host->ended.notify_all();
    };
    auto decoder = Make();
    ASSERT_EQ(Begin(*decoder, kWidth, kHeight), None);
    {
        const FilmRun run;
        const std::scoped_lock lock(host->mutex);
        ASSERT_EQ(decoder->DecompressPixelsMultipleSamplesAsync(completion, mSamples, kWidth,
                                                                kHeight, {}, run.pixels, {}),
                  None);
        host->begun.wait(0);
        // The function is waiting for the mutex that this thread holds. If the release waited for
        // the function, neither could go on.
        decoder.reset();
        EXPECT_EQ(host->ended, 0);
    }
    host->ended.wait(0);
    // The release has dropped the other eleven frames.
    EXPECT_EQ(host->begun, 1);
}

// The host frees what completion functions use.
TEST_F(VideoSessionsThreads, NoCompletionRunsBehindAnEnd) {
    mDecoder = Make();
    ASSERT_EQ(Begin(*mDecoder, kWidth, kHeight), None);
    const FilmRun run;
    std::atomic<bool> hasEnded = false, isThrough = false;
    const auto completion = [&](CodecErrorType, KPixHand) {
        // Ends the session from inside the report, then lingers, so that the second end meets a
        // function that is still running.
        mDecoder->EndDecompression();
        hasEnded = true;
        hasEnded.notify_all();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        isThrough = true;
    };
    ASSERT_EQ(mDecoder->DecompressPixelsMultipleSamplesAsync(completion, {mSamples[0]}, kWidth,
                                                             kHeight, {}, {run.pixels[0]}, {}),
              None);
    hasEnded.wait(false);
    // The session is over already, yet this call has to wait for the function on the other thread.
    // Returning at once would leave isThrough false.
    mDecoder->EndDecompression();
    EXPECT_TRUE(isThrough);
}
