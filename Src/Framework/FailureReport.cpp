#include "Framework/FailureReport.h"

#include "Framework/Trace.h"

#include <quoncore/logging.h>

#include <sstream>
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
                   std::initializer_list<NamedValue> values, const std::source_location& site) {
    if (quoncore::logging::LoggingIsEnabled()) {
        quoncore::logging::LogMessage message(channel.level, std::string(channel.name),
                                              std::string(text), site.file_name(), int(site.line()),
                                              site.function_name());
        for (const NamedValue& value : values)
            message.values.emplace_back(value.name, ToText(value));
        if (channel.hasStack)
            message.AddStack();
        quoncore::logging::Log(message);
    }
    if (quoncore::debug::TraceEnabled(channel.name, channel.level, true)) {
        std::ostringstream line;
        line << text;
        for (const NamedValue& value : values)
            line << ", " << value.name << ": " << ToText(value);
        line << EndLineCRLF;
        quoncore::debug::Trace(channel.level, channel.name, line.str());
    }
}

} // namespace Wendrix::Framework
