// Libraries that are loaded at run time, under the names that they have on the host's platform.
#pragma once

#include "quoncore/Export.h"

#include <cstddef>
#include <map>
#include <string>
#include <string_view>

namespace quoncore::utility {

struct Module;

// Null when there is no such module. A stand-in of that name goes first, then the Linux library
// that a fixed table gives for it; nothing else is ever opened.
QUON_API Module* OS_LoadModule(std::u16string_view name);
QUON_API void OS_UnloadModule(Module* module);
// Null when the module is null or has no such entry.
QUON_API void* GetFunctionPointerFromModuleImpl(Module* module, const char* entry);

// The entry as the function that the pointer is for; false, and a null pointer, without one.
template<class Function>
bool FindEntry(Module* module, const char* name, Function*& entry) {
    entry = reinterpret_cast<Function*>(GetFunctionPointerFromModuleImpl(module, name));
    return entry != nullptr;
}

// Holds a module while it lives.
class QUON_API ScModuleLoadUnload {
public:
    explicit ScModuleLoadUnload(std::u16string_view name) : mModule(OS_LoadModule(name)) {}
    ~ScModuleLoadUnload() { OS_UnloadModule(mModule); }
    ScModuleLoadUnload(const ScModuleLoadUnload&) = delete;
    ScModuleLoadUnload& operator=(const ScModuleLoadUnload&) = delete;

    Module* GetModuleRef() const { return mModule; }

private:
    Module* mModule;
};

// For hosts and tests. Modules that are already loaded stay as they are.
using ModuleEntries = std::map<std::string, void*, std::less<>>;
QUON_API void InstallModule(std::string_view name, ModuleEntries entries);
QUON_API void HideModule(std::string_view name);    // as if the machine didn't have it
QUON_API void RestoreModule(std::string_view name); // takes back either
QUON_API size_t ModuleLoadCount(std::string_view name);

} // namespace quoncore::utility
