#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>

namespace quoncore {

// A function that the host may replace. Calls are serialised, so that it needs no lock of its own,
// and a replaced one is never called again. It may report something itself, but must not wait for
// others.
template<typename... Arguments>
class Sink {
public:
    using Function = std::function<void(Arguments...)>;

    void Set(Function function) {
        const std::scoped_lock lock(mMutex);
        mFunction = function ? std::make_shared<Function>(std::move(function)) : nullptr;
        mIsSet.store(mFunction != nullptr, std::memory_order_release);
    }

    bool IsSet() const { return mIsSet.load(std::memory_order_acquire); }

    // False when there is none.
    bool Call(Arguments... arguments) {
        const std::scoped_lock lock(mMutex);
        const std::shared_ptr<Function> function = mFunction; // it may replace itself
        if (function)
            (*function)(arguments...);
        return function != nullptr;
    }

private:
    std::recursive_mutex mMutex;
    std::shared_ptr<Function> mFunction;
    std::atomic<bool> mIsSet{false};
};

} // namespace quoncore
