/*
 * Delivers errors and warnings to the handlers set for the process, and breaks long messages into
 * lines. Each message goes through start_message, put_text and a last flush, in that order.
 * ReportError never returns, whereas ReportWarning does unless its handler throws.
 */
#include "Kakadu/Messages.h"

#include "Reports.h"

#include <Calls/Calls.h>

#include <algorithm>
#include <atomic>
#include <stdexcept>
#include <string_view>

namespace kdu_core {

namespace {

// Atomic, because one thread may set a handler while another is sending.
std::atomic<kdu_message*> gErrors = nullptr;
std::atomic<kdu_message*> gWarnings = nullptr;

void Send(kdu_message* handler, const char* text) {
    if (!handler)
        return;
    handler->start_message();
    handler->put_text(text);
    handler->flush(true);
}

} // namespace

kdu_message::~kdu_message() = default;
void kdu_message::put_text(const char16_t*) {}
void kdu_message::flush(bool) {}
void kdu_message::start_message() {}

kdu_message_formatter::kdu_message_formatter(kdu_message* output, int line_length)
    : mOutput(output), mLineLength(line_length) {}

// Keeps nothing between calls: several threads may send messages at once.
void kdu_message_formatter::put_text(const char* text) {
    const size_t length = size_t(mLineLength);
    std::string lines;
    for (std::string_view rest = text; !rest.empty();) {
        size_t end = std::min(rest.find('\n'), rest.size());
        if (end > length) {
            // Looks one character beyond the line, so that a word may fill it exactly: with length
            // 10, "hello wide world" breaks at the space in position 10. Without a space, or with
            // one only at the front, which would give an empty line, the text is cut at the full
            // length.
            const size_t space = rest.rfind(' ', length);
            end = space == std::string_view::npos || space == 0 ? length : space;
        }
        lines.append(rest.substr(0, end)) += '\n';
        rest.remove_prefix(end);
        // Drops just the one separator that ended the line, so blank lines and further spaces in
        // the text survive.
        if (!rest.empty() && (rest.front() == ' ' || rest.front() == '\n'))
            rest.remove_prefix(1);
    }
    mOutput->put_text(lines.c_str());
}

void kdu_message_formatter::flush(bool end_of_message) {
    mOutput->flush(end_of_message);
}

void kdu_message_formatter::start_message() {
    mOutput->start_message();
}

void kdu_customize_errors(kdu_message* handler) {
    gErrors = handler;
}

void kdu_customize_warnings(kdu_message* handler) {
    gWarnings = handler;
}

void ReportError(const std::string& text) {
    Send(gErrors, text.c_str());
    throw std::runtime_error(text);
}

void ReportWarning(const char* text) {
    Send(gWarnings, text);
}

void Enter(const char* entry) {
    // A true result is turned into an error here, so it reaches the handler as other failures do.
    if (Calls::Enter(entry))
        ReportError(std::string(entry) + " has failed");
}

} // namespace kdu_core
