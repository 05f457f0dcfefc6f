/*
 * Tests that executors lose no accepted task, that flushing waits for tasks and their captures,
 * and that tasks may flush or drop the executor they run on. The parameterised tests run once for
 * each kind of executor; the others look at sub-executors, shared threads and promises. Several
 * waits have a generous limit, so that a failure shows as a failed check and not as a hang.
 */
#include "quoncore/async.h"
#include "quoncore/logging.h"
#include "quoncore/threads.h"
#include "quoncore/utility.h"

#include <TestSupport/CountThreads.h>

#include <gmock/gmock.h>

#include <atomic>
#include <barrier>
#include <latch>
#include <thread>
#include <vector>

namespace {

using namespace quoncore::threads;
using namespace std::chrono_literals;
using std::chrono::steady_clock;

struct Kind {
    const char* name;
    AsyncExecutorPtr (*create)();

    // The test framework finds this by argument-dependent lookup and prints the name instead of
    // raw bytes.
    friend void PrintTo(const Kind& kind, std::ostream* out) { *out << kind.name; }
};

// The parent is dropped here at once, so the sub-executor has to keep it alive.
AsyncExecutorPtr CreateSerial() {
    return CreateSubExecutor(CreateCPUBoundExecutor(), 1);
}

const Kind kKinds[] = {{"IOBound", CreateIOBoundExecutor},
                       {"CPUBound", CreateCPUBoundExecutor},
                       {"Serial", CreateSerial},
                       {"SerialOnSharedThreads", [] {
                            // Takes its parent from GetCPUBoundExecutor instead of creating one
                            // for itself.
                            return AsyncExecutorPtr(CreateSubExecutor(GetCPUBoundExecutor(), 1));
                        }}};

class Executors : public testing::TestWithParam<Kind> {};

// The names become part of the test names, so they must be unique and consist of letters, digits
// or underscores.
INSTANTIATE_TEST_SUITE_P(Kinds, Executors, testing::ValuesIn(kKinds),
                         [](const auto& kind) { return kind.param.name; });

TEST_P(Executors, TerminateThenFlushLosesNoAcceptedTask) {
    for (int round = 0; round < 20; ++round) {
        const AsyncExecutorPtr executor = GetParam().create();
        std::atomic<int> accepted{0};
        std::atomic<int> ran{0};
        // Opens when all four posters have reached their 50th task, so that Terminate is likely to
        // fall in the midst of posting.
        std::latch flowing(4);
        std::vector<std::jthread> posters;
        for (int i = 0; i < 4; ++i)
            posters.emplace_back([&] {
                for (int posted = 1; posted <= 500; ++posted) {
                    if (posted == 50)
                        flowing.count_down();
                    // CallAsync tells whether the task was taken, so this adds up how many have to
                    // run.
                    accepted += executor->CallAsync([&] { ++ran; });
                }
            });
        flowing.wait();
        EXPECT_FALSE(executor->IsStopping());
        executor->Terminate();
        EXPECT_TRUE(executor->IsStopping());
        // Destroying the threads joins them, so the number accepted is final before the flush.
        posters.clear();
        executor->Flush();
        EXPECT_EQ(ran, accepted);
        EXPECT_FALSE(executor->CallAsync([&] { ++ran; }));
    }
}

TEST_P(Executors, FlushWaitsForTheCapturesToo) {
    const AsyncExecutorPtr executor = GetParam().create();
    // Is slow to be destroyed, so a Flush that returned after the call but before the captures
    // were gone would find the flag still false.
    struct SlowToGo {
        std::atomic<bool>& gone;
        ~SlowToGo() {
            std::this_thread::sleep_for(5ms);
            gone = true;
        }
    };
    std::atomic<bool> gone{false};
    // Held by pointer, so that moving the task doesn't destroy a SlowToGo on the way and set the
    // flag early.
    executor->CallAsync([held = std::shared_ptr<SlowToGo>(new SlowToGo{gone})] {});
    executor->Flush();
    EXPECT_TRUE(gone);
}

// Drains its executor as it dies, as an object does whose tasks refer to it, and notes how many
// tasks had run by then.
struct Decoder {
    ~Decoder() {
        executor->Terminate();
        executor->Flush();
        decodedBeforeEnd = decoded;
    }
    AsyncExecutorPtr executor;
    std::atomic<int>& decoded;
    int& decodedBeforeEnd;
};

TEST_P(Executors, ATaskMayDropTheLastOwnerOfItsExecutor) {
    const auto limit = [] { return steady_clock::now() + 60s; };
    for (int round = 0; round < 20; ++round) {
        std::atomic<int> decoded{0};
        // Stays -1 if the destructor never ran, which differs from one that saw no task done.
        int decodedBeforeEnd = -1;
        Gate posted(true);
        Gate ended(true);
        std::shared_ptr<Decoder> decoder(
            new Decoder{GetParam().create(), decoded, decodedBeforeEnd});
        // A plain reference, because the decoder moves into the task. It stays valid while
        // posting, since that task keeps the decoder until the gate opens.
        AsyncExecutor& executor = *decoder->executor;
        executor.CallAsync([&, owner = std::move(decoder)]() mutable {
            posted.PassThroughUntil(limit());
            // Runs the destructor inside a task of the executor that it terminates and flushes. On
            // a serial one all ten tasks still wait here, so the flush has to run them on this
            // thread.
            owner.reset();
            ended.Open();
        });
        for (int i = 0; i < 10; ++i)
            ASSERT_TRUE(executor.CallAsync([&] { ++decoded; }));
        posted.Open();
        ASSERT_TRUE(ended.PassThroughUntil(limit()));
        EXPECT_EQ(decodedBeforeEnd, 10);
    }
}

TEST_P(Executors, SeveralTasksMayFlushTheirOwnExecutorAtOnce) {
    const AsyncExecutorPtr executor = GetParam().create();
    std::atomic<int> ran{0};
    for (int i = 0; i < 20; ++i)
        executor->CallAsync([&] {
            // On a serial executor the flush runs the next task on the same thread, which flushes
            // in turn, so these calls can nest up to 20 deep.
            executor->Flush();
            ++ran;
        });
    executor->Flush();
    EXPECT_EQ(ran, 20);
}

TEST_P(Executors, AThrowingTaskIsLoggedAndTheNextOnesRun) {
    std::vector<std::string> logged;
    quoncore::logging::SetLogSink([&](const auto& message) { logged.push_back(message.text); });
    const AsyncExecutorPtr executor = GetParam().create();
    std::atomic<int> ran{0};
    executor->CallAsync([] { throw std::runtime_error("broken frame"); });
    // Isn't derived from std::exception, so there is no text to log but a fixed one.
    executor->CallAsync([] { throw 1; });
    executor->CallAsync([&] { ++ran; });
    executor->Flush();
    // The flush has waited for the logging too, so no task uses the local vector any more.
    quoncore::logging::SetLogSink({});
    EXPECT_EQ(ran, 1);
    // Kinds with several threads may log the two in either order.
    EXPECT_THAT(logged, testing::UnorderedElementsAre("broken frame", "Unknown exception"));
}

TEST(SubExecutor, RunsInPostingOrderAndNeverMoreThanAllowed) {
    for (const int concurrency : {1, 3}) {
        const auto executor = CreateSubExecutor(CreateIOBoundExecutor(), uint32_t(concurrency));
        std::atomic<int> running{0};
        std::atomic<int> most{0};
        std::vector<int> order;
        for (int i = 0; i < 2000; ++i)
            executor->CallAsync([&, i] {
                const int now = ++running;
                most = std::max(most.load(), now);
                // With a concurrency of 1 no two tasks overlap, so the vector needs no lock.
                if (concurrency == 1)
                    order.push_back(i);
                --running;
            });
        executor->Flush();
        EXPECT_LE(most, concurrency);
        if (concurrency == 1) {
            EXPECT_EQ(order.size(), 2000u);
            EXPECT_TRUE(std::ranges::is_sorted(order));
        }
    }
}

TEST(SubExecutor, ABusyOneLetsItsNeighboursWork) {
    const AsyncExecutorPtr parent = CreateCPUBoundExecutor();
    std::atomic<bool> neighbourRan{false};
    std::atomic<int> posted{0};
    std::vector<std::shared_ptr<AsyncThreadedSubExecutor>> busy;
    // As many as there are processors, so that together they can keep the parent busy.
    for (uint32_t i = 0; i < quoncore::utility::CPUCount(); ++i)
        busy.push_back(CreateSubExecutor(parent, 1));
    // Each of them always has another task waiting, until the neighbour has had its turn.
    std::function<void(size_t)> work = [&](size_t which) {
        std::this_thread::sleep_for(1ms);
        // Posts itself again until the neighbour has run. The cap ends the test even if that never
        // happens.
        if (!neighbourRan && ++posted < 1'000'000)
            busy[which]->CallAsync([&work, which] { work(which); });
    };
    // Two tasks each, so that while one runs the next is already waiting.
    for (size_t i = 0; i < busy.size(); ++i)
        for (int waiting = 0; waiting < 2; ++waiting)
            busy[i]->CallAsync([&work, i] { work(i); });
    const auto neighbour = CreateSubExecutor(parent, 1);
    neighbour->CallAsync([&] { neighbourRan = true; });
    neighbour->Flush();
    // The tasks refer to locals of this test, so all of them must be done before it returns.
    for (const auto& executor : busy)
        executor->Flush();
    EXPECT_TRUE(neighbourRan);
    // Far more than fair turns take, but well below the cap, so it tells a neighbour that got its
    // turn from one that starved until the others gave up.
    EXPECT_LT(posted, 100'000);
}

TEST(SharedExecutors, ATaskMayWaitForOthersThatItPosted) {
    using quoncore::async::Future;
    using quoncore::async::Promise;
    const AsyncExecutorPtr executor = GetIOBoundExecutor();
    constexpr int kCallers = 100; // more than the executor's usual threads
    std::atomic<int> sum{0};
    for (int i = 0; i < kCallers; ++i)
        executor->CallAsync([&] {
            Future<int> parts[2];
            for (int part = 0; part < 2; ++part) {
                Promise<int> promise;
                parts[part] = promise.GetFuture();
                executor->CallAsync(
                    [part, done = std::move(promise)]() mutable { done.SetValue(part); });
            }
            // The parts need threads of the same executor whose tasks are blocked here. If callers
            // held all of them and none were added, nothing would move.
            for (const Future<int>& part : parts)
                if (WaitForUntypedUntil(part, steady_clock::now() + 60s, true))
                    sum += part.Get();
        });
    executor->Flush();
    // Each caller adds 0 + 1, so the sum equals their number.
    EXPECT_EQ(sum, kCallers);
}

TEST(SharedExecutors, ATaskThatPostsManyGetsNoMoreThreadsThanAllowed) {
    constexpr int kAllowed = 64;
    const AsyncExecutorPtr executor = CreateIOBoundExecutor();
    const auto limit = steady_clock::now() + 60s;
    std::atomic<int> running{0};
    int most = 0;
    Gate release(true);
    executor->CallAsync([&] {
        // 256 tasks that all block at the gate, so the executor keeps having reason to add
        // threads.
        for (int i = 0; i < 4 * kAllowed; ++i)
            executor->CallAsync([&] {
                ++running;
                release.PassThroughUntil(limit);
            });
        while (running < kAllowed && steady_clock::now() < limit)
            std::this_thread::sleep_for(1ms);
        // Leaves time for threads beyond the limit to show up in the count.
        std::this_thread::sleep_for(20ms);
        // The posting task isn't counted in running, so the 64 expected are those at the gate.
        most = running;
        release.Open();
    });
    executor->Flush();
    EXPECT_EQ(most, kAllowed);
}

// As when a frame's completion drops another clip's decoder while every thread is taken.
TEST(SharedExecutors, ATaskMayFlushANeighbourWithoutAFreeThread) {
    const AsyncExecutorPtr parent = CreateCPUBoundExecutor();
    const uint32_t threads = quoncore::utility::CPUCount();
    std::barrier allTaken(threads);
    std::atomic<uint32_t> ran{0};
    for (uint32_t i = 0; i < threads; ++i)
        parent->CallAsync([&] {
            // Holds each task until as many run as there are processors, so the neighbours are
            // made while those threads are taken. A parent with fewer threads would hang here.
            allTaken.arrive_and_wait();
            const auto neighbour = CreateSubExecutor(parent, 1);
            for (int task = 0; task < 5; ++task)
                neighbour->CallAsync([&] { ++ran; });
            // The neighbour may find no free thread, so the flushing thread has to be able to run
            // its tasks itself.
            neighbour->Flush();
        });
    parent->Flush();
    EXPECT_EQ(ran, 5 * threads);
}

TEST(SharedExecutors, IdleExecutorsHaveNoThreads) {
    const size_t before = CountThreads();
    std::vector<AsyncExecutorPtr> executors;
    for (int i = 0; i < 200; ++i)
        executors.push_back(i % 2 ? CreateSerial() : CreateIOBoundExecutor());
    EXPECT_LE(CountThreads(), before); // those of other tests may leave meanwhile
    for (const AsyncExecutorPtr& executor : executors) {
        executor->CallAsync([] {});
        executor->Flush();
    }
    // The executors still exist here, so their threads have to leave because they are idle, not
    // because they are destroyed.
    EXPECT_TRUE(ThreadsFallTo(before, 60s));
}

TEST(Promise, ATaskThatNeverRanBreaksItsPromise) {
    using namespace quoncore::async;
    const AsyncExecutorPtr executor = CreateIOBoundExecutor();
    executor->Terminate();
    Promise<int> promise;
    const Future<int> future = promise.GetFuture();
    // Get doesn't wait: without a result it throws at once.
    EXPECT_THROW(future.Get(), FutureNotReadyException);
    EXPECT_FALSE(WaitForUntypedUntil(future, steady_clock::now() + 1ms, true));
    // The refused task is destroyed with the promise inside it, which ends the wait with an
    // exception instead of leaving the future pending.
    EXPECT_FALSE(CallAsyncImpl(
        executor, [carried = std::move(promise)]() mutable { carried.SetValue(1); }, 0));
    EXPECT_TRUE(WaitForUntypedUntil(future, steady_clock::now() + 60s, true));
    EXPECT_THROW(future.Get(), BrokenPromiseException);
    EXPECT_THROW(Future<int>().Get(), FutureIsCancelledException);

    Promise<int> replaced;
    const Future<int> forgotten = replaced.GetFuture();
    Promise<int> other;
    // Assigning over a promise gives up the old one, just as destroying it would.
    replaced = std::move(other);
    EXPECT_THROW(forgotten.Get(), BrokenPromiseException);

    Promise<int> failing;
    // A future taken only after the exception was set must still throw it, with its type kept.
    failing.SetException(std::make_exception_ptr(std::out_of_range("slice")));
    EXPECT_THROW(failing.GetFuture().Get(), std::out_of_range);
}

} // namespace
