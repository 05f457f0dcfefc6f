// The interface has no handle, but decoders have threads: they wait here for the next frame that
// may run the same instructions on as many.
#pragma once

#include <Calls/Calls.h>
#include <Processor/InstructionSet.h>
#include <ProResEngine/ProResDecoder.h>

#include <cstdint>
#include <memory>
#include <thread>
#include <vector>

namespace ProResOpt {

enum class DecoderThreads : uint8_t { Caller, All };

struct Decoder {
    Decoder(Processor::InstructionSet widestInstructions, DecoderThreads itsThreads);

    struct DestroyEngine {
        void operator()(ProResDecoderHandle* handle) const { ProResDecoder::Destroy(handle); }
    };
    const Processor::InstructionSet widest;
    const DecoderThreads threads;
    std::unique_ptr<ProResDecoderHandle, DestroyEngine> engine;
    std::vector<uint8_t> fullPicture; // to make a smaller one of
    std::unique_ptr<Decoder> next;    // of the idle ones
    std::thread::id lastUser;
    Calls::Alive alive;
};

// A decoder for one frame: an idle one, else a new one. All idle ones end with the host's session.
class BorrowedDecoder {
public:
    // Throws std::bad_alloc.
    BorrowedDecoder(Processor::InstructionSet widest, DecoderThreads threads);
    ~BorrowedDecoder();
    BorrowedDecoder(const BorrowedDecoder&) = delete;
    BorrowedDecoder& operator=(const BorrowedDecoder&) = delete;

    Decoder* operator->() const { return mDecoder.get(); }
    Decoder& operator*() const { return *mDecoder; }

private:
    std::unique_ptr<Decoder> mDecoder;
};

} // namespace ProResOpt
