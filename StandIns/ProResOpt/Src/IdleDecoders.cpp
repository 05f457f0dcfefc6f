/*
 * Keeps decoders between frames in two linked lists, one for each instruction set. A
 * BorrowedDecoder takes the first of its list or creates one, has it to itself while it lives, and
 * puts it back at the front when destroyed. The mutex guards only the links, so decoding never
 * holds it.
 */
#include "IdleDecoders.h"

#include <quoncore/config.h>
#include <quoncore/neverdestroyed.h>

#include <mutex>
#include <new>
#include <utility>

namespace ProResOpt {
namespace {

// A list, so that giving back needs no memory.
class IdleDecoders {
public:
    std::unique_ptr<Decoder> Take() {
        const std::lock_guard lock(mMutex);
        std::unique_ptr<Decoder> decoder = std::move(mFirst);
        // Unhooks the rest, so that the decoder leaves without owning the other idle ones.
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
        // Each decoder is destroyed after Take has released the lock.
        while (Take())
            ;
    }

private:
    std::mutex mMutex;
    std::unique_ptr<Decoder> mFirst;
};

quoncore::NeverDestroyed<IdleDecoders> gIdle[2]; // for each instruction set

IdleDecoders& IdleOnes(Processor::InstructionSet widest) {
    return *gIdle[widest == Processor::InstructionSet::AVX2];
}

const quoncore::config::InitializerRegistrar gRegistrar(
    "ProResOpt", 4, [] {},
    [] {
        for (auto& idle : gIdle)
            idle->End();
    });

} // namespace

Decoder::Decoder(Processor::InstructionSet widestInstructions)
    : widest(widestInstructions), engine(ProResDecoder::Create(0, nullptr, widest)),
      alive(widest == Processor::InstructionSet::AVX2 ? "ProRes decoder" : "ProRes decoder, SSE2") {
    // Turns a null engine into the exception that BorrowedDecoder announces.
    if (!engine)
        throw std::bad_alloc();
}

BorrowedDecoder::BorrowedDecoder(Processor::InstructionSet widest)
    : mDecoder(IdleOnes(widest).Take()) {
    if (!mDecoder)
        mDecoder = std::make_unique<Decoder>(widest);
}

BorrowedDecoder::~BorrowedDecoder() {
    IdleOnes(mDecoder->widest).Return(std::move(mDecoder));
}

} // namespace ProResOpt
