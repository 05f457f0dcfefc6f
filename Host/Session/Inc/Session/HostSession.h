// A host's life: start-up, and an end in the order that libraries rely on.
#pragma once

#include "quoncore/Export.h"

#include <filesystem>
#include <functional>

namespace Session {

// Build one on the main thread before any codec is used. One at a time.
class QUON_API HostSession {
public:
    struct Settings {
        // The codec library's own end, for example Wendrix::Terminate.
        std::function<void()> terminateLibrary = {};
        // Entries of the debug database, one key=value a line; lines that begin with # are
        // comments.
        std::filesystem::path debugEntries = {};
    };

    // Runs the initialisers of every library that is loaded.
    HostSession() : HostSession(Settings()) {}
    explicit HostSession(Settings settings);
    ~HostSession();
    HostSession(const HostSession&) = delete;
    HostSession& operator=(const HostSession&) = delete;

    // Start-up tasks, the codec library, tasks due before termination, termination hooks, every
    // other executor. Afterwards no thread of the host's libraries runs. The destructor calls it
    // too.
    void End();

private:
    std::function<void()> mTerminateLibrary;
    bool mEnded = false;
};

} // namespace Session
