#include "Kakadu/KakaduCodec.h"

#include "Kakadu/KakaduCompressor.h"
#include "Kakadu/KakaduDecompressor.h"
#include "Wendrix/CodecFactory.h"

#include <Kakadu/Messages.h>
#include <quoncore/config.h>

#include <exception>

namespace Wendrix {

namespace {

// Nobody reads the texts: the codec that fails traces what it was doing.
class MessageHandler : public kdu_core::kdu_message {
public:
    explicit MessageHandler(bool throwsAtEnd) : mThrowsAtEnd(throwsAtEnd) {}

    using kdu_message::put_text;
    void put_text(const char*) override {}
    void flush(bool endOfMessage) override {
        if (endOfMessage && mThrowsAtEnd)
            throw std::exception();
    }

private:
    const bool mThrowsAtEnd;
};

constexpr int kLineLength = 79;

kdu_core::kdu_message_formatter& GetKakaduErrorFormatter() {
    static MessageHandler handler(true);
    static kdu_core::kdu_message_formatter formatter(&handler, kLineLength);
    return formatter;
}

kdu_core::kdu_message_formatter& GetKakaduWarningFormatter() {
    static MessageHandler handler(false);
    static kdu_core::kdu_message_formatter formatter(&handler, kLineLength);
    return formatter;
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
