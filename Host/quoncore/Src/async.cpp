#include "quoncore/async.h"

namespace quoncore::async {

FutureIsCancelledException::FutureIsCancelledException()
    : std::runtime_error("Future Is Cancelled") {}
FutureNotReadyException::FutureNotReadyException() : std::runtime_error("Future: Not Ready") {}
BrokenPromiseException::BrokenPromiseException() : std::runtime_error("Future: Broken Promise") {}

namespace detail {

UntypedState::~UntypedState() = default;

void UntypedState::SetException(std::exception_ptr exception) {
    Finish([&] { mException = std::move(exception); });
}

void UntypedState::Break() {
    Finish([&] { mException = std::make_exception_ptr(BrokenPromiseException()); });
}

bool UntypedState::WaitUntil(std::chrono::steady_clock::time_point deadline) {
    std::unique_lock lock(mMutex);
    return mFinished.wait_until(lock, deadline, [&] { return mReady; });
}

void UntypedState::ThrowUnlessValue() {
    if (!mReady)
        throw FutureNotReadyException();
    if (mException)
        std::rethrow_exception(mException);
}

} // namespace detail

bool WaitForUntypedUntil(const UntypedFuture& future,
                         std::chrono::steady_clock::time_point deadline, bool) {
    return !future.mState || future.mState->WaitUntil(deadline);
}

} // namespace quoncore::async
