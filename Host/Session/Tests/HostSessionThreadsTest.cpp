#include "quoncore/config.h"
#include "quoncore/debug.h"
#include "quoncore/filesupport.h"
#include "quoncore/threads.h"
#include "Session/HostSession.h"

#include <TestSupport/CountThreads.h>

#include <gmock/gmock.h>

#include <fstream>
#include <thread>

namespace {

using namespace quoncore;
using namespace std::chrono_literals;
using std::chrono::steady_clock;

class Events {
public:
    void Add(std::string event) {
        const std::scoped_lock lock(mMutex);
        mEvents.push_back(std::move(event));
    }
    std::vector<std::string> Take() {
        const std::scoped_lock lock(mMutex);
        return std::exchange(mEvents, {});
    }

private:
    std::mutex mMutex;
    std::vector<std::string> mEvents;
};

TEST(HostSession, EndsEverythingInOrderAndLeavesNoThread) {
    Events events;
    threads::Gate libraryEnded(true);
    threads::Gate hooksRan(true);
    const auto limit = [] { return steady_clock::now() + 60s; };
    const config::InitializerRegistrar first(
        "First", 4, [] {},
        [&] {
            events.Add("hook of First");
            hooksRan.Open();
        });
    const config::InitializerRegistrar second(
        "Second", 4, [] {}, [&] { events.Add("hook of Second"); }, {{"First"}});

    // Twice: a process may have one session after the other.
    for (int round = 0; round < 2; ++round) {
        const size_t threadsBefore = CountThreads();
        std::filesystem::path tempFolder;
        {
            libraryEnded.Close();
            hooksRan.Close();
            const auto endLibrary = [&] {
                events.Add("library");
                libraryEnded.Open();
            };
            Session::HostSession session({.terminateLibrary = endLibrary, .debugEntries = {}});

            const threads::AsyncExecutorPtr living = threads::CreateIOBoundExecutor();
            const auto last = threads::CreateSubExecutor(threads::GetCPUBoundExecutor(), 1);
            last->CallAsync([&] {
                hooksRan.PassThroughUntil(limit());
                events.Add("other executor");
            });
            threads::CreatePreTerminationExecutor()->CallAsync([&] {
                libraryEnded.PassThroughUntil(limit());
                events.Add("before termination");
            });
            threads::Gate started(true);
            config::CreateHeavyInitTask("Start-up", [&] {
                started.Open();
                std::this_thread::sleep_for(20ms);
                events.Add("start-up task");
            });
            started.PassThroughUntil(limit());
            tempFolder = filesupport::Dir::TempDir().FullPath();
            EXPECT_TRUE(exists(tempFolder));

            session.End();
            EXPECT_FALSE(living->CallAsync([] {}));
            EXPECT_TRUE(last->IsStopping());
            EXPECT_FALSE(threads::GetIOBoundExecutor()->CallAsync([] {}));
            EXPECT_FALSE(threads::CreateCPUBoundExecutor()->CallAsync([] {}));
        }
        EXPECT_THAT(events.Take(),
                    testing::ElementsAre("start-up task", "library", "before termination",
                                         "hook of Second", "hook of First", "other executor"));
        EXPECT_TRUE(ThreadsFallTo(threadsBefore, 300ms)); // idle ones would stay longer
        EXPECT_FALSE(exists(tempFolder));
    }
}

TEST(HostSession, StartUpTasksNotYetBegunAreDropped) {
    struct Task {
        std::atomic<int>& gone;
        ~Task() { ++gone; }
    };
    constexpr int kTasks = 200; // more than there are threads
    std::atomic<int> ended{0};
    std::atomic<int> gone{0};
    Session::HostSession session;
    for (int i = 0; i < kTasks; ++i)
        config::CreateHeavyInitTask("Slow", [&, task = std::unique_ptr<Task>(new Task{gone})] {
            const auto deadline = steady_clock::now() + 60s;
            while (gone == 0 && steady_clock::now() < deadline)
                std::this_thread::sleep_for(1ms);
            ++ended;
        });
    session.End();
    EXPECT_EQ(gone, kTasks);
    EXPECT_LT(ended, kTasks);
}

TEST(HostSession, ReadsDebugEntries) {
    const auto path = std::filesystem::temp_directory_path() /
                      ("HostSessionThreadsTest-" + std::to_string(threads::GetCurrentThreadID()));
    std::ofstream(path) << "# for developers\r\nHostSessionTest.Switch=a=b\r\nnot an entry\n";
    const Session::HostSession session({.terminateLibrary = {}, .debugEntries = path});
    std::filesystem::remove(path);
    auto& database = debug::DebugDatabase::Instance();
    EXPECT_EQ(database.GetEntry("HostSessionTest.Switch", "none"), "a=b");
    const uint32_t changes = database.ChangeCount();
    database.ClearEntry("HostSessionTest.Switch");
    EXPECT_EQ(database.GetEntry("HostSessionTest.Switch", "none"), "none");
    EXPECT_NE(database.ChangeCount(), changes);
    EXPECT_THROW(Session::HostSession(), std::logic_error);
}

} // namespace
