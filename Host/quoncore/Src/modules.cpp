#include "quoncore/modules.h"

#include "quoncore/neverdestroyed.h"
#include "quoncore/string.h"

#include <dlfcn.h>

#include <array>
#include <memory>
#include <mutex>
#include <utility>

namespace quoncore::utility {

struct Module {
    std::string name;
    void* library; // null: a stand-in
    ModuleEntries entries;
};

namespace {

// Only these are ever opened, by names that the system's loader looks up in its own folders.
constexpr auto kLibraries = std::to_array<std::pair<std::string_view, const char*>>({
    {"libavcodec.dll", "libavcodec.so.59"},
    {"libavformat.dll", "libavformat.so.59"},
    {"libavutil.dll", "libavutil.so.57"},
    {"OpenCL.dll", "libOpenCL.so.1"},
});

struct StandIn {
    bool isHidden;
    ModuleEntries entries;
};

struct Modules {
    std::mutex mutex;
    std::map<std::string, StandIn, std::less<>> standIns;
    std::map<std::string, size_t, std::less<>> loadCounts;

    static Modules& Instance() {
        static NeverDestroyed<Modules> modules;
        return *modules;
    }
};

// They stay mapped once they are open: what they stand on leaks with every new load, and loading
// takes longer than opening a clip should.
void* OpenLibrary(std::string_view name) {
    for (const auto& [module, library] : kLibraries)
        if (module == name)
            return dlopen(library, RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    return nullptr;
}

} // namespace

Module* OS_LoadModule(std::u16string_view name) {
    auto module = std::make_unique<Module>(Module{string::UTF16ToUTF8(name), nullptr, {}});
    Modules& modules = Modules::Instance();
    const std::scoped_lock lock(modules.mutex);
    if (const auto found = modules.standIns.find(module->name); found != modules.standIns.end()) {
        if (found->second.isHidden)
            return nullptr;
        module->entries = found->second.entries;
    } else {
        module->library = OpenLibrary(module->name);
        if (!module->library)
            return nullptr;
    }
    ++modules.loadCounts[module->name];
    return module.release();
}

void OS_UnloadModule(Module* module) {
    if (!module)
        return;
    const std::unique_ptr<Module> owned(module);
    if (owned->library)
        dlclose(owned->library);
    Modules& modules = Modules::Instance();
    const std::scoped_lock lock(modules.mutex);
    --modules.loadCounts[owned->name];
}

void* GetFunctionPointerFromModuleImpl(Module* module, const char* entry) {
    if (!module)
        return nullptr;
    if (module->library)
        return dlsym(module->library, entry);
    const auto found = module->entries.find(entry);
    return found == module->entries.end() ? nullptr : found->second;
}

void InstallModule(std::string_view name, ModuleEntries entries) {
    Modules& modules = Modules::Instance();
    const std::scoped_lock lock(modules.mutex);
    modules.standIns.insert_or_assign(std::string(name), StandIn{false, std::move(entries)});
}

void HideModule(std::string_view name) {
    Modules& modules = Modules::Instance();
    const std::scoped_lock lock(modules.mutex);
    modules.standIns.insert_or_assign(std::string(name), StandIn{true, {}});
}

void RestoreModule(std::string_view name) {
    Modules& modules = Modules::Instance();
    const std::scoped_lock lock(modules.mutex);
    modules.standIns.erase(std::string(name));
}

size_t ModuleLoadCount(std::string_view name) {
    Modules& modules = Modules::Instance();
    const std::scoped_lock lock(modules.mutex);
    const auto found = modules.loadCounts.find(name);
    return found == modules.loadCounts.end() ? 0 : found->second;
}

} // namespace quoncore::utility
