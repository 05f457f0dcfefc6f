#include "Session/HostSession.h"

#include "quoncore/config.h"
#include "quoncore/debug.h"
#include "quoncore/filesupport.h"
#include "quoncore/threads.h"

#include <atomic>
#include <fstream>
#include <stdexcept>
#include <string>

namespace Session {

namespace {

std::atomic<bool> sessionExists{false};

// Exporters wait for this name. The exporter host itself has nothing to prepare.
const quoncore::config::InitializerRegistrar exporterHost("Hessar::RaiiExporterHost", 4, [] {});

void ReadDebugEntries(const std::filesystem::path& path) {
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) {
        if (line.ends_with('\r'))
            line.pop_back();
        const size_t equals = line.find('=');
        if (line.starts_with('#') || equals == line.npos)
            continue;
        quoncore::debug::DebugDatabase::Instance().SetEntry(line.substr(0, equals),
                                                            line.substr(equals + 1));
    }
}

} // namespace

HostSession::HostSession(Settings settings)
    : mTerminateLibrary(std::move(settings.terminateLibrary)) {
    if (sessionExists.exchange(true))
        throw std::logic_error("A host session exists already");
    quoncore::threads::OpenExecutors();
    if (!settings.debugEntries.empty())
        ReadDebugEntries(settings.debugEntries);
    quoncore::config::RunInitializers();
}

HostSession::~HostSession() {
    End();
}

void HostSession::End() {
    if (std::exchange(mEnded, true))
        return;
    quoncore::config::EndHeavyInitTasks();
    if (mTerminateLibrary)
        quoncore::config::ExecuteTopLevelFunction(std::move(mTerminateLibrary));
    quoncore::threads::FinishPreTerminationExecutor();
    quoncore::config::RunTerminationHooks();
    quoncore::threads::CloseExecutors();
    quoncore::filesupport::Dir::RemoveTempDir();
    sessionExists = false;
}

} // namespace Session
