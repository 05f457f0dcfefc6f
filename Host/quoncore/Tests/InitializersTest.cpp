#include "quoncore/config.h"
#include "quoncore/debug.h"

#include <gmock/gmock.h>

#include <memory>
#include <thread>

namespace {

using namespace quoncore::config;
using enum InitializerOutcome;
using testing::ElementsAre;
using testing::ElementsAreArray;

using Log = std::vector<std::string>;

struct Wanted {
    std::string name;
    std::vector<std::string> dependencies = {};
    InitializerOutcome outcome = Completed;
};

// Registrars that note their bodies and hooks, and no others: host libraries have some too.
class Registrars {
public:
    explicit Registrars(Log& log) : mLog(log) {}

    void Add(const Wanted& wanted, std::function<void()> body = {}) {
        const std::string name = wanted.name;
        const auto run = [this, name, body, outcome = wanted.outcome] {
            mLog.push_back(name);
            if (body)
                body();
            if (outcome == Failed)
                throw std::runtime_error("no such card");
        };
        const auto hook = [this, name] { mLog.push_back("~" + name); };
        const auto skip = [outcome = wanted.outcome] { return outcome == Skipped; };
        auto dependencies = wanted.dependencies;
        dependencies.resize(2);
        mRegistrars.push_back(std::make_unique<InitializerRegistrarCanBeSkipped>(
            name, 4, run, skip, hook,
            std::initializer_list<DependencyNamePacket>{
                {dependencies[0], dependencies[0].empty()},
                {dependencies[1], dependencies[1].empty()}}));
        mNames.push_back(name);
    }

    std::vector<InitializerOutcome> Outcomes() const {
        std::vector<InitializerOutcome> outcomes;
        for (const std::string& name : mNames)
            for (const InitializerInfo& info : ListInitializers())
                if (info.name == name)
                    outcomes.push_back(info.outcome);
        return outcomes;
    }

private:
    Log& mLog;
    std::vector<std::string> mNames;
    std::vector<std::unique_ptr<InitializerRegistrar>> mRegistrars;
};

struct Reports {
    Reports() {
        quoncore::debug::SetAssertSink(
            [this](const char*, int, const char*, const char*, std::string_view message) {
                texts.emplace_back(message);
            });
    }
    ~Reports() { quoncore::debug::SetAssertSink({}); }
    Log texts;
};

struct Graph {
    const char* description;
    std::vector<Wanted> initializers; // in registration order
    Log order;
    size_t reports = 0;
};

const Graph kGraphs[] = {
    {"registration order", {{"A"}, {"B"}, {"C"}}, {"A", "B", "C"}},
    {"moved behind its dependency", {{"A", {"C"}}, {"B"}, {"C"}, {"D"}}, {"B", "C", "A", "D"}},
    {"chain", {{"A", {"B"}}, {"B", {"C"}}, {"C"}}, {"C", "B", "A"}},
    {"a skipped one is met", {{"A", {"B"}}, {"B", {}, Skipped}}, {"A"}},
    {"a failed one is met", {{"A", {"B"}}, {"B", {}, Failed}, {"C"}}, {"B", "A", "C"}, 1},
    {"an unknown one is met", {{"A", {"Nobody"}}, {"B"}}, {"A", "B"}},
    {"cycle, and one that waits for it",
     {{"D", {"A"}}, {"A", {"B"}}, {"B", {"C"}}, {"C", {"A"}}, {"E"}},
     {"E", "A", "B", "C", "D"},
     1},
    {"two cycles, one behind the other",
     {{"A", {"B", "C"}}, {"B", {"A"}}, {"C", {"D"}}, {"D", {"C"}}},
     {"C", "D", "A", "B"},
     2},
    {"waits for itself", {{"A", {"A"}}, {"B"}}, {"B", "A"}, 1},
};

TEST(Initializers, RunOnceEachInOrderOfDependencies) {
    for (const Graph& graph : kGraphs) {
        SCOPED_TRACE(graph.description);
        const Reports reports;
        Log log;
        Registrars registrars(log);
        std::vector<InitializerOutcome> outcomes;
        for (const Wanted& wanted : graph.initializers) {
            registrars.Add(wanted);
            outcomes.push_back(wanted.outcome);
        }
        RunInitializers();
        RunInitializers();
        EXPECT_THAT(log, ElementsAreArray(graph.order));
        EXPECT_THAT(registrars.Outcomes(), ElementsAreArray(outcomes));
        EXPECT_EQ(reports.texts.size(), graph.reports);
    }
}

TEST(Initializers, LibrariesLoadedLaterRunLater) {
    Log log;
    Registrars registrars(log);
    registrars.Add({"Early"}, [&] {
        registrars.Add({"BroughtByEarly"});
        RunInitializers(); // doesn't nest
        log.push_back("end of Early");
    });
    registrars.Add({"Second"});
    RunInitializers();
    registrars.Add({"Late", {"Early"}});
    RunInitializers();
    EXPECT_THAT(log, ElementsAre("Early", "end of Early", "Second", "BroughtByEarly", "Late"));
}

TEST(Initializers, HooksRunInReverseAndASecondSessionStartsAfresh) {
    const Reports reports;
    Log log;
    Registrars registrars(log);
    registrars.Add({"A", {"B"}});
    registrars.Add({"B"});
    registrars.Add({"C", {}, Skipped});
    registrars.Add({"D", {}, Failed});
    RunInitializers();
    RunTerminationHooks();
    RunTerminationHooks();
    EXPECT_THAT(log, ElementsAre("B", "A", "D", "~A", "~B"));
    log.clear();
    RunInitializers();
    EXPECT_THAT(log, ElementsAre("B", "A", "D"));
}

TEST(Initializers, UnknownDependenciesAreTracedUnlessTheyMayBeMissing) {
    Log traced;
    quoncore::debug::SetTraceLevel("quoncore.config", 10);
    quoncore::debug::SetTraceSink(
        [&](int, std::string_view, std::string_view text) { traced.emplace_back(text); });
    const InitializerRegistrar registrar("A", 10, [] {}, {}, {{"Lost"}, {"Optional", true}});
    RunInitializers();
    quoncore::debug::SetTraceLevel("quoncore.config", 0);
    quoncore::debug::SetTraceSink({});
    EXPECT_THAT(traced, ElementsAre(testing::HasSubstr("Lost")));
}

TEST(Initializers, CompletionIsToldBeforeTheCallReturnsOrOnceLater) {
    Log log;
    const auto ask = [&](const std::string& name) {
        ExecuteOnInitializationCompleted(
            name, [&, name] { log.push_back(name + " done"); },
            [&, name] { log.push_back(name + " failed"); });
    };
    const Reports reports;
    Registrars registrars(log);
    registrars.Add({"Good"});
    registrars.Add({"Bad", {}, Failed});
    ask("Good");
    ask("Bad");
    ask("Never registered");
    EXPECT_THAT(log, ElementsAre());
    RunInitializers();
    EXPECT_THAT(log, ElementsAre("Good", "Good done", "Bad", "Bad failed"));

    log.clear();
    ask("Good");
    EXPECT_THAT(log, ElementsAre("Good done"));

    log.clear();
    RunTerminationHooks();
    EXPECT_THAT(log, ElementsAre("Never registered failed", "~Good"));
}

TEST(Initializers, HeavyTasksRunOnAHostThreadAfterAllBodies) {
    std::atomic<bool> allBodiesRan{false};
    bool ranLast = false;
    bool ranSecond = false;
    std::thread::id thread;
    std::string error;
    Log log;
    Registrars registrars(log);
    registrars.Add({"A"}, [&] {
        CreateHeavyInitTask(
            "Task",
            [&] {
                ranLast = allBodiesRan;
                thread = std::this_thread::get_id();
            },
            [&] { ranSecond = true; });
        CreateHeavyInitTask(
            "Failing", [] { throw std::runtime_error("no driver"); }, {},
            [&](std::exception_ptr exception) {
                try {
                    std::rethrow_exception(exception);
                } catch (const std::exception& caught) {
                    error = caught.what();
                }
            });
    });
    registrars.Add({"B"}, [&] { allBodiesRan = true; });
    RunInitializers();
    WaitForHeavyInitTasks();
    EXPECT_TRUE(ranLast);
    EXPECT_TRUE(ranSecond);
    EXPECT_NE(thread, std::this_thread::get_id());
    EXPECT_EQ(error, "no driver");
}

} // namespace
