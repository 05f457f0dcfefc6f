// A host that uses every codec, encoder and export at the same time, while cards leave and its
// session ends. Whatever comes with a good answer is right, and everything comes to an end.
#include "CodecTest.h"

#include <Calls/Calls.h>
#include <Dravik/SoftwareDevice.h>
#include <Samples/Coding.h>
#include <Samples/Encoding.h>
#include <Samples/ExportKind.h>
#include <Samples/Kind.h>
#include <Samples/Machine.h>
#include <Samples/MovingPicture.h>
#include <Wendrix/EncoderManager.h>
#include <Wendrix/Wendrix.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

using namespace Wendrix;

namespace {

constexpr int kFrames = 3;

// Something that a host does again and again. A failure is an exception; what comes out wrong fails
// the test.
struct Task {
    std::string name;
    std::function<void()> run;
};

// An encoder of a card serves one at a time: whoever finds it busy tries again.
std::function<void()> InTurns(std::function<void()> encode) {
    // Holds a copy of encode, so the task can be kept and run later. Only a std::runtime_error
    // counts as busy; another exception goes straight to the caller.
    return [=] {
        constexpr int kMostTries = 1000;
        for (int tries = 1;; ++tries)
            try {
                return encode();
            } catch (const std::runtime_error&) {
                // After the last try, or as soon as no card is left, the exception goes on to the
                // host, which notes it as a failure. 999 pauses of 20 ms make about 20 seconds of
                // patience.
                if (tries == kMostTries || Dravik::Detail::GetDeviceCount() == 0)
                    throw;
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
            }
    };
}

std::vector<Picture> FilmFor(const Samples::Kind& kind) {
    return Samples::DrawFilm(kFrames, std::max(64, kind.leastWidth),
                             std::max(48, kind.leastHeight));
}

// The same frames give the same pictures as to somebody who is alone.
Task DecodingTask(const Samples::Kind& kind) {
    // Stream and reference film are made once, while the list is built and no other task runs. The
    // shared pointers let copies of the function use the same data.
    const auto stream = std::make_shared<Samples::Stream>(kind.make(FilmFor(kind)));
    const auto alone = std::make_shared<Samples::DecodedFilm>(Samples::Decompress(kind, *stream));
    return {kind.name, [=] {
                const Samples::DecodedFilm film = Samples::Decompress(kind, *stream);
                for (size_t i = 0; i < film.pictures.size(); ++i)
                    EXPECT_EQ(film.pictures[i].Contents(), alone->pictures[i].Contents())
                        << kind.name << ", picture " << i;
            }};
}

std::vector<Task> DecodingTasks() {
    std::vector<Task> tasks;
    // The decompressor is made just to learn whether there is one for this kind now, so the list
    // depends on the hardware installed at this moment.
    for (const Samples::Kind& kind : Samples::Kinds())
        if (std::shared_ptr<DecompressorBase> decompressor;
            CodecFactory::MakeDecompressor(kind.type, decompressor, kind.vendor) ==
            CodecErrorType::None)
            tasks.push_back(DecodingTask(kind));
    return tasks;
}

std::vector<Task> CompressingTasks() {
    std::vector<Task> tasks;
    for (const Samples::Kind& kind : Samples::Kinds()) {
        const std::vector<Picture> film = FilmFor(kind);
        const auto alone = std::make_shared<Samples::Stream>(kind.make(film));
        if (alone->secondsToCompress > 0)
            tasks.push_back({"writing " + kind.name, [=] {
                                 EXPECT_EQ(kind.make(film).frames, alone->frames) << kind.name;
                             }});
    }
    return tasks;
}

std::vector<Task> EncodingTasks() {
    std::vector<Task> tasks;
    const std::vector<Picture> film = Samples::DrawFilm(kFrames, 320, 192);
    for (const CodecVendor vendor : {CodecVendor::NVIDIA, CodecVendor::AMD, CodecVendor::Intel})
        for (const HwAccCodecType codec : {HwAccCodecType::H264, HwAccCodecType::HEVC})
            if (EncoderManager::GetEncoder(vendor, codec))
                tasks.push_back(
                    {"encoder " + std::to_string(int(vendor)) + std::to_string(int(codec)),
                     InTurns([=] {
                         // Fetched anew at each try, as the card may have left since the list was
                         // made. Null becomes a runtime_error, so InTurns tries again while some
                         // card remains and gives up when none does.
                         const auto encoder = EncoderManager::GetEncoder(vendor, codec);
                         if (!encoder)
                             throw std::runtime_error("gone");
                         const Samples::EncodedFilm encoded = Samples::Encode(*encoder, film);
                         for (size_t i = 0; i < film.size(); ++i)
                             EXPECT_GT(Samples::PSNR(encoded.pictures[i], film[i]), 28)
                                 << int(vendor) << ", picture " << i;
                     })});
    return tasks;
}

std::vector<Task> ExportingTasks() {
    std::vector<Task> tasks;
    for (const Samples::ExportKind& kind : Samples::ExportKinds())
        tasks.push_back({kind.name, InTurns([=] {
                             // Made within the try, so a repeated export starts with a new file
                             // object and not with that of the failed one.
                             const TemporaryFile file(kind.fileName, {});
                             const auto draw = [](int frame) {
                                 return Samples::DrawFrame(frame, 320, 192);
                             };
                             kind.write(file.Path(), {kFrames, draw});
                         })});
    return tasks;
}

std::vector<Task> AllTasks() {
    std::vector<Task> all;
    for (auto* make : {DecodingTasks, CompressingTasks, EncodingTasks, ExportingTasks})
        std::ranges::move(make(), std::back_inserter(all));
    return all;
}

// A thread for each task.
class BusyHost {
public:
    explicit BusyHost(const std::vector<Task>& tasks) {
        // The threads keep references into the caller's vector, which must therefore stay alive
        // and unchanged as long as the host. They begin by waiting, since mRuns is 0.
        for (const Task& task : tasks)
            mThreads.emplace_back([this, &task] { Work(task); });
    }
    // A task in progress is finished, but runs still owed are dropped. The lock is released at the
    // end of this body; then mThreads, declared last, is destroyed first and joins while mutex and
    // condition still exist.
    ~BusyHost() {
        const std::scoped_lock lock(mMutex);
        mIsStopping = true;
        mChanged.notify_all();
    }

    // All tasks, so many times each.
    void Start(int times) {
        const std::scoped_lock lock(mMutex);
        // Both numbers are totals since the beginning. With 10 tasks, Start(1) gives 1 run and 10
        // ends; Start(2) after it gives 3 and 30, and WaitUntilInTheMidst then waits for 20, when
        // half of the new runs are over.
        mRuns += times;
        mExpectedEnds += size_t(times) * mThreads.size();
        mChanged.notify_all();
    }
    void WaitUntilInTheMidst() { WaitForEnds(mExpectedEnds - mThreads.size()); }
    void WaitUntilDone() { WaitForEnds(mExpectedEnds); }

    // What went wrong since the last call.
    std::vector<std::string> TakeFailures() {
        const std::scoped_lock lock(mMutex);
        return std::exchange(mFailures, {});
    }

private:
    void Work(const Task& task) {
        std::unique_lock lock(mMutex);
        // Each thread counts its own runs against the common total, so one that is still busy at a
        // Start catches up later and loses none.
        for (int done = 0;; ++done) {
            mChanged.wait(lock, [&] { return mRuns > done || mIsStopping; });
            if (mIsStopping)
                return;
            // Without the lock, or the tasks would run one after another.
            lock.unlock();
            std::string failure;
            try {
                task.run();
            } catch (const std::exception& error) {
                failure = task.name + ": " + error.what();
            }
            lock.lock();
            if (!failure.empty())
                mFailures.push_back(failure);
            // A failed run counts as ended too, or the waiting test would not reach its number.
            ++mEnds;
            mChanged.notify_all();
        }
    }

    void WaitForEnds(size_t count) {
        constexpr std::chrono::minutes kPatience{8};
        std::unique_lock lock(mMutex);
        if (!mChanged.wait_for(lock, kPatience, [&] { return mEnds >= count; }))
            throw std::runtime_error("somebody waits for ever");
    }

    std::mutex mMutex;
    std::condition_variable mChanged;
    int mRuns = 0; // of each task, since the beginning
    size_t mEnds = 0, mExpectedEnds = 0;
    std::vector<std::string> mFailures;
    bool mIsStopping = false;
    std::vector<std::jthread> mThreads; // go first
};

const Session::HostSession::Settings kSettings{.terminateLibrary = Terminate};

void TakeCardsOut() {
    // Ends because Unregister takes the first device out of the list and the next one moves to
    // index 0. Each must be a SoftwareDevice: for another the cast gives null.
    while (const auto device = Dravik::Detail::GetDevice(0))
        std::dynamic_pointer_cast<Dravik::SoftwareDevice>(device)->Unregister();
}

} // namespace

TEST(EverythingAtOnce, CardsLeaveAndSessionsEnd) {
    std::vector<Task> tasks;
    std::map<std::string, int64_t> kept; // for as long as the process lives
    // Two equal rounds: what the first leaves alive is the measure for the second. The tasks live
    // through both counts, so what they hold doesn't show as a difference.
    for (int round = 0; round < 2; ++round) {
        {
            // Declared first, so it goes last: the host joins its threads before session and
            // hardware are destroyed.
            const auto hardware = Samples::InstallHardware();
            std::optional<Session::HostSession> session(kSettings);
            quoncore::config::WaitForHeavyInitTasks();
            if (tasks.empty())
                tasks = AllTasks();
            BusyHost host(tasks);
            host.Start(1);
            host.WaitUntilDone();
            // Undisturbed, no task may fail. Later failures aren't looked at, because a task may
            // well fail once cards or session are gone; wrong results and endless waiting still
            // count.
            EXPECT_THAT(host.TakeFailures(), testing::IsEmpty());
            host.Start(2);
            host.WaitUntilInTheMidst();
            TakeCardsOut();
            host.WaitUntilDone();
            host.Start(2);
            host.WaitUntilInTheMidst();
            session.reset();
            host.WaitUntilDone();
        }
        Session::HostSession{kSettings}; // takes along what began after the end
        if (round == 0)
            kept = Calls::AliveCounts();
    }
    EXPECT_EQ(Calls::AliveCounts(), kept);
}
