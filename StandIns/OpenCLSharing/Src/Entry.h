// How every entry of the driver begins and ends: a test may fail it, and the objects that it hands
// out are counted until they are released.
#pragma once

#include <Calls/Calls.h>
#include <Dravik/OpenCL.h>
#include <quoncore/modules.h>

#include <algorithm>
#include <cstddef>
#include <tuple>
#include <type_traits>
#include <utility>

namespace OpenCLSharing {

// A failure that the tests don't name.
constexpr cl_int kFailure = CL_OUT_OF_RESOURCES;

// References that the program holds. An object counts once for each.
void AddReference(cl_context context);
void AddReference(cl_command_queue queue);
void AddReference(cl_program program);
void AddReference(cl_kernel kernel);
void AddReference(cl_mem bufferOrImage);
void AddReference(cl_event event);
bool DropReference(const void* object); // false when the program holds none

template<size_t kSize>
struct EntryName {
    char text[kSize];

    consteval EntryName(const char (&name)[kSize]) { std::copy_n(name, kSize, text); }
};

template<class... Arguments>
auto LastOf(Arguments... arguments) {
    return std::get<sizeof...(Arguments) - 1>(std::tuple(arguments...));
}

template<EntryName kName, auto kFunction, class Function = decltype(kFunction)>
struct Entry;

// Entries that answer a code. Those that enqueue work may give an event with it.
template<EntryName kName, auto kFunction, class... Arguments>
struct Entry<kName, kFunction, cl_int (*)(Arguments...)> {
    static cl_int Call(Arguments... arguments) {
        if (const auto failure = Calls::Enter(kName.text, kFailure))
            return cl_int(*failure);
        const cl_int result = kFunction(arguments...);
        if constexpr (std::is_same_v<decltype(LastOf(arguments...)), cl_event*>)
            if (cl_event* const event = LastOf(arguments...); event && result == CL_SUCCESS)
                AddReference(*event);
        return result;
    }
};

// Entries that make an object. Their last argument receives the code.
template<EntryName kName, auto kFunction, class Object, class... Arguments>
struct Entry<kName, kFunction, Object* (*)(Arguments...)> {
    static Object* Call(Arguments... arguments) {
        if (const auto failure = Calls::Enter(kName.text, kFailure)) {
            if (cl_int* const error = LastOf(arguments...))
                *error = cl_int(*failure);
            return nullptr;
        }
        Object* const object = kFunction(arguments...);
        if (object)
            AddReference(object);
        return object;
    }
};

// Entries that end something do so also when they fail: nobody would try again.
template<EntryName kName, auto kFunction, class Function = decltype(kFunction)>
struct EndingEntry;

template<EntryName kName, auto kFunction, class Object>
struct EndingEntry<kName, kFunction, cl_int (*)(Object*)> {
    static cl_int Call(Object* object) {
        const auto failure = Calls::Enter(kName.text, kFailure);
        if (!DropReference(object))
            return CL_INVALID_VALUE;
        const cl_int result = kFunction(object);
        return cl_int(failure.value_or(result));
    }
};

template<EntryName kName, auto kFunction, template<EntryName, auto, class> class Kind = Entry>
quoncore::utility::ModuleEntries::value_type Listed() {
    using Listed = Kind<kName, kFunction, decltype(kFunction)>;
    return {kName.text, reinterpret_cast<void*>(&Listed::Call)};
}

} // namespace OpenCLSharing
