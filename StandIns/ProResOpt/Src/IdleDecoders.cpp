#include "IdleDecoders.h"

#include <quoncore/config.h>

#include <mutex>
#include <new>
#include <utility>

namespace ProResOpt {
namespace {

// A list, so that giving back needs no memory.
class IdleDecoders {
public:
    ~IdleDecoders() { End(); }

    std::unique_ptr<Decoder> Take() {
        const std::lock_guard lock(mMutex);
        std::unique_ptr<Decoder> decoder = std::move(mFirst);
        if (decoder)
            mFirst = std::move(decoder->next);
        return decoder;
    }
    void Return(std::unique_ptr<Decoder> decoder) {
        const std::lock_guard lock(mMutex);
        decoder->next = std::move(mFirst);
        mFirst = std::move(decoder);
    }
    void End() {
        while (Take())
            ;
    }

private:
    std::mutex mMutex;
    std::unique_ptr<Decoder> mFirst;
};

IdleDecoders gIdleDecoders;

const quoncore::config::InitializerRegistrar gRegistrar(
    "ProResOpt", 4, [] {}, [] { gIdleDecoders.End(); });

} // namespace

Decoder::Decoder() : engine(ProResDecoder::Create(0, nullptr)) {
    if (!engine)
        throw std::bad_alloc();
}

BorrowedDecoder::BorrowedDecoder() : mDecoder(gIdleDecoders.Take()) {
    if (!mDecoder)
        mDecoder = std::make_unique<Decoder>();
}

BorrowedDecoder::~BorrowedDecoder() {
    gIdleDecoders.Return(std::move(mDecoder));
}

} // namespace ProResOpt
