// Where the SDK's warnings and errors go. One setting for the whole process.
#pragma once

#include "Kakadu/Export.h"

namespace kdu_core {

class KAKADU_API kdu_message {
public:
    virtual ~kdu_message();
    virtual void put_text(const char16_t* text);
    virtual void put_text(const char* text) = 0;
    virtual void flush(bool end_of_message = false);
    virtual void start_message();
};

// Passes messages on in lines of at most so many characters, where words allow it.
class KAKADU_API kdu_message_formatter : public kdu_message {
public:
    explicit kdu_message_formatter(kdu_message* output, int line_length = 79);

    using kdu_message::put_text;
    void put_text(const char* text) override;
    void flush(bool end_of_message = false) override;
    void start_message() override;

private:
    kdu_message* const mOutput;
    const int mLineLength;
};

// An operation that fails hands its message to the error handler, on the thread that called it. The
// handler is expected to throw at the end of the message, and the exception leaves the operation;
// when there is no handler, or it returns, std::runtime_error does. Null takes a handler away; it
// must live until then.
KAKADU_API void kdu_customize_errors(kdu_message* handler);
KAKADU_API void kdu_customize_warnings(kdu_message* handler);

} // namespace kdu_core
