#include "Core/Recovery.h"

namespace JexJPEG::Impl {

bool Recovery::Accepts(int32_t code) {
    if (mStrict || !mHandler || !mHandler->notify)
        return !mStrict;
    const std::lock_guard lock(mCalls);
    return mHandler->notify(mHandler->context, code);
}

int32_t Recovery::JudgeLostIntervals() {
    if (mStrict)
        return eJexJPEGErrorNoScanData;
    return Accepts(eJexJPEGErrorDataEndsEarly) ? eJexJPEGErrorNone : eJexJPEGErrorDataEndsEarly;
}

} // namespace JexJPEG::Impl
