#include "Kakadu/KakaduCodec.h"

#include "Kakadu/KakaduCompressor.h"
#include "Kakadu/KakaduDecompressor.h"
#include "Wendrix/CodecFactory.h"

#include <Kakadu/Messages.h>
#include <quoncore/config.h>
#include <quoncore/neverdestroyed.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <string>

namespace Wendrix {

namespace {

// An error's text becomes the exception's, which the codec that fails traces.
class MessageHandler : public kdu_core::kdu_message {
public:
    explicit MessageHandler(bool throwsAtEnd) : mThrowsAtEnd(throwsAtEnd) {}

    void start_message() override { sText[0] = 0; }
    using kdu_message::put_text;
    void put_text(const char* text) override {
        std::strncat(sText, text, sizeof(sText) - 1 - std::strlen(sText));
    }
    void flush(bool endOfMessage) override {
        if (!endOfMessage || !mThrowsAtEnd)
            return;
        std::string text = sText;
        text.resize(text.find_last_not_of('\n') + 1);
        std::ranges::replace(text, '\n', ' '); // a trace is one line
        throw std::runtime_error(text);
    }

private:
    // Several threads may fail at once. Without a destructor, which might outlive the library.
    static thread_local char sText[500];
    const bool mThrowsAtEnd;
};
thread_local char MessageHandler::sText[500];

constexpr int kLineLength = 79;

// The SDK keeps both until the process has ended.
kdu_core::kdu_message_formatter& GetKakaduErrorFormatter() {
    static quoncore::NeverDestroyed<MessageHandler> handler(true);
    static quoncore::NeverDestroyed<kdu_core::kdu_message_formatter> formatter(&*handler,
                                                                               kLineLength);
    return *formatter;
}

kdu_core::kdu_message_formatter& GetKakaduWarningFormatter() {
    static quoncore::NeverDestroyed<MessageHandler> handler(false);
    static quoncore::NeverDestroyed<kdu_core::kdu_message_formatter> formatter(&*handler,
                                                                               kLineLength);
    return *formatter;
}

void RegisterKakaduCodecs() {
    CodecFactory::RegisterCompressor(
        CodecType::Kakadu, [] { return quoncore::allocator::MakeShared<KakaduCompressor>(); });
    CodecFactory::RegisterDecompressor(
        CodecType::Kakadu, [] { return quoncore::allocator::MakeShared<KakaduDecompressor>(); },
        CodecVendor::Software);
}

const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::KakaduCodec", 10,
                                                        RegisterKakaduCodecs);

} // namespace

void Kakadu::InstallMessageHandlers() {
    kdu_core::kdu_customize_warnings(&GetKakaduWarningFormatter());
    kdu_core::kdu_customize_errors(&GetKakaduErrorFormatter());
}

void Kakadu::StartThreadGroup(kdu_core::kdu_thread_env& threads, int workers) {
    if (threads.exists())
        threads.change_group_owner_thread();
    else
        threads.create();
    while (threads.get_num_threads() <= workers)
        threads.add_thread();
}

} // namespace Wendrix
