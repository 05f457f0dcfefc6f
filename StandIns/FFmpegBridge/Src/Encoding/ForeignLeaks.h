// Keeps LeakSanitizer from reporting what a library loses that isn't ours.
#pragma once

#if defined(__has_feature)
#define FFMPEG_BRIDGE_HAS_FEATURE(name) __has_feature(name)
#else
#define FFMPEG_BRIDGE_HAS_FEATURE(name) 0
#endif

#if defined(__SANITIZE_ADDRESS__) || FFMPEG_BRIDGE_HAS_FEATURE(address_sanitizer)
#include <sanitizer/lsan_interface.h>
#endif

namespace FFmpegBridge {

// While it lives, what this thread allocates is never reported.
#if defined(__SANITIZE_ADDRESS__) || FFMPEG_BRIDGE_HAS_FEATURE(address_sanitizer)
using IgnoreForeignLeaks = __lsan::ScopedDisabler;
#else
struct IgnoreForeignLeaks {
    IgnoreForeignLeaks() {}
};
#endif

} // namespace FFmpegBridge
