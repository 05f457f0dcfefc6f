// What a session has promised and not yet handed over.
#pragma once

#include <vpl/mfxdefs.h>
#include <vpl/mfxstructures.h>

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

namespace VPLRuntime {

class SyncPoints {
public:
    // The runtime's side of a sync point. Dropped without a result, the work was given up.
    class Promise {
    public:
        Promise() = default;
        Promise(Promise&& other) noexcept { *this = std::move(other); }
        Promise& operator=(Promise&& other) noexcept {
            Finish(MFX_ERR_ABORTED);
            mPoints = std::exchange(other.mPoints, nullptr);
            mNumber = other.mNumber;
            return *this;
        }
        ~Promise() { Finish(MFX_ERR_ABORTED); }

        void Finish(mfxStatus result);
        mfxSyncPoint Point() const { return reinterpret_cast<mfxSyncPoint>(mNumber); }

    private:
        friend SyncPoints;
        Promise(SyncPoints& points, uintptr_t number) : mPoints(&points), mNumber(number) {}

        SyncPoints* mPoints = nullptr;
        uintptr_t mNumber = 0;
    };

    Promise Make();
    // For work that is rarely waited for, because later work tells how it went: success needn't be
    // fetched, and is told as often as somebody asks.
    Promise MakeFleeting();

    // The result, which can be fetched once; MFX_WRN_IN_EXECUTION when the time is over first.
    mfxStatus Wait(mfxSyncPoint point, std::chrono::milliseconds time);

private:
    Promise Add(uintptr_t fleeting);

    std::mutex mMutex;
    std::condition_variable mFinished;
    std::map<uintptr_t, std::optional<mfxStatus>> mResults;
    uintptr_t mLastNumber = 0; // even; fleeting ones are odd
};

} // namespace VPLRuntime
