// What a library registers with the host, and how the host starts it.
#pragma once

#include "quoncore/exceptions.h"
#include "quoncore/Export.h"
#include "quoncore/onetimefunction.h"

#include <cstdint>
#include <exception>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace quoncore::config {

// An initialiser that must have had its turn before. One that nobody registered counts as met; that
// is traced unless the flag is set.
struct DependencyNamePacket {
    std::string name;
    bool mayBeMissing = false;
};

// A static object of a library. Its constructor only records; the host runs the body once, and the
// termination hook when the session ends, if the body had completed.
class QUON_API InitializerRegistrar {
public:
    InitializerRegistrar(std::string name, uint32_t flags, std::function<void()> body,
                         std::function<void()> terminationHook = {},
                         std::initializer_list<DependencyNamePacket> dependencies = {});
    ~InitializerRegistrar();
    InitializerRegistrar(const InitializerRegistrar&) = delete;
    InitializerRegistrar& operator=(const InitializerRegistrar&) = delete;

protected:
    InitializerRegistrar(std::string name, uint32_t flags, std::function<void()> body,
                         std::function<void()> terminationHook,
                         std::initializer_list<DependencyNamePacket> dependencies,
                         std::function<bool()> skip);

private:
    uint64_t mEntry;
};

// The predicate is asked once, right before the body's turn; true skips body and hook.
class QUON_API InitializerRegistrarCanBeSkipped : public InitializerRegistrar {
public:
    InitializerRegistrarCanBeSkipped(std::string name, uint32_t flags, std::function<void()> body,
                                     std::function<bool()> skip,
                                     std::function<void()> terminationHook = {},
                                     std::initializer_list<DependencyNamePacket> dependencies = {});
};

enum class InitializerOutcome { Pending, Completed, Failed, Skipped };

struct InitializerInfo {
    std::string name;
    uint32_t flags;
    InitializerOutcome outcome;
};

// For hosts. RunInitializers runs what is new, since a library may be loaded later; after
// RunTerminationHooks it starts afresh.
QUON_API void RunInitializers();
QUON_API void RunTerminationHooks();
// In the order they ran, then pending ones.
QUON_API std::vector<InitializerInfo> ListInitializers();

// Exactly one of the two is called: at once, on the calling thread, when the initialiser has
// completed.
QUON_API void ExecuteOnInitializationCompleted(std::string name, std::function<void()> completed,
                                               std::function<void()> failed);

// Runs the task once on a host thread after all bodies, then the second function when there is one;
// an exception goes to the handler.
QUON_API void CreateHeavyInitTask(std::string name, OneTimeFunction task,
                                  OneTimeFunction second = {},
                                  std::function<void(std::exception_ptr)> onError = {});
QUON_API void WaitForHeavyInitTasks();
QUON_API void EndHeavyInitTasks(); // drops those not yet begun, awaits the others

// Runs the function now, on the calling thread; logs and swallows exceptions. `result` tells
// whether it ended without one.
QUON_API void ExecuteTopLevelFunction(OneTimeFunction function, bool* result = nullptr);

// Texts by key: "$$$/path=Default" gives the text set for the path, else what follows the first
// "=". A text without "$$$/" comes back unchanged.
class QUON_API Localizer {
public:
    static Localizer& Get();
    std::u16string GetString(std::string_view key) const;
    void SetString(std::string_view path, std::u16string text);

private:
    Localizer() = default;
};

} // namespace quoncore::config
