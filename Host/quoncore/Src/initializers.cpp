#include "heavyinit.h"
#include "quoncore/config.h"
#include "quoncore/debug.h"
#include "quoncore/logging.h"
#include "quoncore/neverdestroyed.h"

#include <algorithm>
#include <memory>
#include <mutex>

namespace quoncore::config {

namespace {

struct Initializer {
    uint64_t id;
    std::string name;
    uint32_t flags;
    std::function<void()> body;
    std::function<void()> terminationHook;
    std::vector<DependencyNamePacket> dependencies;
    std::function<bool()> skip;

    InitializerOutcome outcome = InitializerOutcome::Pending;
    uint64_t turn = 0; // counts from 1

    bool IsPending() const { return turn == 0; }
};

using InitializerPtr = std::shared_ptr<Initializer>;

struct CompletionWaiter {
    std::string name;
    std::function<void()> completed;
    std::function<void()> failed;

    void Call(InitializerOutcome outcome) const {
        const auto& function = outcome == InitializerOutcome::Completed ? completed : failed;
        if (function)
            function();
    }
};

// False when an exception ended the function; it is reported.
bool RunReported(std::string_view what, std::string_view name, const std::function<void()>& run) {
    std::string reason;
    try {
        run();
        return true;
    } catch (const std::exception& exception) {
        reason = exception.what();
    } catch (...) {
        reason = "unknown exception";
    }
    debug::DoSimpleAssert(__FILE__, __LINE__, "quoncore::config", "no exception",
                          std::string(what) + " \"" + std::string(name) + "\": " + reason);
    return false;
}

class Registry {
public:
    static Registry& Instance() {
        static NeverDestroyed<Registry> registry;
        return *registry;
    }

    uint64_t Add(Initializer initializer) {
        const std::scoped_lock lock(mMutex);
        initializer.id = ++mLastID;
        mInitializers.push_back(std::make_shared<Initializer>(std::move(initializer)));
        return mLastID;
    }

    void Remove(uint64_t id) {
        const std::scoped_lock lock(mMutex);
        std::erase_if(mInitializers,
                      [&](const auto& initializer) { return initializer->id == id; });
    }

    void RunAll();
    void RunTerminationHooks();
    void WaitFor(CompletionWaiter waiter);
    std::vector<InitializerInfo> List();

private:
    // These are called with the lock held.
    std::vector<InitializerPtr> PendingDependencies(const Initializer& initializer) const;
    std::vector<InitializerPtr> Reachable(const InitializerPtr& from) const;
    InitializerPtr FirstReady() const;
    std::vector<InitializerPtr> FirstCycle() const;
    std::vector<InitializerPtr> InOrderOfTurns() const;
    InitializerOutcome OutcomeOf(std::string_view name) const;

    std::vector<InitializerPtr> TakeNext();
    void TraceMissingDependencies(const Initializer& initializer);
    void Run(Initializer& initializer);
    void TellWaiters(std::string_view name);

    std::recursive_mutex mRunMutex; // one run at a time
    bool mIsRunning = false;
    bool mIsTerminated = false;

    std::mutex mMutex;
    std::vector<InitializerPtr> mInitializers; // in registration order
    std::vector<CompletionWaiter> mWaiters;
    uint64_t mLastID = 0;
    uint64_t mLastTurn = 0;
};

std::vector<InitializerPtr> Registry::PendingDependencies(const Initializer& initializer) const {
    std::vector<InitializerPtr> pending;
    for (const InitializerPtr& other : mInitializers)
        if (other->IsPending() && std::ranges::count(initializer.dependencies, other->name,
                                                     &DependencyNamePacket::name) > 0)
            pending.push_back(other);
    return pending;
}

std::vector<InitializerPtr> Registry::Reachable(const InitializerPtr& from) const {
    std::vector<InitializerPtr> reached = PendingDependencies(*from);
    for (size_t i = 0; i < reached.size(); ++i)
        for (const InitializerPtr& next : PendingDependencies(*reached[i]))
            if (std::ranges::count(reached, next) == 0)
                reached.push_back(next);
    return reached;
}

InitializerPtr Registry::FirstReady() const {
    for (const InitializerPtr& initializer : mInitializers)
        if (initializer->IsPending() && PendingDependencies(*initializer).empty())
            return initializer;
    return nullptr;
}

// Initialisers that wait for each other and for nobody else. When none is ready there are some,
// unless none is pending.
std::vector<InitializerPtr> Registry::FirstCycle() const {
    for (const InitializerPtr& initializer : mInitializers) {
        if (!initializer->IsPending())
            continue;
        std::vector<InitializerPtr> cycle = Reachable(initializer);
        const bool isClosed = std::ranges::all_of(cycle, [&](const InitializerPtr& member) {
            return std::ranges::count(Reachable(member), initializer) > 0;
        });
        if (isClosed) {
            std::ranges::sort(cycle, {}, &Initializer::id);
            return cycle;
        }
    }
    return {};
}

std::vector<InitializerPtr> Registry::InOrderOfTurns() const {
    std::vector<InitializerPtr> ordered;
    std::ranges::copy_if(mInitializers, std::back_inserter(ordered),
                         [](const auto& initializer) { return !initializer->IsPending(); });
    std::ranges::sort(ordered, {}, &Initializer::turn);
    return ordered;
}

InitializerOutcome Registry::OutcomeOf(std::string_view name) const {
    auto outcome = InitializerOutcome::Pending;
    for (const InitializerPtr& initializer : mInitializers)
        if (initializer->name == name && outcome != InitializerOutcome::Completed)
            outcome = initializer->outcome;
    return outcome;
}

void Registry::TraceMissingDependencies(const Initializer& initializer) {
    for (const DependencyNamePacket& dependency : initializer.dependencies) {
        if (dependency.mayBeMissing)
            continue;
        std::unique_lock lock(mMutex);
        const bool isMissing = std::ranges::none_of(
            mInitializers, [&](const auto& known) { return known->name == dependency.name; });
        lock.unlock();
        if (isMissing)
            QUON_TRACE(3, "quoncore.config",
                       "Initialiser " << initializer.name << " depends on " << dependency.name
                                      << ", which nobody registered");
    }
}

void Registry::Run(Initializer& initializer) {
    TraceMissingDependencies(initializer);
    auto outcome = InitializerOutcome::Completed;
    const bool ended = RunReported("Initialiser", initializer.name, [&] {
        if (initializer.skip && initializer.skip())
            outcome = InitializerOutcome::Skipped;
        else if (initializer.body)
            initializer.body();
    });
    if (!ended)
        outcome = InitializerOutcome::Failed;
    {
        const std::scoped_lock lock(mMutex);
        initializer.outcome = outcome;
    }
    TellWaiters(initializer.name);
}

// One that is ready, or a whole cycle.
std::vector<InitializerPtr> Registry::TakeNext() {
    std::unique_lock lock(mMutex);
    std::vector<InitializerPtr> next;
    if (InitializerPtr ready = FirstReady())
        next.push_back(std::move(ready));
    const bool isCycle = next.empty();
    if (isCycle)
        next = FirstCycle();
    for (const InitializerPtr& initializer : next)
        initializer->turn = ++mLastTurn;
    lock.unlock();

    if (isCycle && !next.empty()) {
        std::string names;
        for (const InitializerPtr& initializer : next)
            names += " \"" + initializer->name + "\"";
        debug::DoSimpleAssert(__FILE__, __LINE__, "quoncore::config::RunInitializers", "no cycle",
                              "Initialisers depend on each other:" + names);
    }
    return next;
}

void Registry::RunAll() {
    const std::scoped_lock running(mRunMutex);
    if (mIsRunning)
        return; // called by a body: the run under way takes in what is new
    mIsRunning = true;
    HoldHeavyInitTasks();
    if (std::exchange(mIsTerminated, false)) {
        const std::scoped_lock lock(mMutex);
        for (const InitializerPtr& initializer : mInitializers) {
            initializer->outcome = InitializerOutcome::Pending;
            initializer->turn = 0;
        }
    }
    for (auto next = TakeNext(); !next.empty(); next = TakeNext())
        for (const InitializerPtr& initializer : next)
            Run(*initializer);
    ReleaseHeavyInitTasks();
    mIsRunning = false;
}

void Registry::RunTerminationHooks() {
    const std::scoped_lock running(mRunMutex);
    if (std::exchange(mIsTerminated, true))
        return;
    std::vector<InitializerPtr> ended;
    std::vector<CompletionWaiter> waiters;
    {
        const std::scoped_lock lock(mMutex);
        ended = InOrderOfTurns();
        waiters.swap(mWaiters);
    }
    for (const CompletionWaiter& waiter : waiters)
        RunReported("Waiter for", waiter.name, [&] { waiter.Call(InitializerOutcome::Failed); });
    std::ranges::reverse(ended);
    for (const InitializerPtr& initializer : ended)
        if (initializer->outcome == InitializerOutcome::Completed && initializer->terminationHook)
            RunReported("Termination hook of", initializer->name, initializer->terminationHook);
}

void Registry::WaitFor(CompletionWaiter waiter) {
    std::unique_lock lock(mMutex);
    const InitializerOutcome outcome = OutcomeOf(waiter.name);
    if (outcome == InitializerOutcome::Pending) {
        mWaiters.push_back(std::move(waiter));
        return;
    }
    lock.unlock();
    waiter.Call(outcome);
}

void Registry::TellWaiters(std::string_view name) {
    std::vector<CompletionWaiter> told;
    std::unique_lock lock(mMutex);
    const InitializerOutcome outcome = OutcomeOf(name);
    if (outcome == InitializerOutcome::Pending)
        return;
    const auto isOther = [&](const CompletionWaiter& waiter) { return waiter.name != name; };
    const auto first = std::stable_partition(mWaiters.begin(), mWaiters.end(), isOther);
    std::move(first, mWaiters.end(), std::back_inserter(told));
    mWaiters.erase(first, mWaiters.end());
    lock.unlock();
    for (const CompletionWaiter& waiter : told)
        RunReported("Waiter for", name, [&] { waiter.Call(outcome); });
}

std::vector<InitializerInfo> Registry::List() {
    const std::scoped_lock lock(mMutex);
    std::vector<InitializerPtr> ordered = InOrderOfTurns();
    std::ranges::copy_if(mInitializers, std::back_inserter(ordered), &Initializer::IsPending);
    std::vector<InitializerInfo> list;
    for (const InitializerPtr& initializer : ordered)
        list.push_back({initializer->name, initializer->flags, initializer->outcome});
    return list;
}

} // namespace

InitializerRegistrar::InitializerRegistrar(std::string name, uint32_t flags,
                                           std::function<void()> body,
                                           std::function<void()> terminationHook,
                                           std::initializer_list<DependencyNamePacket> dependencies)
    : InitializerRegistrar(std::move(name), flags, std::move(body), std::move(terminationHook),
                           dependencies, {}) {}

InitializerRegistrar::InitializerRegistrar(std::string name, uint32_t flags,
                                           std::function<void()> body,
                                           std::function<void()> terminationHook,
                                           std::initializer_list<DependencyNamePacket> dependencies,
                                           std::function<bool()> skip)
    : mEntry(Registry::Instance().Add({.id = 0,
                                       .name = std::move(name),
                                       .flags = flags,
                                       .body = std::move(body),
                                       .terminationHook = std::move(terminationHook),
                                       .dependencies = dependencies,
                                       .skip = std::move(skip)})) {}

InitializerRegistrar::~InitializerRegistrar() {
    Registry::Instance().Remove(mEntry);
}

InitializerRegistrarCanBeSkipped::InitializerRegistrarCanBeSkipped(
    std::string name, uint32_t flags, std::function<void()> body, std::function<bool()> skip,
    std::function<void()> terminationHook, std::initializer_list<DependencyNamePacket> dependencies)
    : InitializerRegistrar(std::move(name), flags, std::move(body), std::move(terminationHook),
                           dependencies, std::move(skip)) {}

void RunInitializers() {
    Registry::Instance().RunAll();
}

void RunTerminationHooks() {
    Registry::Instance().RunTerminationHooks();
}

std::vector<InitializerInfo> ListInitializers() {
    return Registry::Instance().List();
}

void ExecuteOnInitializationCompleted(std::string name, std::function<void()> completed,
                                      std::function<void()> failed) {
    Registry::Instance().WaitFor({std::move(name), std::move(completed), std::move(failed)});
}

void ExecuteTopLevelFunction(OneTimeFunction function, bool* result) {
    bool ended = true;
    try {
        function();
    } catch (...) {
        ended = false;
        logging::LogCurrentException("ExecuteTopLevelFunction");
    }
    if (result)
        *result = ended;
}

} // namespace quoncore::config
