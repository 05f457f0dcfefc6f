// The interface has no handle, but decoders have threads: they wait here for the next frame that
// may run the same instructions.
#pragma once

#include <Calls/Calls.h>
#include <Processor/InstructionSet.h>
#include <ProResEngine/ProResDecoder.h>

#include <cstdint>
#include <memory>
#include <vector>

namespace ProResOpt {

struct Decoder {
    explicit Decoder(Processor::InstructionSet widestInstructions);

    struct DestroyEngine {
        void operator()(ProResDecoderHandle* handle) const { ProResDecoder::Destroy(handle); }
    };
    const Processor::InstructionSet widest;
    std::unique_ptr<ProResDecoderHandle, DestroyEngine> engine;
    std::vector<uint8_t> fullPicture; // to make a smaller one of
    std::unique_ptr<Decoder> next;    // of the idle ones
    Calls::Alive alive;
};

// A decoder for one frame: an idle one, else a new one. All idle ones end with the host's session.
class BorrowedDecoder {
public:
    // Throws std::bad_alloc.
    explicit BorrowedDecoder(Processor::InstructionSet widest);
    ~BorrowedDecoder();
    BorrowedDecoder(const BorrowedDecoder&) = delete;
    BorrowedDecoder& operator=(const BorrowedDecoder&) = delete;

    Decoder* operator->() const { return mDecoder.get(); }
    Decoder& operator*() const { return *mDecoder; }

private:
    std::unique_ptr<Decoder> mDecoder;
};

} // namespace ProResOpt
