#include "Framework/FailureReport.h"

#include "Framework/Trace.h"

#include <quoncore/logging.h>

#include <string>

namespace Wendrix::Framework {

namespace {

std::string ToText(const NamedValue& value) {
    return std::visit(
        [](auto number) {
            if constexpr (std::is_same_v<decltype(number), bool>)
                return std::string(number ? "true" : "false");
            else
                return std::to_string(number);
        },
        value.value);
}

} // namespace

void ReportFailure(const ReportChannel& channel, std::string_view text,
                   std::initializer_list<NamedValue> values, const char* file, int line,
                   const char* function) {
    if (quoncore::logging::LoggingIsEnabled()) {
        quoncore::logging::LogMessage message(channel.level, std::string(channel.name),
                                              std::string(text), file, line, function);
        for (const NamedValue& value : values)
            message.values.emplace_back(value.name, ToText(value));
        if (channel.hasStack)
            message.AddStack();
        quoncore::logging::Log(message);
    }
    std::string list;
    for (const NamedValue& value : values)
        list.append(", ").append(value.name).append(": ").append(ToText(value));
    TraceIn(channel.name, channel.level, text, list);
}

} // namespace Wendrix::Framework
