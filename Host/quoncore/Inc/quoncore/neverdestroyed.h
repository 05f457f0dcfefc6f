// For what the process shares. Hosts keep sessions, codecs and frames in statics, and their threads
// may go on decoding while the process ends: what last calls can reach has no destructor to run.
//
//     static quoncore::NeverDestroyed<Registry> registry;
//     return *registry;
#pragma once

#include <cstddef>
#include <new>
#include <utility>

namespace quoncore {

template<typename T>
class NeverDestroyed {
public:
    template<typename... Arguments>
    explicit NeverDestroyed(Arguments&&... arguments) {
        ::new (static_cast<void*>(mMemory)) T(std::forward<Arguments>(arguments)...);
    }
    NeverDestroyed(const NeverDestroyed&) = delete;
    NeverDestroyed& operator=(const NeverDestroyed&) = delete;

    T& operator*() { return *std::launder(reinterpret_cast<T*>(mMemory)); }
    T* operator->() { return &**this; }

private:
    alignas(T) std::byte mMemory[sizeof(T)];
};

} // namespace quoncore
