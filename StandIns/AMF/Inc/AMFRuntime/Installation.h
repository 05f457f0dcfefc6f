// The part of a graphics driver that codecs find by name. For host programs and tests, before the
// session starts.
#pragma once

#include <quoncore/Export.h>

#include <map>
#include <string>
#include <string_view>

namespace AMFRuntime {

inline constexpr std::string_view kLibraryName = "amfrt64.dll";
inline constexpr std::string_view kSecondLibraryName = "amfrtlt64.dll";

// The library is there while the object lives.
class QUON_API Installation {
public:
    explicit Installation(std::string_view libraryName = kLibraryName);
    ~Installation();
    Installation(const Installation&) = delete;
    Installation& operator=(const Installation&) = delete;

private:
    std::string mLibraryName;
};

// The card is pulled out while the object lives. Components from before answer AMF_NO_DEVICE for
// good; those of new contexts work when it is back.
class QUON_API DeviceRemoval {
public:
    DeviceRemoval();
    ~DeviceRemoval();
    DeviceRemoval(const DeviceRemoval&) = delete;
    DeviceRemoval& operator=(const DeviceRemoval&) = delete;
};

// What the codecs have asked for last.
struct Diagnostics {
    bool asserts = false;
    int traceLevel = 0;
    std::map<std::u16string, bool, std::less<>> writers;
};
QUON_API Diagnostics GetDiagnostics();

} // namespace AMFRuntime
