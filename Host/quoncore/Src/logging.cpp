#include "quoncore/logging.h"

#include "quoncore/neverdestroyed.h"
#include "quoncore/threads.h"
#include "sink.h"

#include <execinfo.h>

namespace quoncore::logging {

namespace {

constexpr int kExceptionLevel = 5;
constexpr size_t kStackDepth = 10;

Sink<const LogMessage&>& Messages() {
    static NeverDestroyed<Sink<const LogMessage&>> messages;
    return *messages;
}

} // namespace

LogMessage::LogMessage(int messageLevel, std::string messageTag, std::string messageText,
                       const char* sourceFile, int sourceLine, const char* sourceFunction)
    : level(messageLevel), tag(std::move(messageTag)), text(std::move(messageText)),
      file(sourceFile), line(sourceLine), function(sourceFunction),
      time(std::chrono::system_clock::now()), thread(threads::GetCurrentThreadID()) {}

void LogMessage::AddStack() {
    stack.resize(kStackDepth);
    stack.resize(size_t(backtrace(stack.data(), int(stack.size()))));
}

bool LoggingIsEnabled() {
    return Messages().IsSet();
}

void Log(const LogMessage& message) {
    Messages().Call(message);
}

void LogException(std::string_view name, const std::exception& exception, const char* file,
                  int line) {
    if (LoggingIsEnabled())
        Log(LogMessage(kExceptionLevel, std::string(name), exception.what(), file, line, ""));
}

void LogCurrentException(std::string_view name, const char* file, int line) {
    try {
        throw;
    } catch (const std::exception& exception) {
        LogException(name, exception, file, line);
    } catch (...) {
        if (LoggingIsEnabled())
            Log(LogMessage(kExceptionLevel, std::string(name), "Unknown exception", file, line,
                           ""));
    }
}

void SetLogSink(std::function<void(const LogMessage&)> sink) {
    Messages().Set(std::move(sink));
}

} // namespace quoncore::logging
