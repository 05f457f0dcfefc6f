#include "CanonRaw/DecodeProcessRefPool.h"

#include "CanonRaw/CanonSDKRuntime.h"
#include "Framework/DebugSwitches.h"
#include "Framework/Trace.h"

namespace Wendrix {

using quoncore::threads::Gate;

namespace {

// Null when the SDK makes none.
CrmProcessRef CreateReference() {
    constexpr uint32_t kRole = 2, kVersion = 3;
    CrmProcessRef reference = nullptr;
    if (CrmCreateProcessRef(&reference, CRM_FORMAT_CINEMA_RAW_LIGHT, CRM_DEVICE_CPU, 0, kRole,
                            kVersion) == CRM_OK)
        return reference;
    WENDRIX_TRACE(5, kCanonTraceCategory,
                  "Error: Decompression processRef not created successfully");
    return nullptr;
}

} // namespace

int32_t GetOutstandingDecodeLimit() {
    return GetDebugIntValue(quoncore::debug::DebugDatabase::Instance(),
                            "CanonRaw.OutstandingDecodeRequestsAllowed", 2);
}

DecodeProcessRefPool::~DecodeProcessRefPool() {
    for (const CrmProcessRef reference : mFreeReferences)
        CrmReleaseProcessRef(reference);
}

bool DecodeProcessRefPool::CreateProcessRefs() {
    const int32_t limit = GetOutstandingDecodeLimit();
    for (int32_t i = 0; i < limit; ++i) {
        const CrmProcessRef reference = CreateReference();
        if (!reference)
            return false;
        const std::scoped_lock lock(mLock);
        mFreeReferences.push_back(reference);
    }
    return limit > 0;
}

DecodeProcessRefPool::Counts DecodeProcessRefPool::GetCounts() {
    const std::scoped_lock lock(mLock);
    return {mGated, mUngated, int32_t(mWaiting.size()), int32_t(mFreeReferences.size())};
}

DecodeProcessRefPool::Admission DecodeProcessRefPool::WaitForDecodeSlot() {
    const int32_t limit = GetOutstandingDecodeLimit();
    const auto gate = std::make_shared<Gate>(true);
    {
        const std::scoped_lock lock(mLock);
        AdmitWaiting(limit); // the limit may have grown
        if (limit == 0) {
            if (++mUngated > mMostUngated) {
                mMostUngated = mUngated;
                WENDRIX_TRACE(7, kCanonTraceCategory, "Max outstanding decodes " << mUngated);
            }
            return Admission::Ungated;
        }
        mWaiting.push_back(gate);
        AdmitWaiting(limit);
    }
    if (gate->PassThroughUntil(std::chrono::steady_clock::now() + mPatience))
        return Admission::Gated;

    const std::scoped_lock lock(mLock);
    if (std::erase(mWaiting, gate) == 0) // its turn came too late
        Leave(Admission::Gated);
    return Admission::None;
}

CrmProcessRef DecodeProcessRefPool::TakeReference() {
    {
        const std::scoped_lock lock(mLock);
        if (!mFreeReferences.empty()) {
            const CrmProcessRef reference = mFreeReferences.front();
            mFreeReferences.pop_front();
            return reference;
        }
    }
    return CreateReference();
}

void DecodeProcessRefPool::ReleaseDecodeSlot(Admission admission, CrmProcessRef reference) {
    const std::scoped_lock lock(mLock);
    if (reference)
        mFreeReferences.push_back(reference);
    Leave(admission);
}

void DecodeProcessRefPool::AdmitWaiting(int32_t limit) {
    while (!mWaiting.empty() && (limit == 0 || mGated < limit)) {
        ++mGated;
        mWaiting.front()->Open();
        mWaiting.pop_front();
    }
}

void DecodeProcessRefPool::Leave(Admission admission) {
    --(admission == Admission::Gated ? mGated : mUngated);
    AdmitWaiting(GetOutstandingDecodeLimit());
}

} // namespace Wendrix
