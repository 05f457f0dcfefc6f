// The encoders' answers, and what they tell support.
#pragma once

#include "Framework/Trace.h"
#include "NvidiaCodec/NvidiaGeneration.h"

#include <quoncore/debug.h>

namespace Wendrix::NvidiaCodec {

namespace EncoderStatus {
inline constexpr int32_t kSuccess = 0;
inline constexpr auto kWrongState = int32_t(0x80000000);  // or a refused picture, or wrong settings
inline constexpr auto kWriteFailed = int32_t(0xa00f0002); // the stream has a hole, or lacks its end
inline constexpr auto kUnknownCodec = int32_t(0xa00f000c);
inline constexpr auto kFailed = int32_t(0xa0430003); // settings or pictures that the card refuses
inline constexpr auto kNoLibrary = int32_t(0xa0430005);
inline constexpr auto kNoInterface = int32_t(0xa0430006);
inline constexpr auto kNoDevice = int32_t(0xa0430010);
} // namespace EncoderStatus

template<typename... Parts>
void Trace(const NvidiaGeneration& generation, int level, const Parts&... parts) {
    Framework::TraceIn(generation.encoderCategory, level, parts...);
}

// What should never be, for developers. Reports and goes on.
inline void Assert(const char* expression, const char* message = "",
                   const char* file = __builtin_FILE(), int line = __builtin_LINE(),
                   const char* function = __builtin_FUNCTION()) {
    quoncore::debug::DoSimpleAssert(file, line, function, expression, message);
}

} // namespace Wendrix::NvidiaCodec
