#pragma once

#include <xmmintrin.h>

// Rounds half to even while it lives, whatever the calling thread had set.
class ScopedRoundToNearest {
public:
    ScopedRoundToNearest() : mSaved(_mm_getcsr()) {
        _mm_setcsr((mSaved & ~unsigned{_MM_ROUND_MASK}) | _MM_ROUND_NEAREST);
    }
    ~ScopedRoundToNearest() { _mm_setcsr(mSaved); }
    ScopedRoundToNearest(const ScopedRoundToNearest&) = delete;
    ScopedRoundToNearest& operator=(const ScopedRoundToNearest&) = delete;

private:
    unsigned mSaved;
};
