// A value that another thread delivers later. Reading never blocks; waiting has a deadline.
#pragma once

#include "quoncore/Export.h"

#include <chrono>
#include <condition_variable>
#include <exception>
#include <memory>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <utility>

namespace quoncore::async {

class QUON_API FutureIsCancelledException : public std::runtime_error {
public:
    FutureIsCancelledException();
};
class QUON_API FutureNotReadyException : public std::runtime_error {
public:
    FutureNotReadyException();
};
class QUON_API BrokenPromiseException : public std::runtime_error {
public:
    BrokenPromiseException();
};

namespace detail {

class QUON_API UntypedState {
public:
    virtual ~UntypedState();

    void SetException(std::exception_ptr exception);
    void Break(); // unless there is a result
    bool WaitUntil(std::chrono::steady_clock::time_point deadline);

protected:
    // The first result stays.
    template<typename Store>
    void Finish(Store&& store) {
        const std::scoped_lock lock(mMutex);
        if (mReady)
            return;
        store();
        mReady = true;
        mFinished.notify_all();
    }
    void ThrowUnlessValue(); // call with the lock held

    std::mutex mMutex;

private:
    std::condition_variable mFinished;
    std::exception_ptr mException;
    bool mReady = false;
};

template<typename T>
class State : public UntypedState {
public:
    void SetValue(T value) {
        Finish([&] { mValue.emplace(std::move(value)); });
    }
    T Get() {
        const std::scoped_lock lock(mMutex);
        ThrowUnlessValue();
        return *mValue;
    }

private:
    std::optional<T> mValue;
};

} // namespace detail

class UntypedFuture {
public:
    bool HasState() const { return mState != nullptr; }

protected:
    UntypedFuture() = default;
    explicit UntypedFuture(std::shared_ptr<detail::UntypedState> state)
        : mState(std::move(state)) {}

    std::shared_ptr<detail::UntypedState> mState;

    friend QUON_API bool WaitForUntypedUntil(const UntypedFuture& future,
                                             std::chrono::steady_clock::time_point deadline, bool);
};

template<typename T>
class Future : public UntypedFuture {
public:
    Future() = default;

    // Raises the stored exception, or one of the three above.
    T Get() const {
        if (!mState)
            throw FutureIsCancelledException();
        return static_cast<detail::State<T>&>(*mState).Get();
    }

private:
    template<typename>
    friend class Promise;
    explicit Future(std::shared_ptr<detail::State<T>> state) : UntypedFuture(std::move(state)) {}
};

// Dropped without a result it leaves BrokenPromiseException behind, so that nobody waits for ever.
template<typename T>
class Promise {
public:
    Promise() : mState(std::make_shared<detail::State<T>>()) {}
    Promise(Promise&&) noexcept = default;
    Promise& operator=(Promise&& other) noexcept {
        Promise(std::move(other)).mState.swap(mState); // the old state breaks at once
        return *this;
    }
    ~Promise() {
        if (mState)
            mState->Break();
    }

    Future<T> GetFuture() const { return Future<T>(mState); }
    void SetValue(T value) { mState->SetValue(std::move(value)); }
    void SetException(std::exception_ptr exception) { mState->SetException(std::move(exception)); }

private:
    std::shared_ptr<detail::State<T>> mState;
};

// Whether the future is ready; one without state is. The flag has no effect.
QUON_API bool WaitForUntypedUntil(const UntypedFuture& future,
                                  std::chrono::steady_clock::time_point deadline, bool);

} // namespace quoncore::async
