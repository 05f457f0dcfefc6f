#pragma once

#include "JexJPEG/Records.h"

#include <cstdint>
#include <mutex>

namespace JexJPEG::Impl {

// Decides whether decoding goes on after a recoverable problem. One object serves a decoder and all
// its bands: the caller's handler hears of one problem at a time.
class Recovery {
public:
    // The handler may be null: a tolerant decoder then accepts everything.
    Recovery(bool strict, const JexJPEGWarningHandler* handler)
        : mStrict(strict), mHandler(handler) {}

    bool IsStrict() const { return mStrict; }
    // False makes the code final.
    bool Accepts(int32_t code);
    // Restart markers out of order mean that intervals are lost. The code that ends decoding, or 0.
    int32_t JudgeLostIntervals();

private:
    bool mStrict;
    const JexJPEGWarningHandler* mHandler;
    std::mutex mCalls;
};

} // namespace JexJPEG::Impl
