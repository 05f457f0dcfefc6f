// How many frames the SDK's first stage decodes at a time: it keeps a processor busy for each. The
// debug value "CanonRaw.OutstandingDecodeRequestsAllowed" is the limit, 0 is none.
#pragma once

#include <CanonRawSDK/CrmSdk.h>
#include <quoncore/threads.h>

#include <chrono>
#include <cstdint>
#include <list>
#include <memory>

namespace Wendrix {

int32_t GetOutstandingDecodeLimit(); // it may change at any time

class DecodeProcessRefPool {
public:
    static constexpr std::chrono::seconds kPatience{20};

    explicit DecodeProcessRefPool(std::chrono::milliseconds patience = kPatience)
        : mPatience(patience) {}
    ~DecodeProcessRefPool();
    DecodeProcessRefPool(const DecodeProcessRefPool&) = delete;
    DecodeProcessRefPool& operator=(const DecodeProcessRefPool&) = delete;

    // As many references as the limit says, once. False without any, or when one can't be made.
    bool CreateProcessRefs();

    struct Counts {
        int32_t gated = 0;   // decodes that the limit let in
        int32_t ungated = 0; // those that came while there was none
        int32_t waiting = 0;
        int32_t freeReferences = 0;

        bool operator==(const Counts&) const = default;
    };
    Counts GetCounts();

private:
    friend class DecodeSlot;

    enum class Admission { None, Gated, Ungated };

    // First come, first served; None after a wait in vain.
    Admission WaitForDecodeSlot();
    CrmProcessRef TakeReference(); // null when the SDK makes none
    void ReleaseDecodeSlot(Admission admission, CrmProcessRef reference);

    // These are called with the lock.
    void AdmitWaiting(int32_t limit);
    void Leave(Admission admission);

    const std::chrono::milliseconds mPatience;
    quoncore::threads::RecursiveMutex mLock{"Canon RAW decodes"};
    int32_t mGated = 0;
    int32_t mUngated = 0;
    int32_t mMostUngated = 0;
    std::list<std::shared_ptr<quoncore::threads::Gate>> mWaiting;
    std::list<CrmProcessRef> mFreeReferences;
};

// A decode's place among the others, and the reference that it has for itself. It remembers how it
// came in, so that the counts stay right when the limit changes meanwhile.
class DecodeSlot {
public:
    explicit DecodeSlot(DecodeProcessRefPool& pool) // waits
        : mPool(pool), mAdmission(pool.WaitForDecodeSlot()),
          mReference(IsAdmitted() ? pool.TakeReference() : nullptr) {}
    ~DecodeSlot() {
        if (IsAdmitted())
            mPool.ReleaseDecodeSlot(mAdmission, mReference);
    }
    DecodeSlot(const DecodeSlot&) = delete;
    DecodeSlot& operator=(const DecodeSlot&) = delete;

    bool IsAdmitted() const { return mAdmission != DecodeProcessRefPool::Admission::None; }
    CrmProcessRef Reference() const { return mReference; } // null when the SDK makes none

private:
    DecodeProcessRefPool& mPool;
    const DecodeProcessRefPool::Admission mAdmission;
    const CrmProcessRef mReference;
};

} // namespace Wendrix
