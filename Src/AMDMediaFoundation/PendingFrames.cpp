#include "AMDMediaFoundation/PendingFrames.h"

namespace Wendrix::AMDMediaFoundation {

int64_t PendingFrames::Add(FrameRequest request) {
    const std::scoped_lock lock(mMutex);
    mRequests.emplace(mNextStamp, std::move(request));
    mGate.Close();
    return mNextStamp++;
}

std::optional<FrameRequest> PendingFrames::Take(int64_t stamp) {
    const std::scoped_lock lock(mMutex);
    auto found = mRequests.extract(stamp);
    if (!found)
        return std::nullopt;
    if (mRequests.empty())
        mGate.Open();
    return std::move(found.mapped());
}

std::vector<FrameRequest> PendingFrames::TakeAll() {
    const std::scoped_lock lock(mMutex);
    std::vector<FrameRequest> all;
    for (auto& [stamp, request] : mRequests)
        all.push_back(std::move(request));
    mRequests.clear();
    mGate.Open();
    return all;
}

void PendingFrames::WaitUntilNone(std::chrono::milliseconds limit) {
    mGate.PassThroughUntil(std::chrono::steady_clock::now() + limit);
}

} // namespace Wendrix::AMDMediaFoundation
