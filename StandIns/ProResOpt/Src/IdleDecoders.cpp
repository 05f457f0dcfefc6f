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

    // The one that this thread had before, if it is there: its memory still lies in the cache.
    std::unique_ptr<Decoder> Take() {
        const std::lock_guard lock(mMutex);
        std::unique_ptr<Decoder>* place = &mFirst;
        while (*place && (*place)->lastUser != std::this_thread::get_id())
            place = &(*place)->next;
        if (!*place)
            place = &mFirst;
        std::unique_ptr<Decoder> decoder = std::move(*place);
        if (decoder)
            *place = std::move(decoder->next);
        return decoder;
    }
    void Return(std::unique_ptr<Decoder> decoder) {
        decoder->lastUser = std::this_thread::get_id();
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

// For each of the four kinds.
IdleDecoders gIdle[2][2];

IdleDecoders& IdleOnes(Processor::InstructionSet widest, DecoderThreads threads) {
    return gIdle[widest == Processor::InstructionSet::AVX2][threads == DecoderThreads::All];
}

const quoncore::config::InitializerRegistrar gRegistrar(
    "ProResOpt", 4, [] {},
    [] {
        for (auto& ofInstructionSet : gIdle)
            for (IdleDecoders& idle : ofInstructionSet)
                idle.End();
    });

} // namespace

Decoder::Decoder(Processor::InstructionSet widestInstructions, DecoderThreads itsThreads)
    : widest(widestInstructions), threads(itsThreads),
      engine(ProResDecoder::Create(threads == DecoderThreads::All ? 0 : 1, nullptr, widest)),
      alive(widest == Processor::InstructionSet::AVX2 ? "ProRes decoder" : "ProRes decoder, SSE2") {
    if (!engine)
        throw std::bad_alloc();
}

BorrowedDecoder::BorrowedDecoder(Processor::InstructionSet widest, DecoderThreads threads)
    : mDecoder(IdleOnes(widest, threads).Take()) {
    if (!mDecoder)
        mDecoder = std::make_unique<Decoder>(widest, threads);
}

BorrowedDecoder::~BorrowedDecoder() {
    IdleOnes(mDecoder->widest, mDecoder->threads).Return(std::move(mDecoder));
}

} // namespace ProResOpt
